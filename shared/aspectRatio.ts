/*
 * Compares the size of an image with the ratio that was asked for and words the warning when they
 * differ. Both sides are validated first, and anything missing or malformed makes the assessment
 * null instead of a mismatch. The warning is recognised later by its opening words, which lets a
 * newer one replace it in a list.
 */
import type { ImageDimensions } from './records/images.ts';

export interface AspectRatioAssessment extends ImageDimensions {
  /** In lowest terms, such as "16:9". */
  targetAspectRatio: string;
  targetWidth: number;
  targetHeight: number;
  matches: boolean;
}

/** Dimensions as stored records carry them: possibly incomplete. */
type KnownDimensions = Partial<ImageDimensions> | null | undefined;

/**
 * Warnings are recognised by this text, so after a change those already stored would no longer be
 * replaced.
 */
export const ASPECT_RATIO_MISMATCH_WARNING_PREFIX = '比例未严格匹配';

/** "1920:1080" gives [16, 9]. */
export function parseAspectRatio(value: string | null | undefined): [width: number, height: number] | null {
  // Without a match both numbers become NaN and fail the check below, as does a zero in "0:9".
  const match = /^\s*(\d+)\s*:\s*(\d+)\s*$/.exec(value ?? '');
  const width = Number(match?.[1]);
  const height = Number(match?.[2]);
  if (!isPixelCount(width) || !isPixelCount(height)) return null;
  // For 1920 and 1080 the divisor is 120. It can't be zero, because both numbers are positive
  // here.
  const divisor = greatestCommonDivisor(width, height);
  return [width / divisor, height / divisor];
}

/** Exact, without tolerance: 1921 × 1080 is not 16:9. */
export function assessAspectRatio(
  dimensions: KnownDimensions,
  targetAspectRatio: string | null | undefined,
): AspectRatioAssessment | null {
  const target = parseAspectRatio(targetAspectRatio);
  const { width, height } = dimensions ?? {};
  if (!target || !isPixelCount(width) || !isPixelCount(height)) return null;
  const [targetWidth, targetHeight] = target;
  // The spread keeps other fields of the record; width and height are repeated because only the
  // local ones are known to be numbers.
  return {
    ...dimensions,
    width,
    height,
    targetAspectRatio: target.join(':'),
    targetWidth,
    targetHeight,
    // The products may pass the range in which floating point is exact.
    matches: BigInt(width) * BigInt(targetHeight) === BigInt(height) * BigInt(targetWidth),
  };
}

export function matchesAspectRatio(dimensions: KnownDimensions, targetAspectRatio: string | null | undefined): boolean {
  // False also when the size or the target is unknown, so it doesn't imply that there is a
  // warning.
  return assessAspectRatio(dimensions, targetAspectRatio)?.matches ?? false;
}

export function buildAspectRatioMismatchWarning(
  dimensions: KnownDimensions,
  targetAspectRatio: string | null | undefined,
): string | null {
  const assessment = assessAspectRatio(dimensions, targetAspectRatio);
  if (!assessment || assessment.matches) return null;
  const { width, height, targetAspectRatio: target } = assessment;
  return `${ASPECT_RATIO_MISMATCH_WARNING_PREFIX}：目标 ${target}，实际 ${width}×${height}；已保留供应商原图，未裁剪或拉伸。`;
}

export function isAspectRatioMismatchWarning(warning: string | null | undefined): boolean {
  return (warning ?? '').trimStart().startsWith(ASPECT_RATIO_MISMATCH_WARNING_PREFIX);
}

/** The list with the warning that these dimensions earn, if any, in place of earlier ones of its kind. */
export function appendAspectRatioWarning(
  warnings: readonly string[] | null | undefined,
  dimensions: KnownDimensions,
  targetAspectRatio: string | null | undefined,
): string[] {
  // Earlier warnings go even if the new dimensions can't be assessed. The given list is not
  // changed.
  const others = (warnings ?? []).filter((warning) => !isAspectRatioMismatchWarning(warning));
  const mismatch = buildAspectRatioMismatchWarning(dimensions, targetAspectRatio);
  return mismatch ? [...others, mismatch] : others;
}

function isPixelCount(value: number | undefined): value is number {
  // Rejects undefined, NaN, fractions and whatever is too large to be exact.
  return Number.isSafeInteger(value) && value! > 0;
}

function greatestCommonDivisor(a: number, b: number): number {
  return b === 0 ? a : greatestCommonDivisor(b, a % b);
}
