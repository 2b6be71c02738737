/*
 * Turns a rectangle asked for by the page into one that fits the window, treating each axis alone,
 * or refuses it with null.
 */
import { clamp } from '../../shared/clamp.ts';
import type { EmbeddedCheckoutBounds } from '../../shared/records/wallet.ts';

export const MIN_EMBEDDED_CHECKOUT_SIZE = 160;
export const MAX_EMBEDDED_CHECKOUT_SIZE = 1000;

/** The page's rectangle in whole pixels, brought inside the window's content; null when it can't be used. */
export function normalizeAlipayEmbeddedCheckoutBounds(
  value: unknown,
  contentWidth: number,
  contentHeight: number,
): EmbeddedCheckoutBounds | null {
  const { x, y, width, height } = (value ?? {}) as Partial<Record<keyof EmbeddedCheckoutBounds, unknown>>;
  // `Number.isFinite` converts nothing, so a missing value, NaN or the text "12" is refused. The
  // window check keeps the lower size limit from exceeding the upper one below.
  const isUsable =
    [x, y, width, height].every(Number.isFinite) && Math.min(contentWidth, contentHeight) >= MIN_EMBEDDED_CHECKOUT_SIZE;
  if (!isUsable) return null;
  const [left, breadth] = fitInside(x as number, width as number, contentWidth);
  const [top, length] = fitInside(y as number, height as number, contentHeight);
  return { x: left, y: top, width: breadth, height: length };
}

/**
 * The size comes first, since it limits the start: 900 and 300 in 1000 become 700 and 300.
 */
function fitInside(start: number, size: number, available: number): [start: number, size: number] {
  const fitted = clamp(Math.round(size), MIN_EMBEDDED_CHECKOUT_SIZE, Math.min(MAX_EMBEDDED_CHECKOUT_SIZE, available));
  return [clamp(Math.round(start), 0, available - fitted), fitted];
}
