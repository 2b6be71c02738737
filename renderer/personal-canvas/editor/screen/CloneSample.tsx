/*
 * Marks the clone source point from the editor state, and draws nothing while another tool is
 * active or no point is set.
 */
import { useEditorState } from '../useEditor.ts';
import styles from './frames.module.css';

/** Where the clone stamp copies from. */
export function CloneSample() {
  const point = useEditorState((state) => (state.activeTool === 'clone' ? state.cloneSourcePoint : null));
  return point && <div title="仿制取样点" className={styles.sample} style={{ left: point.x, top: point.y }} />;
}
