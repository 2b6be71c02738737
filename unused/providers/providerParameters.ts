/*
 * Maps aspect ratios to size strings and forces counts and lengths into fixed ranges. Picture
 * sizes throw for a ratio missing from their table, whereas video sizes fall back to landscape.
 */
import { clamp } from '../../shared/clamp.ts';
import { getOwnValue } from '../../shared/getOwnValue.ts';

// The words in which each provider wants sizes, counts and lengths.

const generalSizes = { '1:1': '1024x1024', '4:5': '1024x1280', '16:9': '1536x864', '3:2': '1536x1024' };
const seedreamSizes = { '1:1': '2048x2048', '4:5': '1792x2240', '16:9': '2560x1440', '3:2': '2496x1664' };

function chooseSize(sizes: Record<string, string>, ratio: string, model: string): string {
  const size = getOwnValue(sizes, ratio);
  if (!size) throw new RangeError(`当前${model}不支持所选图片比例：${ratio}`);
  return size;
}

export const aspectRatioToSize = (ratio: string): string => chooseSize(generalSizes, ratio, '模型');

export const aspectRatioToTencentResolution = (ratio: string): string =>
  chooseSize({ '1:1': '1024:1024' }, ratio, '腾讯图片模型');

export function aspectRatioToVolcanoSize(ratio: string, modelId: string): string {
  const isSeedream = /doubao-seedream-[45]-0/i.test(modelId);
  return isSeedream ? chooseSize(seedreamSizes, ratio, '豆包图片模型') : aspectRatioToSize(ratio);
}

export function videoAspectRatioToAliyunSize(ratio: string, resolution: string): string {
  // At 720p, "4:5" gives 576*720 and "9:16" gives 720*1280; "16:9" isn't listed and gets the
  // fallback 1280*720.
  const [long, short] = resolution === '1080p' ? [1920, 1080] : [1280, 720];
  const sizes = { '1:1': [short, short], '4:5': [(short * 4) / 5, short], '9:16': [short, long] };
  return (getOwnValue(sizes, ratio.trim()) ?? [long, short]).join('*');
}

export function normalizeImageCount(count: unknown): number {
  // Fractions are cut off: 2.7 gives 2 and 9 gives 4; zero or text that is no number gives 1.
  return clamp(Math.trunc(Number(count)) || 1, 1, 4);
}

export function normalizeVideoDuration(seconds: unknown): number {
  // Rounds up, so 4.2 gives 5; zero or no number also gives 5, and 40 gives 15.
  return clamp(Math.ceil(Number(seconds)) || 5, 1, 15);
}
