/*
 * Holds the Chinese phrases offered as preferences for picture and video prompts and picks the
 * list by mode.
 */
import type { PromptAssistantMode } from './promptTargets.ts';

export const imagePromptPreferenceChips: readonly string[] = [
  '商品主体清晰',
  '保留真实比例',
  '突出材质纹理',
  '纯白背景',
  '柔和自然光',
  '居中构图',
  '留白用于排版',
  '品牌标识清晰',
  '不要文字与水印',
  '不出现多余商品',
  '画面简洁干净',
  '真实自然质感',
  '高级电商质感',
  '适配主流电商详情页',
  '高清细节',
];

export const videoPromptPreferenceChips: readonly string[] = [
  '主体外观连贯',
  '开场承接首帧',
  '单一主镜头路径',
  '镜头运动平稳',
  '动作自然可信',
  '运动幅度克制',
  '焦点转换自然',
  '突出材质光影',
  '品牌标识清晰',
  '保持时间连续',
  '符合真实物理关系',
  '环境动态自然',
  '收尾稳定可剪辑',
  '不新增未知结构',
  '减少突然跳切',
  '减少闪烁和形变',
  '避免无意义粒子',
];

export function listPromptPreferences(mode: PromptAssistantMode): readonly string[] {
  // The text mode gets a new empty array on each call, while the other two modes return the same
  // constant list every time.
  return { image: imagePromptPreferenceChips, video: videoPromptPreferenceChips, text: [] }[mode];
}
