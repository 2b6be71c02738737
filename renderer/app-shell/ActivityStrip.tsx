import type { ExportPhase } from '../page/AppState.ts';
import styles from './ActivityStrip.module.css';

/** A thin line under the title bar while the page is refreshed or files are exported. It takes no room. */
export function ActivityStrip({ isRefreshing, exportPhase }: { isRefreshing: boolean; exportPhase: ExportPhase }) {
  if (!isRefreshing && exportPhase === 'idle') return null;
  return (
    <div
      className={styles.strip}
      data-refreshing={isRefreshing || undefined}
      data-export-phase={exportPhase}
      aria-hidden
    />
  );
}
