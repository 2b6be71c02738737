import { createCanvasProjects } from './createCanvasProjects.ts';
import { createCanvasVersions } from './createCanvasVersions.ts';
import { createCanvasWorkflowRecords } from './createCanvasWorkflowRecords.ts';
import { createCloudCanvasExtensions } from './createCloudCanvasExtensions.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { collectPathFields } from './pathReferences.ts';

const everyRun = 100_000;
/** The tables that name files, and how their rows tell their project. */
const tables = {
  canvas_projects: 'id',
  canvas_project_versions: 'project_id',
  canvas_workflow_runs: 'project_id',
  canvas_run_steps: '(SELECT project_id FROM canvas_workflow_runs WHERE id = run_id)',
};

/** Files of canvases that must stay as long as anything names them. */
export function createCanvasAssetPaths(store: LibraryStore) {
  const projects = createCanvasProjects(store);
  const versions = createCanvasVersions(store);
  const workflows = createCanvasWorkflowRecords(store);
  const extensions = createCloudCanvasExtensions(store);

  function* listRecords(userId: string, projectId: string): Generator {
    yield projects.getCanvasProject(userId, projectId);
    const known = versions.listCanvasProjectVersions(userId, projectId);
    yield* known;
    const held = extensions.getCloudCanvasExtensions(userId, projectId);
    for (const id of held.versionIds ?? []) {
      if (!known.some((version) => version.id === id)) yield versions.getCanvasProjectVersion(userId, projectId, id);
    }
    yield held;
    for (const run of workflows.listCanvasWorkflowRuns(userId, projectId, everyRun)) {
      yield run;
      yield* workflows.listCanvasRunSteps(run.id);
    }
  }

  /** The projects with a record that contains the text. Looking for it is much faster than reading the records. */
  function findProjectsNaming(text: string): Set<string> {
    const found = Object.entries(tables).flatMap(([table, project]) => {
      const columns = store.rows(`PRAGMA table_info(${table})`).map(({ name }) => `instr(${name}, ?1)`);
      return store.rows(`SELECT ${project} AS id FROM ${table} WHERE ${columns.join(' OR ')}`, [text]);
    });
    return new Set(found.map(({ id }) => String(id)));
  }

  /** What was made from a canvas's picture can be made again after the canvas has gone. */
  const listJobSources = (userId: string, text: string): string[] =>
    store
      .rows('SELECT DISTINCT source_image_path FROM product_jobs WHERE user_id = ? AND instr(source_image_path, ?)', [
        userId,
        text,
      ])
      .map((row) => String(row.source_image_path));

  return {
    /** With the name of a folder, at least all files in it: a large library takes seconds to read. */
    listUserCanvasAssetPaths(userId: string, folderName?: string): string[] {
      const pins = 'SELECT image_path FROM personal_gallery WHERE user_id = ? AND instr(image_path, ?)';
      const paths = new Set(store.rows(pins, [userId, folderName ?? '']).map((row) => String(row.image_path)));
      const ids =
        folderName === undefined
          ? projects.listCanvasProjects(userId).map(({ id }) => id)
          : findProjectsNaming(folderName);
      for (const id of ids) for (const record of listRecords(userId, id)) collectPathFields(record, paths);
      if (folderName !== undefined) for (const path of listJobSources(userId, folderName)) paths.add(path);
      return [...paths];
    },
  };
}
