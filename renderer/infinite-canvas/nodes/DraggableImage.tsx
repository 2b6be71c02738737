import { PrivateImage } from '../../ui/PrivateImage.tsx';
import type { ComponentProps } from 'react';
import { infiniteCanvasMaximumZoom } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import { chooseSmallCopy } from '../../ui/chooseSmallCopy.ts';
import { toFileUrl } from '../../utils/toFileUrl.ts';
import type { ImageDragStart } from '../stage/imageDrags.ts';

interface DraggableImageProps extends ComponentProps<'img'> {
  path: string;
  alt: string;
  /** Where the natural size is asked for. */
  isWhole?: boolean;
  onDragImage: ImageDragStart;
}

/** A picture that can be dragged onto the stage or into another node. */
export const DraggableImage = ({ path, isWhole = false, onDragImage, ...props }: DraggableImageProps) => (
  <PrivateImage
    {...(!isWhole && chooseSmallCopy(toFileUrl(path), infiniteCanvasMaximumZoom))}
    title="拖到空白画布新建图片队列，或拖入已有图片队列"
    {...props}
    src={toFileUrl(path)}
    draggable
    onDragStart={(event) => {
      event.stopPropagation();
      onDragImage(event, path);
    }}
  />
);
