import { Brush, Images } from 'lucide-react';
import type { CanvasRepairSource } from '../../../shared/records/canvas.ts';
import type { GalleryItem } from '../../../shared/records/library.ts';
import type { GalleryViewMode } from '../../app-shell/AppState.ts';
import { createLazyScreen } from '../../app-shell/createLazyScreen.tsx';
import type { CanvasAutoSaveSettings } from '../../app-shell/pageStorage.ts';
import type { SettingsPreferences } from '../../settings/SettingsPreferences.ts';
import { Tabs } from '../../ui/Tabs.tsx';
import styles from './GalleryPage.module.css';
import { GalleryWorks, type GalleryWorksProps } from './GalleryWorks.tsx';

const LazyPersonalCanvasRepair = createLazyScreen(
  async () => ({
    default: (await import('../../personal-canvas/PersonalCanvasRepairContainer.tsx')).PersonalCanvasRepairContainer,
  }),
  '个人画布',
);

const views = [
  { id: 'personalCanvas', label: 'AI修图', icon: Brush },
  { id: 'works', label: '图库作品', icon: Images },
] as const;

export interface GalleryPageProps extends GalleryWorksProps {
  viewMode: GalleryViewMode;
  onViewModeChange: (mode: GalleryViewMode) => void;
  autoSaveSettings: CanvasAutoSaveSettings;
  canvasPreferences: SettingsPreferences['canvas'];
  activePersonalCanvasProjectId: string | null;
  onActivePersonalCanvasProjectChange: (projectId: string | null) => void;
  personalCanvasRepairSource: CanvasRepairSource | null;
  onPersonalCanvasRepairSourceChange: (source: CanvasRepairSource | null) => void;
  onCanvasDirtyChange: (canvas: 'personal' | 'infinite', dirty: boolean) => void;
  /** A canvas has added a work to the gallery. */
  onGalleryItemAdded: (item: GalleryItem) => void;
}

/** The user's works, and the canvases in which they are worked on. */
export function GalleryPage(props: GalleryPageProps) {
  const { viewMode, canvasPreferences } = props;
  const shown = viewMode === 'personalCanvas' ? viewMode : 'works';
  return (
    <div className={styles.page} data-view={shown}>
      <div className={styles.view}>
        {shown === 'works' ? (
          <GalleryWorks {...props} />
        ) : (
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
          />
        )}
      </div>
      <Tabs
        label="个人图库视图"
        tabs={views}
        value={shown}
        onChange={props.onViewModeChange}
        className={styles.views}
      />
    </div>
  );
}
