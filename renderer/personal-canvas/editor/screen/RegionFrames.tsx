/*
 * Draws a numbered frame for each region annotation. The number is the place in the list plus one,
 * so removing a region renumbers those after it.
 */
import { useEditorState } from '../useEditor.ts';
import styles from './frames.module.css';
import { placeOnArtboard } from './placeOnArtboard.ts';

/** The regions that have a note, with their numbers. */
export function RegionFrames() {
  const frames = useEditorState(({ regionAnnotations, document }) =>
    regionAnnotations.map(({ id, rect }) => ({ id, place: placeOnArtboard(rect, document) })),
  );
  return frames.map(({ id, place }, index) => (
    <div key={id} className={styles.region} style={place}>
      <span>#{index + 1}</span>
    </div>
  ));
}
