import type { ComponentProps } from 'react';
import { smallCopyWidths } from '../../shared/smallCopyWidths.ts';

/** The browser's own `sizes="auto"` errs when a picture is shown for the second time. */
const growth =
  typeof ResizeObserver === 'undefined'
    ? null
    : new ResizeObserver((entries) => {
        for (const { target, contentRect } of entries) {
          const picture = target as HTMLImageElement;
          if (contentRect.width > Number.parseFloat(picture.sizes)) picture.sizes = `${contentRect.width}px`;
        }
      });

function followGrowth(picture: HTMLImageElement): () => void {
  growth?.observe(picture);
  return () => growth?.unobserve(picture);
}

/**
 * Lets the browser take the smallest copy of one of the user's pictures that is sharp on its element and screen, or with
 * `closeness` when it is enlarged so many times. The element then tells no natural size.
 */
export function chooseSmallCopy(src: string, closeness = 1): ComponentProps<'img'> {
  if (!src.startsWith('vantelo-media:')) return {};
  const mark = src.includes('?') ? '&' : '?';
  const copies = smallCopyWidths.map((width) => `${src}${mark}width=${width} ${Math.round(width / closeness)}w`);
  return { ref: followGrowth, loading: 'lazy', sizes: '1px', srcSet: [...copies, `${src} 4096w`].join(', ') };
}
