import type { ComponentProps } from 'react';
import { smallCopyWidths } from '../../shared/smallCopyWidths.ts';

let growth: ResizeObserver | undefined;

/** The browser's own `sizes="auto"` errs when a picture is shown for the second time. */
function followGrowth(picture: HTMLImageElement): () => void {
  const observer = (growth ??= new ResizeObserver((entries) => {
    for (const { target, contentRect } of entries) {
      const image = target as HTMLImageElement;
      if (contentRect.width > Number.parseFloat(image.sizes)) image.sizes = `${contentRect.width}px`;
    }
  }));
  observer.observe(picture);
  return () => observer.unobserve(picture);
}

const isOwnPicture = (src: string): boolean => src.startsWith('vantelo-media:');

/** One of the user's pictures, at most so wide; for what takes a single address. */
export function getSmallCopy(src: string, width: number): string {
  return isOwnPicture(src) ? `${src}${src.includes('?') ? '&' : '?'}width=${width}` : src;
}

/**
 * Lets the browser take the smallest copy of one of the user's pictures that is sharp on its element and screen, or with
 * `closeness` when it is enlarged so many times. The element then tells the picture's shape, not its size.
 */
export function chooseSmallCopy(src: string, closeness = 1): ComponentProps<'img'> {
  if (!isOwnPicture(src)) return {};
  // The picture itself is no choice: once it had been looked at, the browser would take it for the smallest tile.
  const copies = smallCopyWidths.map((width) => `${getSmallCopy(src, width)} ${Math.round(width / closeness)}w`);
  const sizes = `${Math.round(160 / closeness)}px`; // until the element's own is known
  return { ref: followGrowth, loading: 'lazy', sizes, srcSet: copies.join(', ') };
}
