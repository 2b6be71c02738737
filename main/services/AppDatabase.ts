/*
 * Builds one database object out of many record modules that work on the same store. A factory
 * receives the store and returns its operations; the constructor makes two sets of them. The set
 * on the database itself uses the real persist, the one under unsaved has a persist that does
 * nothing. Both run their SQL and transactions through the same database, so each sees the changes
 * of the other.
 */
import { createAssetReferences } from './library/createAssetReferences.ts';
import { createCanvasAssetPaths } from './library/createCanvasAssetPaths.ts';
import { createCanvasProjects } from './library/createCanvasProjects.ts';
import { createCanvasRepairs } from './library/createCanvasRepairs.ts';
import { createCanvasVersions } from './library/createCanvasVersions.ts';
import { createCanvasWorkflowRecords } from './library/createCanvasWorkflowRecords.ts';
import { createCloudAssetCacheRecords } from './library/createCloudAssetCacheRecords.ts';
import { createCloudCanvasExtensions } from './library/createCloudCanvasExtensions.ts';
import { createCloudCanvasSnapshots } from './library/createCloudCanvasSnapshots.ts';
import { createCloudSyncListings } from './library/createCloudSyncListings.ts';
import { createCloudSyncRecords } from './library/createCloudSyncRecords.ts';
import { createGalleryRecords } from './library/createGalleryRecords.ts';
import { createInterruptedWorkRecovery } from './library/createInterruptedWorkRecovery.ts';
import { createJobRecords } from './library/createJobRecords.ts';
import { createJobResultBin } from './library/createJobResultBin.ts';
import { createLocalAccountRecords } from './library/createLocalAccountRecords.ts';
import { createRunStepChoices } from './library/createRunStepChoices.ts';
import { createWorkspaceRecords } from './library/createWorkspaceRecords.ts';
import { LibraryFile } from './library/LibraryFile.ts';
import type { LibraryStore } from './library/LibraryStore.ts';

/** Every module of the library. Their operations are the database's own. */
const createRecords = (store: LibraryStore) => ({
  ...createJobRecords(store),
  ...createJobResultBin(store),
  ...createWorkspaceRecords(store),
  ...createGalleryRecords(store),
  ...createAssetReferences(store),
  ...createCanvasProjects(store),
  ...createCanvasAssetPaths(store),
  ...createCanvasVersions(store),
  ...createCanvasWorkflowRecords(store),
  ...createRunStepChoices(store),
  ...createCanvasRepairs(store),
  ...createInterruptedWorkRecovery(store),
  ...createCloudSyncRecords(store),
  ...createCloudSyncListings(store),
  ...createCloudCanvasExtensions(store),
  ...createCloudCanvasSnapshots(store),
  ...createCloudAssetCacheRecords(store),
  ...createLocalAccountRecords(store),
});

/**
 * The cast changes types alone: at run time this is still LibraryFile, and the record operations
 * exist once the constructor below has assigned them. A module added to createRecords shows up in
 * the type by itself.
 */
const LibraryWithRecords = LibraryFile as new (
  ...parameters: ConstructorParameters<typeof LibraryFile>
) => LibraryFile & ReturnType<typeof createRecords>;

/**
 * The works library: everything that the users of this computer made. Reads answer at once; what a write has
 * completed is on the disk. A record of another user counts as missing.
 */
export class AppDatabase extends LibraryWithRecords {
  /** The same operations for long series of changes. Their caller writes the file with `persist` itself. */
  readonly unsaved: ReturnType<typeof createRecords>;

  constructor(userDataPath: string) {
    super(userDataPath);
    // Must follow super, because the database itself serves as the store. The operations become
    // own properties and hide inherited methods of the same name; among the modules, the later one
    // in createRecords wins. A new operation therefore needs a name that is not taken.
    Object.assign(this, createRecords(this));
    this.unsaved = createRecords({
      recordChanges: this.recordChanges,
      // The arrow functions keep the database as this, which a bare method reference would lose.
      rows: (sql, parameters) => this.rows(sql, parameters),
      run: (sql, parameters) => this.run(sql, parameters),
      transaction: (change) => this.transaction(change),
      // Resolves at once, so operations that wait for persist carry on without writing the file.
      persist: () => Promise.resolve(),
    });
  }
}
