import { getOwnValue } from './getOwnValue.ts';
import { estimateNotice, getPreset } from './productShotPresets.ts';
import type { ImageQuality } from './records/models.ts';

export interface ProductShotPromptInput {
  presetId: string;
  productBrief?: string;
  /** Only requests of earlier versions carry a style guide or copy of their own. */
  styleGuide?: string;
  posterCopy?: string;
  quality?: ImageQuality;
  /** "strict", "balanced", or anything else for a free treatment. */
  fidelity?: string;
  /** Travels with the job, not in the text. */
  aspectRatio?: string;
  outputFormat: string;
}

const fidelityInstructions = {
  strict:
    '原图是商品的事实依据：外形、轮廓、比例、部件、标志位置、印刷文字、颜色和材质观感严格不变；机位、布光、背景和陈列可以按模板调整，但不能变成另一件商品。',
  balanced: '商品还是那一件，比例、主要颜色、可见标志和材质观感不变；光线、反光、背景和陈列可以适度优化。',
  free: '商品仍要一眼认得出，看起来真实可信；环境、光线和广告氛围可以放开设计。',
};

const qualityInstructions: Record<ImageQuality, string> = {
  standard: '清楚的商业摄影，可直接用于电商展示：曝光准确，细节自然，主体完整。',
  high: '高品质商业摄影：细节干净，布光成熟，商品清楚，焦点准。',
  ultra: '旗舰级商业摄影：边缘锐利，高光细腻，反光受控，细节放大看也站得住，可作核心广告素材。',
};

const visualCompletionInstruction = [
  '除白底主图外，画面信息要充实，但不拥挤：至少一个清楚的主视觉，加一个辅助视角或一层佐证画面，版面分成二到四个有真实内容的区域；超过画面三分之一的空白，只能是留给文案的位置。',
  '层次靠大小对比、不对称平衡、局部裁切、前中后景、同色相色块、细分隔线、数据卡或细节小窗做出来，不靠炫光、粒子、花哨纹理和成堆的图标；不排成一样大的格子，不重复网格，也不处处强调。',
  '全图用一套设计：从商品上取一个低饱和强调色，配米白、浅灰或深灰，最多一个强调色加两个中性色；圆角、描边、阴影和间距统一，装饰手法不超过两种。',
].join('');

const contentIntegrityInstruction = [
  '先把所选模板的商业表达和版式做出来，再逐项核对事实；资料不全时，卖点图、功能图、对比图、海报和详情页也不能退回成一张没有文字的商品照。',
  '信息分三级使用：用户写明的直接用；图中稳定可见的外形、结构和使用状态可以描述；品类常识只用于场景、不带数字的文案和标明的约数；',
  '缺少尺寸、重量或容量，而品类和可见比例足以判断时，按同类常见范围保守估算，取整数或一位小数，每项都写“约”，',
  `并在底部用小号浅灰字注明“${estimateNotice}”，画面上不提生成、猜测或来源，也不冒充官方数据；`,
  '成分、性能数字、价格、折扣、认证、医疗或功效承诺，以及胜过别人的说法，必须有用户或官方的依据。',
  '需要文案的模板，交付写好、排好的中文：主标题一般四到十个字，副标题一般八到十八个字，标签简短；优先用用户的原话，没有时根据商品名称、可见特点和品类来写，自然、打动人、不夸张；不放占位标题，不把文案留到以后再写。',
  '画面拿到就能用：没有占位符、待填标记、方括号模板、假字母、示例数字、乱码和假英文；简体中文和数字书写正确，用现代无衬线字体，最多两种字重、三种字号，对齐网格，留白充足，对比清楚；不用廉价描边、重阴影、随意旋转和混搭字体，文字不压在商品上。',
].join('');

const finalCheckInstruction =
  '交付前逐项确认：一眼看得出是所选模板；商品完整，仍是原图那一件；版面没有错位、重叠和残缺；中文清楚易读，每条信息都有依据；没有水印、无关品牌、多余商品、畸形结构和杂乱背景。';

/**
 * The text that the image model receives. The page rebuilds it for older works, so both sides must get the same text
 * from the same input.
 */
export function buildProductShotPrompt(input: ProductShotPromptInput): string {
  const preset = getPreset(input.presetId);
  if (preset.id === 'custom') return cutText((input.productBrief ?? '').trim(), 5000);
  const brief = normalizePromptNote(input.productBrief, 5000);
  const styleGuide = normalizePromptNote(input.styleGuide, 1200);
  const posterCopy = normalizePromptNote(input.posterCopy, 1600);
  return [
    `【生成任务】必须交付一张一眼可识别为“${preset.name}”的完整商业成片。`,
    `【模板成片标准】${preset.prompt}`,
    brief && `【用户补充】${brief}`,
    styleGuide && `【风格要求】${styleGuide}`,
    posterCopy && `【指定文案】${posterCopy}`,
    `【商品一致性】${getOwnValue(fidelityInstructions, input.fidelity ?? '') ?? fidelityInstructions.free}`,
    `【画面质量】${getQualityInstruction(input.quality)}`,
    `【视觉完成度】${visualCompletionInstruction}`,
    `【事实与文案规则】${contentIntegrityInstruction}`,
    `【最终自检】${finalCheckInstruction}`,
    `【输出】${input.outputFormat} 格式成片。`,
  ]
    .filter(Boolean)
    .join('\n');
}

function getQualityInstruction(quality: string | undefined): string {
  return getOwnValue(qualityInstructions, quality ?? '') ?? qualityInstructions.standard;
}

/** A user's text as one line. */
function normalizePromptNote(value: string | undefined, maxLength: number): string {
  return cutText((value ?? '').replace(/\s+/g, ' ').trim(), maxLength);
}

/** Drops a character whose second half would be cut off. */
function cutText(text: string, maxLength: number): string {
  return text.slice(0, maxLength).replace(/[\ud800-\udbff]$/, '');
}
