import type { ComponentProps } from 'react';

/** The element for the user's own pictures: it decodes them beside the page's work, and only their frames are dragged. */
export function PrivateImage({ alt, ...props }: ComponentProps<'img'>) {
  return <img decoding="async" draggable={false} alt={alt} {...props} />;
}
