/*
 * Reads and changes the user's gallery and adds the sizes of the works to the items it answers
 * with. Changes are passed through withCloudSync, while plain listing is not, as it leaves nothing
 * to sync.
 */
import type { CloudWork } from '../CloudWork.ts';
import type { WorkSizes } from '../images/WorkSizes.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { IpcHandlers } from './IpcHandlers.ts';
import { withCloudSync } from './withCloudSync.ts';

interface GalleryDependencies {
  database: AppDatabase;
  workSizes: WorkSizes;
  cloudWork: Pick<CloudWork, 'queueCloudLibrarySync'>;
}

export function createGalleryHandlers({ database, workSizes, cloudWork }: GalleryDependencies): IpcHandlers<'gallery'> {
  return {
    'gallery:list': ({ userId }) => workSizes.addTo(database.listGalleryItems(userId)),
    'gallery:add': async ({ userId }, request) => {
      const item = await withCloudSync(cloudWork, database.addGalleryItem(userId, request));
      // addTo works on lists, so the new item is wrapped and taken out again; the `!` relies on
      // one item in giving one item out.
      return (await workSizes.addTo([item]))[0]!;
    },
    'gallery:remove': ({ userId }, itemId) => withCloudSync(cloudWork, database.removeGalleryItem(userId, itemId)),
    'gallery:reorder': async ({ userId }, itemIds) =>
      workSizes.addTo(await withCloudSync(cloudWork, database.reorderGalleryItems(userId, itemIds))),
  };
}
