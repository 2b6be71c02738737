/*
 * Draws one picture in a box, at a size made from the measured box, the picture's natural size,
 * and the zoom and pan that the owner keeps. The box is measured by a ResizeObserver and the
 * picture when it has loaded; until both are known there is no fit scale, and the layer just fills
 * the padded box. After that the layer gets its width, height and place in pixels, and the owner
 * is told the fit scale. Pointer handlers go onto the box as they come, while the wheel takes its
 * own way through useWheel.
 */
import { type ComponentProps, type PointerEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import { classNames } from '../../ui/classNames.ts';
import { Picture } from '../../ui/Picture.tsx';
import styles from './PreviewImageStage.module.css';
import { computeFitScale, type PreviewViewState } from './previewViewport.ts';
import { useWheel } from './useWheel.ts';

type PointerHandler = (event: PointerEvent<HTMLElement>) => void;

interface PreviewImageStageProps extends Pick<ComponentProps<'div'>, 'className' | 'onDoubleClick'> {
  /** Tells the pictures of the preview apart. */
  imageKey: string;
  src: string;
  alt: string;
  viewState: PreviewViewState;
  /** Kept free around the whole picture. */
  fitPadding: number;
  onFitScaleChange: (imageKey: string, scale: number) => void;
  onWheel: (event: WheelEvent) => void;
  onPointerDown: PointerHandler;
  onPointerMove: PointerHandler;
  onPointerUp: PointerHandler;
  onPointerCancel: PointerHandler;
}

/**
 * Zero lengths make computeFitScale answer null, which means "not measured yet" in this component.
 */
const unknownSize = { width: 0, height: 0 };

/** One picture, whole or looked at closely. Give it a `key` for each picture. */
export function PreviewImageStage({
  imageKey,
  src,
  alt,
  className,
  viewState: { zoom, pan },
  fitPadding,
  onFitScaleChange,
  onWheel,
  ...pointerHandlers
}: PreviewImageStageProps) {
  const boxRef = useRef<HTMLDivElement>(null);
  const [box, setBox] = useState(unknownSize);
  const [picture, setPicture] = useState(unknownSize);
  // A box of 800 x 600 with a padding of 20 leaves 760 x 560 free, so a picture of 1520 x 1120
  // gets 0.5. A picture smaller than the free space gets 1 and isn't enlarged.
  const fitScale = computeFitScale(box, picture, fitPadding);

  useWheel(boxRef, onWheel);
  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      if (!entry) return;
      const { width, height } = entry.contentRect;
      // For changes below half a pixel the old object is returned, so React finds the state
      // unchanged and has nothing to redraw.
      setBox((known) =>
        Math.abs(known.width - width) < 0.5 && Math.abs(known.height - height) < 0.5 ? known : { width, height },
      );
    });
    if (boxRef.current) observer.observe(boxRef.current);
    return () => observer.disconnect();
  }, []);

  // The owner may pass a new callback with each render. As an effect event it is no dependency, so
  // a report goes out when the scale changes and not when the callback does.
  const reportFitScale = useEffectEvent((scale: number) => onFitScaleChange(imageKey, scale));
  useEffect(() => {
    if (fitScale !== null) reportFitScale(fitScale);
  }, [fitScale]);

  // Placed and sized instead of transformed, so that the squares behind a transparent picture keep their size and don't
  // show at its edges.
  const scale = (fitScale ?? 0) * zoom;
  const [width, height] = [picture.width * scale, picture.height * scale];
  // Centres the picture, then shifts it by the pan. With the 1520 wide picture at a fit scale of
  // 0.5 and a zoom of 2, width is 1520 and left is (800 - 1520) / 2 = -360 plus pan.x. Before the
  // sizes are known this place is computed but not used.
  const place = { width, height, left: (box.width - width) / 2 + pan.x, top: (box.height - height) / 2 + pan.y };
  const isFitted = fitScale !== null;
  return (
    <div ref={boxRef} className={classNames(styles.box, className)} {...pointerHandlers}>
      <div
        className={classNames(styles.layer, isFitted && styles.fitted)}
        style={isFitted ? place : { inset: fitPadding }}
      >
        <Picture
          src={src}
          alt={alt}
          isWhole
          isCheckered={isFitted}
          className={styles.picture}
          onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
            setPicture({ width: naturalWidth, height: naturalHeight })
          }
        />
      </div>
    </div>
  );
}
