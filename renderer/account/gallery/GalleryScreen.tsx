/*
 * Reads the slices of the app's state that the gallery needs, gives them the names that
 * `GalleryPage` expects, and sends its events back to the store or to the services of the page.
 * While it is mounted it also has a save registered that runs before the user leaves.
 */
import { useEffect, useState } from 'react';
import { saveBeforeLeaving } from '../../page/leavingSaves.ts';
import { usePage, usePageState } from '../../page/usePage.ts';
import { addHistoryFacts } from '../../workspaces/createPreviewRecords.ts';
import { requestPersonalCanvasSaveBeforeNavigation } from '../../page/requestPersonalCanvasSaveBeforeNavigation.ts';
import { GalleryPage } from './GalleryPage.tsx';

/** Joins the gallery and its canvases to the state of the app. */
export function GalleryScreen() {
  const { store, navigation, gallery, notices, status, session, questions } = usePage();
  const works = usePageState(({ galleryItems, selectedGalleryIds }) => ({
    items: galleryItems,
    selectedIds: selectedGalleryIds,
  }));
  // Read once, when the screen mounts. `onLeave` writes the position back to the store, and the
  // next mount starts from it; writes in between do not reach the page that is showing.
  const [position] = useState(() => store.get().galleryPosition);
  const canvases = usePageState(
    ({ galleryViewMode, canvasAutoSave, preferences, activeCanvasProjects, repairSource }) => ({
      viewMode: galleryViewMode,
      autoSaveSettings: canvasAutoSave,
      canvasPreferences: preferences.canvas,
      activePersonalCanvasProjectId: activeCanvasProjects.personal,
      activeInfiniteCanvasProjectId: activeCanvasProjects.infinite,
      personalCanvasRepairSource: repairSource,
    }),
  );
  const catalogues = usePageState((state) => ({
    managedImageModels: state.managedImageModels,
    domesticImageModels: state.domesticImageModels,
    managedVideoModels: state.managedVideoModels,
    promptServiceConfig: state.promptConfig,
  }));
  // What `saveBeforeLeaving` returns is passed on as the effect's cleanup, so the arrow function
  // must keep returning it.
  useEffect(
    () =>
      saveBeforeLeaving(async () => {
        // Asks the store at the moment of leaving, not the state of some earlier render. With no
        // unsaved repair the save is not even requested.
        if (store.get().canvasDirty.personal && !(await requestPersonalCanvasSaveBeforeNavigation())) {
          // A save that answers false becomes an error, so that it does not pass for a success.
          throw new Error('AI修图保存失败，请重试。');
        }
      }),
    [store],
  );
  // `onCanvasDirtyChange` changes nothing when the flag already has the reported value: true for a
  // personal canvas that is already dirty gives {}. Otherwise it copies the flags, so that the
  // other canvas keeps its own. The preview of a canvas image takes the history jobs from the
  // store at that moment, so this component need not subscribe to them.
  return (
    <GalleryPage
      {...works}
      {...canvases}
      {...catalogues}
      position={position}
      onLeave={(galleryPosition) => store.set({ galleryPosition })}
      onSelectedIdsChange={(selectedGalleryIds) => store.set({ selectedGalleryIds })}
      onPreview={gallery.previewGalleryItem}
      onCompare={gallery.compareGalleryItems}
      onImportImages={() => void gallery.importImagesToGallery()}
      onReorder={(moved) => void gallery.reorderGallery(moved)}
      onRemove={gallery.confirmGalleryRemoval}
      onOpenHistory={() => navigation.navigateToPage('personal')}
      onOpenPersonalCanvasRepair={navigation.openPersonalCanvasRepair}
      onViewModeChange={navigation.changeGalleryViewMode}
      onActivePersonalCanvasProjectChange={navigation.setActivePersonalCanvasProject}
      onPersonalCanvasRepairSourceChange={(repairSource) => store.set({ repairSource })}
      onLateRepairOutcome={notices.showToast}
      onCanvasDirtyChange={(canvas, dirty) =>
        store.set(({ canvasDirty }) =>
          canvasDirty[canvas] === dirty ? {} : { canvasDirty: { ...canvasDirty, [canvas]: dirty } },
        )
      }
      onGalleryItemAdded={gallery.showGalleryItem}
      onActiveInfiniteCanvasProjectChange={navigation.setActiveInfiniteCanvasProject}
      onInfiniteGenerationActivityChange={(isInfiniteGenerationActive) => store.set({ isInfiniteGenerationActive })}
      onPreviewCanvasImage={(record) =>
        store.set(({ historyJobs }) => ({
          imagePreview: { record: addHistoryFacts(record, historyJobs), records: [] },
        }))
      }
      onPreviewCanvasVideo={gallery.previewCanvasVideo}
      onOpenPromptGenerator={session.openPromptGenerator}
      requestAppConfirmation={questions.requestAppConfirmation}
      onRefreshStatus={status.refreshInBackground}
      onTaskSystemNotification={notices.showTaskNotification}
      showToast={notices.showToast}
    />
  );
}
