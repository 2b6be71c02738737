/*
 * Lays the crop rectangle over the artboard while the crop tool is active: a shade, a frame whose
 * eight handles share one set of events, and the rounded size. The rectangle is read from the
 * state and placed by placeOnArtboard.
 */
import { effectiveCropRect } from '../../engine/geometry/cropGeometry.ts';
import { useEditorState } from '../useEditor.ts';
import styles from './frames.module.css';
import { placeOnArtboard } from './placeOnArtboard.ts';
import { useHandleEvents } from './useHandleEvents.ts';

const handles = ['nw', 'n', 'ne', 'e', 'se', 's', 'sw', 'w'];

export function CropFrame() {
  const frame = useEditorState(({ activeTool, cropDraft, document }) => {
    if (activeTool !== 'crop') return null;
    // A draft wins over the crop stored in the document. The size label reads this rectangle and
    // not the placed one, so it is independent of the proxy's scale.
    const crop = cropDraft ?? effectiveCropRect(document.cropRect, document.width, document.height);
    return { crop, place: placeOnArtboard(crop, document) };
  });
  const handleEvents = useHandleEvents();
  if (!frame) return null;
  const { crop, place } = frame;
  return (
    <>
      <div className={styles.shade}>
        <div style={place} />
      </div>
      <div className={styles.crop} style={place}>
        {handles.map((handle) => (
          <i key={handle} data-handle={handle} className={styles.handle} {...handleEvents} />
        ))}
        <span className={styles.size}>
          {Math.round(crop.width)} × {Math.round(crop.height)}
        </span>
      </div>
    </>
  );
}
