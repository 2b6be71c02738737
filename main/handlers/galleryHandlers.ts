import type { CloudWork } from '../CloudWork.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { IpcHandlers } from './IpcHandlers.ts';
import { withCloudSync } from './withCloudSync.ts';

export interface GalleryDependencies {
  database: AppDatabase;
  cloudWork: Pick<CloudWork, 'queueCloudLibrarySync'>;
}

export function createGalleryHandlers({ database, cloudWork }: GalleryDependencies): IpcHandlers<'gallery'> {
  return {
    'gallery:list': ({ userId }) => database.listGalleryItems(userId),
    'gallery:add': ({ userId }, request) => withCloudSync(cloudWork, database.addGalleryItem(userId, request)),
    'gallery:remove': ({ userId }, itemId) => withCloudSync(cloudWork, database.removeGalleryItem(userId, itemId)),
    'gallery:reorder': ({ userId }, itemIds) => withCloudSync(cloudWork, database.reorderGalleryItems(userId, itemIds)),
  };
}
