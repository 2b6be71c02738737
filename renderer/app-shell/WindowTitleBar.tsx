/*
 * Draws the title bar with the picture, the product name and, once a page is active, that page's
 * title. `pageTitle` can also be used without the bar.
 */
import { appAvatarImageUrl } from '../assets/pictures.ts';
import type { AppPage, GalleryViewMode } from '../page/AppState.ts';
import { uiTexts } from '../ui/uiTexts.ts';
import styles from './WindowTitleBar.module.css';

/**
 * The Record type makes the compiler demand a title here as soon as a gallery mode is added.
 */
const galleryTitles: Record<GalleryViewMode, string> = {
  personalCanvas: 'AI修图',
  works: '图库作品',
  infiniteCanvas: '无限画布',
};

/**
 * The mode matters for the gallery alone: 'gallery' with 'works' gives 图库作品, while 'video' gives
 * the same title in whichever mode.
 */
export function pageTitle(page: AppPage, galleryViewMode: GalleryViewMode): string {
  const titles = {
    image: uiTexts.imagePage,
    video: uiTexts.videoPage,
    gallery: galleryTitles[galleryViewMode],
    personal: uiTexts.personalCenter,
    settings: uiTexts.settingsPage,
  };
  return titles[page];
}

interface WindowTitleBarProps {
  /** None before the sign-in. */
  activePage?: AppPage;
  /**
   * When it is left out, the gallery is titled as the infinite canvas.
   */
  galleryViewMode?: GalleryViewMode;
}

/** The window is dragged by it; the window's own buttons lie on its end. */
export function WindowTitleBar({ activePage, galleryViewMode = 'infiniteCanvas' }: WindowTitleBarProps) {
  return (
    <header className={styles.bar} data-title-bar>
      <img src={appAvatarImageUrl} alt="" className={styles.avatar} />
      <strong className={styles.product}>Tovira</strong>
      {activePage && <span className={styles.page}>{pageTitle(activePage, galleryViewMode)}</span>}
    </header>
  );
}
