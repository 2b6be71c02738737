import { basename } from 'node:path';
import { isLocalOnlyPath, readLocalOnlyName } from '../../shared/localOnlyPaths.ts';
import { findProductName } from '../../shared/productOrigins.ts';
import type { CanvasRepairSource } from '../../shared/records/canvas.ts';
import type { ImageGenerationJob } from '../../shared/records/generation.ts';
import { withoutImportTime } from '../../shared/withoutImportTime.ts';
import { parseJsonColumn } from './columnValues.ts';
import { readJob } from './jobRows.ts';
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

  /** Of a work. The first job that names it has made it. */
  function findWorkName(userId: string, imagePath: string): string | undefined {
    const [row] = store.rows(
      'SELECT payload_json FROM product_jobs WHERE user_id = ? AND instr(payload_json, ?) ORDER BY created_at LIMIT 1',
      [userId, JSON.stringify(imagePath)],
    );
    return row && findProductName(readJob(row) as ImageGenerationJob);
  }

  function findKnownName(userId: string, imagePath: string): string {
    try {
      const path = findRetouchedPicture(userId, imagePath) ?? imagePath;
      return findQueuedName(userId, path) || findWorkName(userId, path) || path;
    } catch {
      return imagePath; // A record that can't be read must not keep anybody from ordering.
    }
  }

  return {
    /** What the user calls the product in a picture of the library. */
    findPictureName(userId: string, imagePath: string): string {
      const name = findKnownName(userId, imagePath);
      return withoutImportTime(isLocalOnlyPath(name) ? readLocalOnlyName(name) : basename(name));
    },
  };
}
