/*
 * Defines what the prompt assistant can be asked for: three modes, and for each mode a list of
 * targets with the wording that steers the model. The lists are constant data, and one table ties
 * each mode to its list. Lookups go through that table by id or by a title found in a longer text,
 * and end at the first entry of the list when nothing fits. The order of each list therefore
 * matters, and no list may be empty.
 */
import { type LucideIcon, MessageCircleQuestion } from 'lucide-react';
import { imageTemplateIcon, videoTemplateIcon } from '../templates/templateIcons.ts';

export type PromptAssistantMode = 'image' | 'video' | 'text';

export interface PromptTarget {
  /**
   * Unique only within one mode: 'custom' stands in both the image and the video list, so an id
   * means nothing without its mode.
   */
  id: string;
  title: string;
  description: string;
  /** Tells the model what the finished piece must deliver. */
  instruction: string;
  icon: LucideIcon;
}

export const promptAssistantModes: readonly { id: PromptAssistantMode; label: string; description: string }[] = [
  { id: 'image', label: '商拍提示词', description: '生成电商图片提示词' },
  { id: 'video', label: '视频提示词', description: '生成镜头与动作提示词' },
  { id: 'text', label: '通用问答', description: '直接回答问题，不套商拍模板' },
];

/**
 * The first entry has to stay the free one, because both lookups below fall back to index 0. The
 * ids here are not the icon keys: 'selling-point' takes the icon 'selling-points', and 'size-spec'
 * takes 'size-params', so neither can be derived from the other.
 */
export const imagePromptTargets: readonly PromptTarget[] = [
  {
    id: 'custom',
    title: '自定义',
    description: '按补充要求生成',
    instruction: '把用户的补充要求整理成一份完整的成片方案，写清主视觉、构图、光线、背景、文字内容和不应出现的元素。',
    icon: imageTemplateIcon('custom'),
  },
  {
    id: 'white-main',
    title: '白底主图',
    description: '干净商品主展示',
    instruction:
      '纯白背景上只有一件完整商品，占画面八成左右，居中、正面略带侧角，底部有轻柔接触阴影，没有文字、道具和边框。',
    icon: imageTemplateIcon('white-main'),
  },
  {
    id: 'scene',
    title: '场景图',
    description: '自然使用氛围',
    instruction:
      '商品处在真实的使用环境中，占画面一半左右，道具不超过三件且与用途有关，自然侧光，背景略虚，并配一句短标题。',
    icon: imageTemplateIcon('scene'),
  },
  {
    id: 'selling-point',
    title: '卖点图',
    description: '突出核心优势',
    instruction:
      '主视觉占画面六成，旁边用二到四个短标签说明最重要的优势，每个标签指向对应部位，并配一处能证明优势的局部特写。',
    icon: imageTemplateIcon('selling-points'),
  },
  {
    id: 'detail',
    title: '细节图',
    description: '材质与工艺特写',
    instruction:
      '以一处材质或工艺的微距特写作主画面，占六成以上，另配两处不同部位的小特写和简短说明，侧光刻画纹理，不磨皮。',
    icon: imageTemplateIcon('detail'),
  },
  {
    id: 'size-spec',
    title: '尺寸参数图',
    description: '清晰呈现规格',
    instruction:
      '商品正视图完整居中，用细线标出长、宽、高，旁边列出三到五项规格，数字与单位对齐，再放一件日常物品作大小参照。',
    icon: imageTemplateIcon('size-params'),
  },
  {
    id: 'feature',
    title: '功能解析图',
    description: '解释功能结构',
    instruction:
      '商品占画面六成，用引线标出三到四个功能部件，每处写明名称和作用，并配一个展示结构或操作方式的小图，不画看不见的内部。',
    icon: imageTemplateIcon('function-analysis'),
  },
  {
    id: 'multi-angle',
    title: '多角度展示图',
    description: '完整展示外观',
    instruction:
      '以四分之三侧面为主视图，占画面一半，另配正面、侧面和背面三个较小视图，比例、光线与颜色一致，并标出视角名称。',
    icon: imageTemplateIcon('multi-angle'),
  },
  {
    id: 'person-use',
    title: '人物使用图',
    description: '展示真实使用方式',
    instruction:
      '一位人物正在自然地使用商品，手部动作正确，商品清晰可见且不被遮挡，视线引向商品，环境生活化，留出一处短标题的位置。',
    icon: imageTemplateIcon('person-usage'),
  },
  {
    id: 'comparison',
    title: '对比图',
    description: '突出升级或差异',
    instruction:
      '左右对照同一件事的两种结果，本商品一侧更大更亮，用二到三组对应短句说明差异，不出现他人品牌，不贬低，也不编造数据。',
    icon: imageTemplateIcon('comparison'),
  },
  {
    id: 'promotion-poster',
    title: '促销海报图',
    description: '营销活动主视觉',
    instruction:
      '商品作海报主角，占画面六成，配一句有力的主标题、一句副标题和一处活动信息区，气氛热烈而克制，不虚构价格、折扣和日期。',
    icon: imageTemplateIcon('promotion-poster'),
  },
  {
    id: 'detail-long',
    title: '商品详情页长图',
    description: '适配详情页模块',
    instruction:
      '竖向长图，从上到下依次是首屏主视觉、核心卖点、材质细节、使用场景和规格信息，各段衔接自然，段落标题风格统一，留白均匀。',
    icon: imageTemplateIcon('detail-page-long'),
  },
];

/**
 * Begins with the free target for the same reason as the image list. Similar ids differ between
 * the two lists: using a product is 'person-usage' here but 'person-use' for images, so an id
 * can't be carried over from one mode to the other.
 */
export const videoPromptTargets: readonly PromptTarget[] = [
  {
    id: 'custom',
    title: '自定义',
    description: '按补充要求组织运动',
    instruction:
      '把用户的补充要求整理成一份完整的镜头方案，写清起始画面、镜头路径、主体动作、节奏、光线变化和结束画面。',
    icon: videoTemplateIcon('custom'),
  },
  {
    id: 'stable-showcase',
    title: '稳定展示',
    description: '轻微运镜与稳定主体',
    instruction: '商品始终静止居中，镜头只做极轻的横移，先看清整体，再让一道柔光缓缓掠过表面，最后停在正面的主画面。',
    icon: videoTemplateIcon('stable-showcase'),
  },
  {
    id: 'camera-push',
    title: '镜头推进',
    description: '从整体推进到细节',
    instruction: '镜头从完整商品匀速推近到一处关键细节，中途不停顿也不换向，焦点随之落到细节上，结尾减速并稳定两拍。',
    icon: videoTemplateIcon('camera-push'),
  },
  {
    id: 'camera-orbit',
    title: '环绕运镜',
    description: '小幅环绕增强空间感',
    instruction:
      '镜头绕商品做三十度左右的弧线移动，高度与距离不变，背景产生自然视差，高光沿轮廓滑动，最后停在最好看的侧角。',
    icon: videoTemplateIcon('camera-orbit'),
  },
  {
    id: 'turntable',
    title: '旋转展示',
    description: '展台式匀速旋转',
    instruction: '机位固定，商品在展台上匀速转动，依次露出正面与两侧，转轴稳定，底部阴影始终贴合，最后转回正面并停住。',
    icon: videoTemplateIcon('turntable'),
  },
  {
    id: 'detail-motion',
    title: '细节特写',
    description: '微距移动与焦点变化',
    instruction:
      '微距镜头沿材质表面缓慢滑过，先对焦近处纹理，再平稳转到标识或接缝，侧光显出起伏，结尾停在最清晰的一处。',
    icon: videoTemplateIcon('detail-motion'),
  },
  {
    id: 'scene-atmosphere',
    title: '场景氛围',
    description: '环境产生自然动态',
    instruction:
      '商品保持不动，环境中只有一处自然动态，例如光影、热气或窗帘轻动，镜头缓慢靠近，结尾以商品为中心安静定格。',
    icon: videoTemplateIcon('scene-atmosphere'),
  },
  {
    id: 'person-usage',
    title: '人物使用',
    description: '自然可信的使用动作',
    instruction:
      '人物用一个完整而从容的动作使用商品，先拿起，再使用，后放下，手与商品接触真实，镜头平稳跟随，结尾商品正对画面。',
    icon: videoTemplateIcon('person-usage'),
  },
  {
    id: 'function-demo',
    title: '功能演示',
    description: '清楚呈现一次操作',
    instruction:
      '只演示一项功能：先看到操作部位，再完成一次按压、开合或调节，随后清楚地看到结果，镜头不抢动作，结尾停在结果上。',
    icon: videoTemplateIcon('function-demo'),
  },
  {
    id: 'unboxing-display',
    title: '开箱陈列',
    description: '开启、取出或陈列',
    instruction:
      '从合上的包装开始，平稳打开，取出商品并摆正，包装退到一旁作陪衬，物件数量前后一致，结尾是整齐的陈列画面。',
    icon: videoTemplateIcon('unboxing-display'),
  },
  {
    id: 'brand-commercial',
    title: '品牌广告',
    description: '电影感镜头与光影',
    instruction:
      '从暗部的一道轮廓光开始，镜头缓慢推近，光线逐渐铺满商品，材质与标识依次显现，结尾是留有字幕空间的英雄镜头。',
    icon: videoTemplateIcon('brand-commercial'),
  },
  {
    id: 'ecommerce-spot',
    title: '电商短片',
    description: '整体到细节的展示节奏',
    instruction:
      '前段一眼看清商品全貌，中段靠近最重要的卖点并完成一个动作，后段拉回整体，节奏明快但连贯，结尾画面可直接作封面。',
    icon: videoTemplateIcon('ecommerce-spot'),
  },
];

/**
 * The one target of the text mode, and so also its fallback: every lookup in that mode ends here.
 * Its instruction is empty, as a plain question follows no picture or video scheme.
 */
export const generalQuestionTarget: PromptTarget = {
  id: 'text',
  title: '通用问答',
  description: '直接回答问题，不套商拍模板',
  instruction: '',
  icon: MessageCircleQuestion,
};

/**
 * The Record type makes the compiler demand a list for each new mode. It does not demand that the
 * list has entries, yet the lookups rely on that when they assert that index 0 exists.
 */
const targetsOfMode: Record<PromptAssistantMode, readonly PromptTarget[]> = {
  image: imagePromptTargets,
  video: videoPromptTargets,
  text: [generalQuestionTarget],
};

/**
 * Hands out the shared list itself, not a copy; the readonly type is what keeps callers from
 * changing it for everyone.
 */
export function listPromptTargets(mode: PromptAssistantMode): readonly PromptTarget[] {
  return targetsOfMode[mode];
}

/**
 * Never fails on an id that the mode doesn't have, such as one kept from another mode. For
 * example, 'white-main' with mode 'video' matches nothing in the video list, so the result is that
 * list's first entry, 'custom'.
 */
export function findPromptTarget(mode: PromptAssistantMode, id: string): PromptTarget {
  const targets = targetsOfMode[mode];
  return targets.find((target) => target.id === id) ?? targets[0]!;
}

/** The target that the opener's title speaks of, else the free one. */
export function matchPromptTarget(mode: PromptAssistantMode, openerTitle: string): PromptTarget {
  const targets = targetsOfMode[mode];
  // The opener's title must contain the target's whole title, not the other way round: '白底主图提示词'
  // contains '白底主图' and gives 'white-main', while '主图' alone contains no title and gives 'custom'.
  // If several titles occur in it, the one that comes first in the list wins.
  return targets.find(({ title }) => openerTitle.includes(title)) ?? targets[0]!;
}
