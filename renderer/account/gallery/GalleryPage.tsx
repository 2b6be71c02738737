import { uiTexts } from '../../app-shell/uiTexts.ts';
import styles from './GalleryPage.module.css';
import { GalleryWorks, type GalleryWorksProps } from './GalleryWorks.tsx';

/** The user's works. */
export function GalleryPage(props: GalleryWorksProps) {
  return (
    <div className={styles.page}>
      <div className={styles.view}>
        <GalleryWorks {...props} />
      </div>
      <h1 className={styles.title}>{uiTexts.galleryPage}</h1>
    </div>
  );
}
