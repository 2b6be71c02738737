import { usePage, usePageState } from '../../app-shell/usePage.ts';
import { GalleryPage } from './GalleryPage.tsx';

/** Joins the gallery and its canvases to the state of the app. */
export function GalleryScreen() {
  const { store, navigation, gallery } = usePage();
  const works = usePageState(({ galleryItems, selectedGalleryIds }) => ({
    items: galleryItems,
    selectedIds: selectedGalleryIds,
  }));
  const canvases = usePageState(
    ({ galleryViewMode, canvasAutoSave, preferences, activeCanvasProjects, repairSource }) => ({
      viewMode: galleryViewMode,
      autoSaveSettings: canvasAutoSave,
      canvasPreferences: preferences.canvas,
      activePersonalCanvasProjectId: activeCanvasProjects.personal,
      personalCanvasRepairSource: repairSource,
    }),
  );
  return (
    <GalleryPage
      {...works}
      {...canvases}
      onSelectedIdsChange={(selectedGalleryIds) => store.set({ selectedGalleryIds })}
      onPreview={gallery.previewGalleryItem}
      onCompare={gallery.compareGalleryItems}
      onImportImages={() => void gallery.importImagesToGallery()}
      onReorder={(moved) => void gallery.reorderGallery(moved)}
      onRemove={gallery.confirmGalleryRemoval}
      onOpenPersonalCanvasRepair={navigation.openPersonalCanvasRepair}
      onViewModeChange={navigation.changeGalleryViewMode}
      onActivePersonalCanvasProjectChange={(id) => navigation.setActiveCanvasProject('personal', id)}
      onPersonalCanvasRepairSourceChange={(repairSource) => store.set({ repairSource })}
      onCanvasDirtyChange={(canvas, dirty) =>
        store.set(({ canvasDirty }) =>
          canvasDirty[canvas] === dirty ? {} : { canvasDirty: { ...canvasDirty, [canvas]: dirty } },
        )
      }
      onGalleryItemAdded={gallery.showGalleryItem}
    />
  );
}
