import { usePage, usePageState } from '../../app-shell/usePage.ts';
import { GalleryPage } from './GalleryPage.tsx';

/** Joins the gallery to the state of the app. */
export function GalleryScreen() {
  const { store, gallery } = usePage();
  const items = usePageState((state) => state.galleryItems);
  const selectedIds = usePageState((state) => state.selectedGalleryIds);
  return (
    <GalleryPage
      items={items}
      selectedIds={selectedIds}
      onSelectedIdsChange={(selectedGalleryIds) => store.set({ selectedGalleryIds })}
      onPreview={gallery.previewGalleryItem}
      onCompare={gallery.compareGalleryItems}
      onImportImages={() => void gallery.importImagesToGallery()}
      onReorder={(moved) => void gallery.reorderGallery(moved)}
      onRemove={gallery.confirmGalleryRemoval}
    />
  );
}
