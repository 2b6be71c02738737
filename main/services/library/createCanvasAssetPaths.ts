/*
 * Gathers the file paths that a user's gallery and canvases refer to. For each canvas project the
 * records are walked one after another: the project, its versions, its cloud extensions, and its
 * workflow runs with their steps. The path fields found in them go into one shared set.
 */
import { createCanvasProjects } from './createCanvasProjects.ts';
import { createCanvasVersions } from './createCanvasVersions.ts';
import { createCanvasWorkflowRecords } from './createCanvasWorkflowRecords.ts';
import { createCloudCanvasExtensions } from './createCloudCanvasExtensions.ts';
import { createGalleryRecords } from './createGalleryRecords.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { collectPathFields } from './pathReferences.ts';

const everyRun = 100_000;

/** Files of canvases that must stay as long as anything names them. */
export function createCanvasAssetPaths(store: LibraryStore) {
  const gallery = createGalleryRecords(store);
  const projects = createCanvasProjects(store);
  const versions = createCanvasVersions(store);
  const workflows = createCanvasWorkflowRecords(store);
  const extensions = createCloudCanvasExtensions(store);

  function* listRecords(userId: string, projectId: string): Generator {
    yield projects.getCanvasProject(userId, projectId);
    yield* versions.listCanvasProjectVersions(userId, projectId);
    const held = extensions.getCloudCanvasExtensions(userId, projectId);
    // Versions named by the extensions are read by id, in case the list above lacks them. A
    // repeated version does no harm, as the paths end up in a set.
    for (const id of held.versionIds ?? []) yield versions.getCanvasProjectVersion(userId, projectId, id);
    yield held;
    for (const run of workflows.listCanvasWorkflowRuns(userId, projectId, everyRun)) {
      yield run;
      yield* workflows.listCanvasRunSteps(run.id);
    }
  }

  return {
    listUserCanvasAssetPaths(userId: string): string[] {
      // The set removes duplicates, so a picture used in the gallery and on a canvas is returned
      // once.
      const paths = new Set(gallery.listGalleryItems(userId).map(({ imagePath }) => imagePath));
      for (const { id } of projects.listCanvasProjects(userId)) {
        for (const record of listRecords(userId, id)) collectPathFields(record, paths);
      }
      return [...paths];
    },
  };
}
