/*
 * Builds INSERT statements from records whose keys are the column names; an upsert is the same
 * insert with a conflict clause.
 */
import type { LibraryStore } from './LibraryStore.ts';
import type { SqlValue } from '../../shared/node/sqliteEngine.ts';

type NewRow = Record<string, SqlValue | undefined>;

/**
 * Only values are bound; the table, the columns and the clause enter the SQL as they stand.
 */
export function insertRow(store: LibraryStore, table: string, row: NewRow, onConflict = ''): void {
  // Keys and values of one object come in the same order, so each placeholder meets its column.
  const columns = Object.keys(row);
  const places = columns.map(() => '?');
  store.run(
    `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${places.join(', ')}) ${onConflict}`,
    Object.values(row),
  );
}

/** Inserts a row, or updates the one with the same key, whose `fixed` columns keep their first value. */
export function upsertRow(
  store: LibraryStore,
  table: string,
  row: NewRow,
  { key, fixed = [] }: { key: string[]; fixed?: string[] },
): void {
  // With id as key and created_at fixed, a row of id, title and created_at gives `title =
  // excluded.title`. At least one column has to remain, as SET cannot be empty.
  const updates = Object.keys(row)
    .filter((column) => !key.includes(column) && !fixed.includes(column))
    .map((column) => `${column} = excluded.${column}`);
  insertRow(store, table, row, `ON CONFLICT (${key.join(', ')}) DO UPDATE SET ${updates.join(', ')}`);
}
