/*
 * Turns a chapter's destination into the page to open: three destinations are views of the gallery
 * page, the others serve as page names themselves.
 */
import type { AppPage, GalleryViewMode } from '../../page/AppState.ts';
import type { TutorialDestination } from './TutorialTopic.ts';

const galleryViews: Partial<Record<TutorialDestination, GalleryViewMode>> = {
  library: 'works',
  personalCanvas: 'personalCanvas',
  infiniteCanvas: 'infiniteCanvas',
};

export function resolveTutorialDestination(destination: TutorialDestination): {
  page: AppPage;
  galleryViewMode?: GalleryViewMode;
} {
  const galleryViewMode = galleryViews[destination];
  // The cast silences the compiler, so a new destination that is no page needs an entry in
  // galleryViews.
  return galleryViewMode ? { page: 'gallery', galleryViewMode } : { page: destination as AppPage };
}
