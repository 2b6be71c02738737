import type { CloudWork } from '../CloudWork.ts';
import type { AppDatabase } from '../services/AppDatabase.ts';
import type { IpcHandlers } from './IpcHandlers.ts';

export interface GalleryDependencies {
  database: AppDatabase;
  cloudWork: Pick<CloudWork, 'queueCloudLibrarySync'>;
}

export function createGalleryHandlers({ database, cloudWork }: GalleryDependencies): IpcHandlers<'gallery'> {
  return {
    'gallery:list': ({ userId }) => database.listGalleryItems(userId),
    'gallery:add': async ({ userId }, request) => {
      const item = await database.addGalleryItem(userId, request);
      cloudWork.queueCloudLibrarySync();
      return item;
    },
    'gallery:remove': async ({ userId }, itemId) => {
      await database.removeGalleryItem(userId, itemId);
      cloudWork.queueCloudLibrarySync();
    },
    'gallery:reorder': async ({ userId }, itemIds) => {
      const items = await database.reorderGalleryItems(userId, itemIds);
      cloudWork.queueCloudLibrarySync();
      return items;
    },
  };
}
