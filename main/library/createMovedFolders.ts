import { sep } from 'node:path';
import type { LibraryStore } from './LibraryStore.ts';

/** Columns whose paths all lie in the data folder. */
const ownPaths = [
  ['product_jobs', 'source_image_path'],
  ['personal_gallery', 'image_path'],
  ['canvas_queue_items', 'source_path'],
  ['canvas_projects', 'thumbnail_path'],
  ['cloud_asset_cache', 'local_path'],
];
const mostStrangePaths = 50;

/** The library names its files by whole paths, which end with a move of the data folder. */
export function createMovedFolders(store: LibraryStore) {
  return {
    /** Some of its paths that don't lead into the folder, the newest first. */
    listPathsOutside: (folder: string): string[] =>
      ownPaths.flatMap(([table, column]) =>
        store
          .rows(
            `SELECT ${column} AS path FROM ${table} WHERE ${column} <> '' AND NOT instr(${column}, '://')
             AND instr(${column}, ?) <> 1 ORDER BY rowid DESC LIMIT ${mostStrangePaths}`,
            [folder + sep],
          )
          .map(({ path }) => String(path)),
      ),

    /** Every text of the library that contains the word. */
    async changeTexts(word: string, change: (text: string) => string): Promise<void> {
      const tables = store.rows("SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite%'");
      store.transaction(() => {
        for (const { name: table } of tables) {
          const columns = store.rows(`PRAGMA table_info(${table})`).filter(({ type }) => type === 'TEXT');
          for (const { name: column } of columns) {
            const select = `SELECT rowid AS id, ${column} AS text FROM ${table} WHERE instr(${column}, ?)`;
            for (const { id, text } of store.rows(select, [word])) {
              const changed = change(String(text));
              // What was pinned anew since the move is there already.
              const update = `UPDATE OR REPLACE ${table} SET ${column} = ? WHERE rowid = ?`;
              if (changed !== text) store.run(update, [changed, id]);
            }
          }
        }
      });
      await store.persist();
    },
  };
}
