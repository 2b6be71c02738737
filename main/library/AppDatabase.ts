/*
 * Joins the record modules into one database object on top of the library file. Each module
 * receives a store and returns operations; they are built twice from the same modules, once on the
 * database itself and once on a store whose `persist` does nothing. Both sets read and write the
 * same open library, so a change made through `unsaved` is seen by the ordinary reads at once,
 * though it isn't yet written to the file by that operation.
 */
import { createAssetReferences } from './createAssetReferences.ts';
import { createCanvasAssetPaths } from './createCanvasAssetPaths.ts';
import { createCanvasProjects } from './createCanvasProjects.ts';
import { createCanvasRepairs } from './createCanvasRepairs.ts';
import { createCanvasVersions } from './createCanvasVersions.ts';
import { createCanvasWorkflowRecords } from './createCanvasWorkflowRecords.ts';
import { createCloudAssetCacheRecords } from './createCloudAssetCacheRecords.ts';
import { createCloudCanvasExtensions } from './createCloudCanvasExtensions.ts';
import { createCloudCanvasSnapshots } from './createCloudCanvasSnapshots.ts';
import { createCloudSyncListings } from './createCloudSyncListings.ts';
import { createCloudSyncRecords } from './createCloudSyncRecords.ts';
import { createDeletions } from './createDeletions.ts';
import { createGalleryRecords } from './createGalleryRecords.ts';
import { createInterruptedWorkRecovery } from './createInterruptedWorkRecovery.ts';
import { createJobRecords } from './createJobRecords.ts';
import { createJobResultBin } from './createJobResultBin.ts';
import { createLocalAccountRecords } from './createLocalAccountRecords.ts';
import { createMovedFolders } from './createMovedFolders.ts';
import { createProductNames } from './createProductNames.ts';
import { createRunStepChoices } from './createRunStepChoices.ts';
import { createWorkspaceRecords } from './createWorkspaceRecords.ts';
import { LibraryFile } from './LibraryFile.ts';
import type { LibraryStore } from './LibraryStore.ts';

/** Every module of the library. Their operations are the database's own. */
const createRecords = (store: LibraryStore) => ({
  ...createJobRecords(store),
  ...createJobResultBin(store),
  ...createProductNames(store),
  ...createWorkspaceRecords(store),
  ...createGalleryRecords(store),
  ...createDeletions(store),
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
  ...createMovedFolders(store),
});

/**
 * Changes only the type: at run time this is still plain `LibraryFile`. The constructor below has
 * to add the operations that the type promises.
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
    // The operations become properties of the instance, so they exist only from here on, and one
    // named like a method of this class would hide it. Where two modules share a name, the later
    // one in `createRecords` wins.
    Object.assign(this, createRecords(this));
    this.unsaved = createRecords({
      recordChanges: this.recordChanges,
      // Arrow functions keep `this` bound to the database, since the modules call these as
      // functions of the store.
      rows: (sql, parameters) => this.rows(sql, parameters),
      run: (sql, parameters) => this.run(sql, parameters),
      transaction: (change) => this.transaction(change),
      // Operations that await `persist` go on at once, so a long series costs no file write for
      // each change.
      persist: () => Promise.resolve(),
    });
  }

  override whenIdle(): Promise<void> {
    // Runs before the base class begins to wait, and through `unsaved`, so that it starts no write
    // of its own. A library that isn't open is left alone.
    if (this.isOpen) this.unsaved.writeWorkspacesWhole();
    return super.whenIdle();
  }
}
