/*
 * Finds and changes the places in the library that name a file by its path. Removing a file
 * deletes its gallery item, cache rows and queue items, then scrubs the path out of projects,
 * versions and run steps; replacing a picture rewrites the stored JSON as text. Both do their
 * changes in one transaction and persist afterwards. `scrubTables` selects candidate rows by file
 * name and leaves the exact comparison to the scrub function of the table.
 */
import { basename, resolve } from 'node:path';
import { createGalleryRecords } from './createGalleryRecords.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { sameResolvedPath, scrubJsonPathReferences, scrubPathReferenceValue } from './pathReferences.ts';
import type { Row, SqlValue } from '../../shared/node/sqliteEngine.ts';

/**
 * A project column that may hold a path has to be listed here, or it is neither searched nor
 * scrubbed. All but `thumbnail_path` hold JSON.
 */
const projectColumns = [
  'nodes_json',
  'workflow_nodes_json',
  'workflow_queue_json',
  'repair_source_json',
  'personal_history_json',
  'workflow_settings_json',
  'legacy_activity_json',
  'thumbnail_path',
];
/**
 * `scrubStep` uses these field names to build one object from the columns and to find its way
 * back. The keys also serve as the list of columns to search.
 */
const stepFields = {
  output_paths_json: 'outputPaths',
  selected_output_index: 'selectedOutputIndex',
  selected_output_indices_json: 'selectedOutputIndices',
  dismissed_output_indices_json: 'dismissedOutputIndices',
  manual_overrides_json: 'manualOverrides',
};

/**
 * In `owner`, ?1 is the user. Steps have no user column of their own and are found through their
 * run. A `scrub` must return the same columns it was given, as the results are compared one by
 * one.
 */
const tablesWithPaths = [
  { table: 'canvas_projects', owner: 'user_id = ?1', columns: projectColumns, scrub: scrubColumns },
  {
    table: 'canvas_project_versions',
    owner: 'user_id = ?1',
    columns: ['snapshot_json', 'thumbnail_path'],
    scrub: scrubColumns,
  },
  {
    table: 'canvas_run_steps',
    owner: 'run_id IN (SELECT id FROM canvas_workflow_runs WHERE user_id = ?1)',
    columns: Object.keys(stepFields),
    scrub: scrubStep,
  },
];

/** How a path stands in JSON, and in a JSON text within it: the history of a retouch project keeps documents so. */
function spellInJson(path: string): [string, string] {
  // Cuts off the quotes and keeps the escapes. `C:\a.png` becomes `C:\\a.png`, and in the nested
  // spelling `C:\\\\a.png`; a path with nothing to escape is the same in both.
  const inJson = (text: string): string => JSON.stringify(text).slice(1, -1);
  return [inJson(path), inJson(inJson(path))];
}

/** Keeps the library free of references to files that are deleted for good. History jobs keep theirs. */
export function createAssetReferences(store: LibraryStore) {
  // Built on the same store, so that deleting a gallery item takes part in the transaction below.
  const { getGalleryItemByPath, deleteGalleryItem } = createGalleryRecords(store);

  // Expects an absolute `target` and a transaction around it: a failure halfway must not leave
  // some tables scrubbed and others not.
  function scrubTables(userId: string, target: string): void {
    // The name is searched for rather than the path, since one file can be spelled with different
    // paths. A hit proves nothing yet: `/x/a.png` and `/y/a.png` both match `a.png`, and the scrub
    // function decides.
    const nameInJson = JSON.stringify(basename(target)).slice(1, -1);
    for (const { table, owner, columns, scrub } of tablesWithPaths) {
      // A canvas can be many megabytes: only those are parsed that hold the file's name.
      const mention = columns.map((column) => `instr(${column}, ?2)`).join(' OR ');
      // The brackets around the mentions are needed: AND binds tighter than OR, so without them
      // rows of other users would match. `instr` gives NULL for a NULL column, which doesn't stop
      // a hit in another column.
      const select = `SELECT id, ${columns.join(', ')} FROM ${table} WHERE ${owner} AND (${mention})`;
      for (const { id, ...row } of store.rows(select, [userId, nameInJson])) {
        const scrubbed = scrub(row, target);
        // An UPDATE fires the change triggers even when it writes the same values. Leaving
        // unchanged rows alone keeps their projects from being reported as changed.
        const changed = columns.filter((column) => scrubbed[column] !== row[column]);
        if (changed.length === 0) continue;
        const assignments = changed.map((column) => `${column} = ?`).join(', ');
        // The values must follow the order of `changed`, as the placeholders do, with the id last.
        store.run(`UPDATE ${table} SET ${assignments} WHERE id = ?`, [...changed.map((key) => scrubbed[key]), id]);
      }
    }
  }

  return {
    /** The retouch projects in which the picture is worked on. */
    listRetouchProjectsOf: (userId: string, filePath: string): string[] =>
      store
        .rows(
          `SELECT id FROM canvas_projects WHERE user_id = ?1 AND canvas_kind = 'personal'
           AND (instr(nodes_json, ?2) OR instr(repair_source_json, ?2)
             OR instr(personal_history_json, ?2) OR instr(personal_history_json, ?3))`,
          [userId, ...spellInJson(filePath)],
        )
        .map(({ id }) => String(id)),

    /** Lets a retouch project, with its history and versions, show another file instead of this one. */
    async replaceRetouchedPicture(projectId: string, filePath: string, newPath: string): Promise<void> {
      const [from, fromNested] = spellInJson(filePath);
      const [to, toNested] = spellInJson(newPath);
      // The inner call replaces the plain JSON spelling, the outer one the nested spelling. A NULL
      // column stays NULL. The numbers match the order of `values` below, where ?1 is the project.
      const replaceIn = (column: string): string => `${column} = replace(replace(${column}, ?2, ?3), ?4, ?5)`;
      const values = [projectId, from, to, fromNested, toNested];
      const columns = ['nodes_json', 'repair_source_json', 'personal_history_json'].map(replaceIn).join(', ');
      // Project and versions change together, so that going back to a version doesn't bring the
      // former path back.
      store.transaction(() => {
        store.run(`UPDATE canvas_projects SET ${columns} WHERE id = ?1`, values);
        store.run(`UPDATE canvas_project_versions SET ${replaceIn('snapshot_json')} WHERE project_id = ?1`, values);
      });
      // A transaction can't wait, so the file is written after it. If that write fails, the
      // promise rejects but the change in memory stays.
      await store.persist();
    },

    async removeAssetReferences(userId: string, filePath: string): Promise<void> {
      // All or nothing: if scrubbing throws, the gallery item and queue items are still there.
      store.transaction(() => {
        const pin = getGalleryItemByPath(userId, filePath);
        if (pin) deleteGalleryItem(userId, pin.id);
        store.run('DELETE FROM cloud_asset_cache WHERE user_id = ? AND local_path = ?', [userId, filePath]);
        store.run('DELETE FROM canvas_queue_items WHERE user_id = ?1 AND (source_path = ?2 OR original_path = ?2)', [
          userId,
          filePath,
        ]);
        // The deletions above compare the path as it was passed; scrubbing needs it resolved,
        // because it compares resolved paths.
        scrubTables(userId, resolve(filePath));
      });
      await store.persist();
    },
  };
}

function scrubColumns(row: Row, target: string): Row {
  const scrub = ([column, value]: [string, SqlValue]) => {
    // The thumbnail is a bare path, not JSON, so it is compared as a whole and set to NULL on a
    // match.
    if (column === 'thumbnail_path') return [column, sameResolvedPath(value, target) ? null : value];
    return [column, scrubJsonPathReferences(value as string | null, target)];
  };
  return Object.fromEntries(Object.entries(row).map(scrub));
}

/** A step's columns as one value, so that what names its outputs by position follows them. */
function scrubStep(row: Row, target: string): Row {
  const columns = Object.entries(stepFields);
  try {
    // If any one column can't be parsed, the whole step is returned as it was: indices scrubbed
    // without their list of outputs could point to the wrong file.
    const step = columns.map(([column, field]) => [field, parseColumn(row[column])]);
    // Indices are only right together with the paths: once the first of two outputs is gone, index
    // 1 no longer means the file it meant before.
    const scrubbed = scrubPathReferenceValue(Object.fromEntries(step), target) as Record<string, unknown>;
    return Object.fromEntries(columns.map(([column, field]) => [column, formatColumn(scrubbed[field])]));
  } catch {
    return row; // As for other texts that are no JSON.
  }
}

/**
 * The selected index arrives as a number and NULL as null; both pass through unparsed.
 */
function parseColumn(value: SqlValue | undefined): unknown {
  return typeof value === 'string' ? JSON.parse(value) : value;
}

/**
 * The reverse of `parseColumn`: 1 stays the number 1, `[0,2]` becomes text. A field that scrubbing
 * removed is undefined here and empties its column.
 */
function formatColumn(value: unknown): SqlValue {
  if (value === undefined || value === null) return null;
  return typeof value === 'number' ? value : JSON.stringify(value);
}
