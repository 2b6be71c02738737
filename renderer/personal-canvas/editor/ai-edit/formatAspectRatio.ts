import { parseAspectRatio } from '../../../../shared/aspectRatio.ts';

/** The label, or the sides without their common divisor. */
export function formatAspectRatio(width: number, height: number, label = ''): string {
  const sides = [width, height].map((side) => Math.max(1, Math.round(side))).join(':');
  return label.trim() || (parseAspectRatio(sides)?.join(':') ?? sides);
}
