/*
 * Supplies the chapter on getting, checking and upgrading the app. It is static text except for
 * the first step, which takes the download address from vendorAddresses when the module loads; the
 * FAQ reads the same constant, so both show one address.
 */
import { officialSite } from '../../vendorAddresses.ts';
import type { TutorialTopic } from '../TutorialTopic.ts';

/**
 * The order of the steps matters: the one on system warnings sends the reader back to the check in
 * "上一步", the step just before it. A chapter without pictures has an empty media list. The
 * destination has no entry in galleryViews, so it serves as the page name directly.
 */
export const installSecurity: TutorialTopic = {
  id: 'install-security',
  group: '支持与安全',
  navLabel: '安装与安全',
  eyebrow: '下载、安装与升级',
  title: '从可信渠道安装并安全更新Tovira',
  summary: '只从官网下载，核对发布者和文件校验值，再按自己的使用方式安装和升级。',
  duration: '约 6 分钟',
  icon: 'shield',
  destination: 'settings',
  actionLabel: '前往更新与帮助',
  highlights: ['官网下载', '安装版与便携版', 'SHA256 校验', '安全升级'],
  media: [],
  steps: [
    {
      id: 'install-source',
      title: '只从官方渠道下载',
      body: `请在浏览器里直接输入 ${officialSite} 打开官网下载。不要使用群文件、网盘或搜索广告里的安装包，它们可能被改动过，也无法保证是最新版本。`,
      details: ['收藏官网地址，下次不用再搜索。', '官方不会通过私聊向你发送安装文件。'],
    },
    {
      id: 'install-package',
      title: '选择安装版或便携版',
      body: '长期在一台电脑上使用时选安装版，可以在应用内更新；不方便安装软件时选便携版，一个文件双击就能运行，更新时需要重新下载。',
      details: ['两种版本登录同一账号后，作品会自动同步。', '便携版可以放在任意文件夹里运行。'],
    },
    {
      id: 'install-verify',
      title: '核对发布者和完整性',
      body: '下载完成后，在文件属性里查看数字签名的发布者，再把文件的 SHA256 与官网公布的数值比较。两者有一项对不上，就不要运行。',
      details: ['在 PowerShell 里用 Get-FileHash 计算校验值。', '校验值不同时，删除文件并重新下载。'],
    },
    {
      id: 'install-smartscreen',
      title: '正确处理系统提醒',
      body: '新版本刚发布时，浏览器或 SmartScreen 可能提示文件不常见。先完成上一步的核对，确认来源和校验值都正确，再选择继续运行。',
      details: ['不要为了安装而关闭杀毒软件。', '提示发现病毒时，请停止安装并联系我们。'],
    },
    {
      id: 'install-update',
      title: '在应用内升级',
      body: '安装版在设置的“更新与帮助”里检查、下载并安装新版本。升级会保留账号、作品和设置，安装前请等待生成任务结束并保存画布。',
      details: ['升级不需要先卸载旧版本。', '下载中断后重新检查，再下载一次即可。'],
    },
    {
      id: 'install-report',
      title: '发现异常时保留证据',
      body: '安装失败或文件可疑时，先不要反复尝试。记下版本号、文件名、下载地址、提示原文和发生时间，再从意见反馈或联系邮箱告诉我们。',
      details: ['截图时遮住账号和付款信息。', '保留原文件，方便核对来源。'],
    },
  ],
  tips: [
    '在多台电脑上使用时，尽量保持相同的版本，画布和设置的表现会更一致。',
    '重要项目交付期间先不要升级，等当天的任务全部完成之后再安装。',
  ],
  relatedTopicIds: ['settings-update', 'account-billing', 'quick-start'],
};
