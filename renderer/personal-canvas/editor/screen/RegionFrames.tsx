import { useEditorState } from '../useEditor.ts';
import styles from './frames.module.css';
import { scaleToProxy } from './scaleToProxy.ts';

/** The regions that have a note, with their numbers. */
export function RegionFrames() {
  const frames = useEditorState(({ regionAnnotations, document }) =>
    regionAnnotations.map(({ id, rect }) => ({ id, ...scaleToProxy(rect, document) })),
  );
  return frames.map(({ id, x, y, width, height }, index) => (
    <div key={id} className={styles.region} style={{ left: x, top: y, width, height }}>
      <span>#{index + 1}</span>
    </div>
  ));
}
