/*
 * Switches between three views of the gallery by tabs: the infinite canvas, the picture repair and
 * the saved works. The page has no state of its own; the parent holds the view mode and gets each
 * change back. Works and infinite canvas receive all props as they are, while the repair canvas
 * has names of its own, to which the props are matched one by one.
 */
import { Brush, Images, Workflow } from 'lucide-react';
import type { CanvasRepairSource } from '../../../shared/records/canvas.ts';
import type { GalleryViewMode } from '../../page/AppState.ts';
import { createLazyScreen } from '../../ui/createLazyScreen.tsx';
import { Tabs } from '../../ui/Tabs.tsx';
import styles from './GalleryPage.module.css';
import type { RepairViewProps } from '../../personal-canvas/repair/RepairViewProps.ts';
import { GalleryWorks, type GalleryWorksProps } from './GalleryWorks.tsx';
import { InfiniteCanvasView, type InfiniteCanvasViewProps } from './InfiniteCanvasView.tsx';

/**
 * The repair canvas is loaded by a dynamic import, apart from this module. Its component is a
 * named export, so the loader hands it on as `default`.
 */
const LazyPersonalCanvasRepair = createLazyScreen(
  async () => ({
    default: (await import('../../personal-canvas/PersonalCanvasRepairContainer.tsx')).PersonalCanvasRepairContainer,
  }),
  '个人画布',
);

/**
 * The ids are the values that `viewMode` is compared with below; `as const` keeps them as exact
 * strings for the type check.
 */
const views = [
  { id: 'infiniteCanvas', label: '无限画布', icon: Workflow },
  { id: 'personalCanvas', label: 'AI修图', icon: Brush },
  { id: 'works', label: '图库作品', icon: Images },
] as const;

/**
 * Extends the props of both views because the whole object is spread into them.
 */
interface GalleryPageProps extends GalleryWorksProps, InfiniteCanvasViewProps {
  viewMode: GalleryViewMode;
  onViewModeChange: (mode: GalleryViewMode) => void;
  activePersonalCanvasProjectId: string | null;
  onActivePersonalCanvasProjectChange: (projectId: string | null) => void;
  personalCanvasRepairSource: CanvasRepairSource | null;
  onPersonalCanvasRepairSourceChange: (source: CanvasRepairSource | null) => void;
  onLateRepairOutcome?: RepairViewProps['onLateOutcome'];
}

/** The user's works, and the canvases in which they are worked on. */
export function GalleryPage(props: GalleryPageProps) {
  const { viewMode, canvasPreferences } = props;
  // Only the chosen view is mounted. Changing tabs discards what the other kept in its own state,
  // so whatever has to outlast the change must live with the parent.
  return (
    <div className={styles.page} data-view={viewMode}>
      <Tabs
        label="个人图库视图"
        tabs={views}
        value={viewMode}
        onChange={props.onViewModeChange}
        className={styles.views}
      />
      <div className={styles.view}>
        {viewMode === 'works' && <GalleryWorks {...props} />}
        {viewMode === 'infiniteCanvas' && <InfiniteCanvasView {...props} />}
        {viewMode === 'personalCanvas' && (
          <LazyPersonalCanvasRepair
            source={props.personalCanvasRepairSource}
            activeProjectId={props.activePersonalCanvasProjectId}
            autoSaveSettings={props.autoSaveSettings}
            rememberPanelWidths={canvasPreferences.rememberPersonalPanelWidths}
            rememberView={canvasPreferences.rememberView}
            newProjectGrid={canvasPreferences.newPersonalGrid}
            newProjectSnap={canvasPreferences.newPersonalSnap}
            onActiveProjectIdChange={props.onActivePersonalCanvasProjectChange}
            onSourceChange={props.onPersonalCanvasRepairSourceChange}
            onGalleryItemAdded={props.onGalleryItemAdded}
            onDirtyChange={(dirty) => props.onCanvasDirtyChange('personal', dirty)}
            onLateOutcome={props.onLateRepairOutcome}
          />
        )}
      </div>
    </div>
  );
}
