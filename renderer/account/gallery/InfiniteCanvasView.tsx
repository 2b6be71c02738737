/*
 * Fits the infinite canvas into the gallery by translating this view's prop names into those of
 * the workspace, which is loaded on demand. The one state held here is whether the guide is open;
 * projects, previews and repairs are passed on to the caller.
 */
import { useState } from 'react';
import type { CanvasRepairSource } from '../../../shared/records/canvas.ts';
import type { GalleryItem } from '../../../shared/records/library.ts';
import { createLazyScreen } from '../../ui/createLazyScreen.tsx';
import type { InfiniteCanvasWorkspaceProps } from '../../infinite-canvas/InfiniteCanvasWorkspaceProps.ts';
import { CanvasGuideDialog } from './CanvasGuideDialog.tsx';

/**
 * The dynamic import keeps the workspace out of the first load. The loader answers an object with
 * `default`, so the named export is wrapped in one.
 */
const LazyInfiniteCanvas = createLazyScreen(
  async () => ({
    default: (await import('../../infinite-canvas/InfiniteCanvasWorkspace.tsx')).InfiniteCanvasWorkspace,
  }),
  '无限画布',
);

/**
 * These have the same name on both sides and reach the workspace through the spread. A prop whose
 * name differs must be mapped by hand below.
 */
type SharedProps = Pick<
  InfiniteCanvasWorkspaceProps,
  | 'autoSaveSettings'
  | 'canvasPreferences'
  | 'managedImageModels'
  | 'domesticImageModels'
  | 'managedVideoModels'
  | 'promptServiceConfig'
  | 'onGalleryItemAdded'
  | 'onOpenPromptGenerator'
  | 'requestAppConfirmation'
  | 'onRefreshStatus'
  | 'onTaskSystemNotification'
  | 'showToast'
>;

export interface InfiniteCanvasViewProps extends SharedProps {
  items: readonly GalleryItem[];
  activeInfiniteCanvasProjectId: string | null;
  onActiveInfiniteCanvasProjectChange: (projectId: string | null) => void;
  onPreviewCanvasImage: InfiniteCanvasWorkspaceProps['onPreviewImage'];
  onPreviewCanvasVideo: InfiniteCanvasWorkspaceProps['onPreviewVideo'];
  onOpenPersonalCanvasRepair: (source: CanvasRepairSource) => void;
  /**
   * One callback serves two canvases; this view reports as 'infinite' only.
   */
  onCanvasDirtyChange: (canvas: 'personal' | 'infinite', dirty: boolean) => void;
  onInfiniteGenerationActivityChange: (active: boolean) => void;
}

/**
 * The spread comes first, so the mapped props after it win should a name ever occur in both.
 */
export function InfiniteCanvasView(props: InfiniteCanvasViewProps) {
  // The dialog is mounted only while this is true, so each opening starts it afresh.
  const [isGuideOpen, setIsGuideOpen] = useState(false);
  return (
    <>
      <LazyInfiniteCanvas
        {...props}
        galleryItems={props.items}
        activeProjectId={props.activeInfiniteCanvasProjectId}
        onActiveProjectIdChange={props.onActiveInfiniteCanvasProjectChange}
        onPreviewImage={props.onPreviewCanvasImage}
        onPreviewVideo={props.onPreviewCanvasVideo}
        onOpenGuide={() => setIsGuideOpen(true)}
        onOpenRepair={props.onOpenPersonalCanvasRepair}
        onDirtyChange={(dirty) => props.onCanvasDirtyChange('infinite', dirty)}
        onGenerationActivityChange={props.onInfiniteGenerationActivityChange}
      />
      {isGuideOpen && <CanvasGuideDialog onClose={() => setIsGuideOpen(false)} />}
    </>
  );
}
