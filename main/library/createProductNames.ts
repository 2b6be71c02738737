import { givenFileName } from '../../shared/fileNames.ts';
import { findProductPhoto } from '../../shared/productOrigins.ts';
import type { CanvasRepairSource } from '../../shared/records/canvas.ts';
import { parseJsonColumn } from './columnValues.ts';
import { listJobsNaming } from './jobRows.ts';
import type { LibraryStore } from './LibraryStore.ts';

/** Knows the products in pictures whose files are called after their content or their template. */
export function createProductNames(store: LibraryStore) {
  /** What the retouch editor sends is a file of the project, which was opened from another picture. */
  function findRetouchedPicture(userId: string, imagePath: string): string | undefined {
    const select = 'SELECT repair_source_json FROM canvas_projects WHERE user_id = ? AND instr(?, id) LIMIT 1';
    const [project] = store.rows(select, [userId, imagePath]);
    return parseJsonColumn<Partial<CanvasRepairSource>>(project?.repair_source_json, {}).imagePath;
  }

  /** Of a picture that a workflow has taken up. */
  function findQueuedName(userId: string, imagePath: string): string | undefined {
    const select = 'SELECT display_name FROM canvas_queue_items WHERE user_id = ? AND source_path = ? LIMIT 1';
    return store.rows(select, [userId, imagePath]).map((item) => String(item.display_name))[0];
  }

  /** A film is made of a picture, which may be made of a photo: `known` are those on the way. */
  function findKnownName(userId: string, shownPath: string, known: readonly string[] = []): string {
    const path = findRetouchedPicture(userId, shownPath) ?? shownPath;
    const [work] = listJobsNaming(store, path, userId); // the first one has made it
    const name = findQueuedName(userId, path) || givenFileName(work?.request?.productName, '');
    if (name) return name;
    const photo = work ? findProductPhoto(work) : '';
    const isNews = photo !== '' && photo !== path && !known.includes(photo);
    return isNews ? findKnownName(userId, photo, [...known, path]) : givenFileName(path, '');
  }

  return {
    /** What the user calls the product in a picture or a film of the library. "" when nobody has named it. */
    findPictureName(userId: string, path: string): string {
      try {
        return findKnownName(userId, path);
      } catch {
        return givenFileName(path, ''); // A record that can't be read must not keep anybody from ordering.
      }
    },
  };
}
