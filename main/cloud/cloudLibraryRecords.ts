import type { CloudSyncKind } from '../../shared/records/library.ts';

// The cloud library as the backend's calls take and answer it.

export interface CloudLibraryStatus {
  enabled: boolean;
}

export interface CloudLibraryAsset {
  id: string;
  /** The name under which the item's payload refers to the file. */
  role: string;
  sha256: string;
  status: 'pending' | 'ready';
}

export interface CloudLibraryItem {
  id: string;
  kind: CloudSyncKind;
  sourceEntityId: string;
  /** On a conflict copy: the item that it conflicts with. */
  conflictOfId?: string;
  revision: number;
  title: string;
  mediaType: string;
  payload: unknown;
  assets: CloudLibraryAsset[];
  /** Present while the item lies in the cloud's recycle bin. */
  deletedAt?: string;
  updatedAt: string;
}

export interface CloudLibraryChangePage {
  items: CloudLibraryItem[];
  nextCursor?: string;
  hasMore: boolean;
}

export interface CloudLibraryItemInput {
  kind: CloudSyncKind;
  title: string;
  mediaType: string;
  sourceEntityId: string;
  /** 0 for a new item. */
  expectedRevision: number;
  payload: unknown;
  assetIds: string[];
}

export interface CloudLibraryPutResult {
  item: CloudLibraryItem;
  /** The backend kept the change as a copy beside the newer item. */
  conflict: boolean;
  current?: CloudLibraryItem;
}

export interface CloudResultAssetReference {
  assetId?: string;
  sha256?: string;
}

export interface CloudResultAssetReceipt {
  itemRevision: number;
  assetId?: string;
  status: string;
}

export interface CloudLibraryUploadInput {
  /** null for an item that does not exist yet. */
  itemId: string | null;
  role: string;
  mimeType: string;
  originalName?: string;
}

export interface CloudAssetDownloadReceipt {
  url: string;
  sizeBytes: number;
  sha256: string;
  mimeType: string;
  originalName: string;
}

export interface DownloadedCloudAsset {
  bytes: Uint8Array;
  sha256: string;
  mimeType: string;
  originalName: string;
}
