import { effectiveCropRect } from './cropGeometry.ts';
import type { CanvasRect } from '../document/PersonalCanvasDocument.ts';
import { normalizeRect } from './rects.ts';

export const cropRatioValues = {
  '1:1': 1,
  '4:5': 4 / 5,
  '5:4': 5 / 4,
  '3:4': 3 / 4,
  '4:3': 4 / 3,
  '2:3': 2 / 3,
  '3:2': 3 / 2,
  '9:16': 9 / 16,
  '16:9': 16 / 9,
  '21:9': 21 / 9,
} as const;

/** "free" binds the crop to no ratio; "original" to that of the document. */
export type CropRatioOption = 'free' | 'original' | keyof typeof cropRatioValues;

export const cropRatioOptions: { value: CropRatioOption; label: string }[] = [
  { value: 'original', label: '原图' },
  ...(Object.keys(cropRatioValues) as (keyof typeof cropRatioValues)[]).map((value) => ({ value, label: value })),
];

export function cropRatioValue(option: CropRatioOption, width: number, height: number): number | null {
  if (option === 'free') return null;
  return option === 'original' ? width / Math.max(1, height) : cropRatioValues[option];
}

/** The largest crop of the ratio in the middle of the image. */
export function centeredCropForRatio(width: number, height: number, option: CropRatioOption): CanvasRect {
  const whole = effectiveCropRect(null, width, height);
  if (option === 'free' || option === 'original') return whole;
  const ratio = cropRatioValues[option];
  let cropWidth = whole.width;
  let cropHeight = Math.round(cropWidth / ratio);
  if (cropHeight > whole.height) {
    cropHeight = whole.height;
    cropWidth = Math.round(cropHeight * ratio);
  }
  const x = Math.round((whole.width - cropWidth) / 2);
  const y = Math.round((whole.height - cropHeight) / 2);
  return normalizeRect({ x, y, width: cropWidth, height: cropHeight }, whole.width, whole.height);
}

/** The ratio choice after a crop is confirmed, undone or redone, and for a newly opened picture. */
export const resetCropAspect = (_value?: CropRatioOption): CropRatioOption => 'free';
