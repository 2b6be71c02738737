/*
 * Holds one row of rules for each edit the canvas offers. Checking a request, asking its price,
 * wording the prompt and building the job read the same row, so the priced purpose is also the one
 * that is run.
 */
import type { CanvasAiEditOperation } from '../../../shared/records/canvas.ts';
import type { ProductShotRequest } from '../../../shared/records/generation.ts';

interface OperationRules {
  /**
   * With 'required' the mask mode 'none' is refused, with 'forbidden' any other mode is, and
   * 'optional' takes both.
   */
  mask: 'required' | 'optional' | 'forbidden';
  purpose: NonNullable<ProductShotRequest['purpose']>;
  background: NonNullable<ProductShotRequest['background']>;
  /** What the model must keep to, whatever the user asks. */
  constraint: string;
}

/**
 * Spread first in each row, so a later field wins: 'transparent-background' replaces the
 * background and 'outpaint' the purpose.
 */
const edit = { purpose: 'canvas_ai_edit', background: 'auto' } as const;

/**
 * The keys also serve as the list of valid operations when a quote request is checked.
 */
export const canvasAiEditOperations: Record<CanvasAiEditOperation, OperationRules> = {
  remove: {
    ...edit,
    mask: 'required',
    constraint: '删除指定区域中的目标，并根据周围纹理、光影和透视自然补全。',
  },
  replace: {
    ...edit,
    mask: 'required',
    constraint: '只替换指定区域中的内容，新内容要匹配原图透视、焦距、噪点、材质和光照。',
  },
  repaint: {
    ...edit,
    mask: 'required',
    constraint: '只重绘指定区域，修复瑕疵并保持商品身份、结构和真实材质。',
  },
  background: {
    ...edit,
    mask: 'optional',
    constraint: '重做商品背景，保留商品主体、包装文字、商标、形状、颜色和比例。',
  },
  relight: {
    ...edit,
    mask: 'optional',
    constraint: '重新优化商品布光、曝光、反射和阴影，保持商品结构与品牌内容不变。',
  },
  retouch: {
    ...edit,
    mask: 'optional',
    constraint: '完成可落地的电商精修：校正曝光和白平衡、清理瑕疵、改善质感与阴影，但不得改变商品身份和包装文字。',
  },
  'transparent-background': {
    ...edit,
    mask: 'optional',
    background: 'transparent',
    constraint: '移除背景并输出透明背景，保留完整商品、半透明边缘、细小结构和自然抗锯齿。',
  },
  outpaint: {
    ...edit,
    mask: 'forbidden',
    purpose: 'ratio_outpaint',
    constraint: '扩展画布以适配目标比例，完整保留原图内容，不裁切、不拉伸、不重绘原商品，只补全新增区域。',
  },
};
