/*
 * Describes the sliders for image adjustments as a fixed list of keys, labels and ranges, and
 * narrows a range by the current values. Only the black and the white point limit each other; the
 * others keep the range from the list.
 */
import { defaultImageAdjustments } from '../../engine/adjustments/defaultImageAdjustments.ts';
import type { ImageAdjustments } from '../../engine/document/PersonalCanvasDocument.ts';

interface AdjustmentSlider {
  key: keyof ImageAdjustments;
  label: string;
  min: number;
  max: number;
  step: number;
  unit: string;
}

const slider = (
  key: keyof ImageAdjustments,
  label: string,
  min = -100,
  max = 100,
  step = 1,
  unit = '',
): AdjustmentSlider => ({ key, label, min, max, step, unit });

/** In the order of the panel. */
export const adjustmentSliders: readonly AdjustmentSlider[] = [
  slider('brightness', '亮度'),
  slider('contrast', '对比度'),
  slider('saturation', '饱和度'),
  slider('vibrance', '自然饱和度'),
  slider('exposure', '曝光', -3, 3, 0.1, 'EV'),
  slider('temperature', '色温'),
  slider('tint', '色调'),
  slider('sharpness', '锐度', 0, 100),
  slider('shadows', '阴影'),
  slider('highlights', '高光'),
  slider('blackPoint', '黑场', 0, 128),
  slider('gamma', '中间调', 0.2, 3, 0.05),
  slider('whitePoint', '白场', 127, 255),
];

/** The black and the white point never meet. */
export function findSliderBounds(
  { key, min, max }: AdjustmentSlider,
  { blackPoint, whitePoint }: ImageAdjustments = defaultImageAdjustments,
): { min: number; max: number } {
  // Raises the minimum only when the black point reaches it: at 128 the white point starts at 129,
  // at 100 its own 127 stands.
  if (key === 'whitePoint') return { min: Math.max(min, blackPoint + 1), max };
  // With the white point at 127 the black point ends at 126 instead of 128.
  if (key === 'blackPoint') return { min, max: Math.min(max, whitePoint - 1) };
  return { min, max };
}
