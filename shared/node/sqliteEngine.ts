import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import initSqlJs, { type Database } from 'sql.js';

export type SqlValue = string | number | null;
/** An absent value is stored as NULL. */
export type SqlParameters = (SqlValue | undefined)[];
/** The values of a row under their column names. */
export type Row = Record<string, SqlValue>;

/** A statement that has changed rows, with its parameters; or a script, which has none. */
export type Change = [sql: string, parameters?: SqlValue[]];

/** More changes than this are too many to be listed. */
const listedChanges = 1000;

/** All that the library needs of SQLite. Another engine can be put under it without touching its callers. */
export class MemoryDatabase {
  /** Grows with every change of a row and every script. */
  changeCount = 0;
  /** What the last image lacks, but for the changes that were taken since. */
  #changes: Change[] = [];
  readonly #changesByTable = new Map<string, number>();
  readonly #database: Database;
  #installWatch = (): void => undefined;

  constructor(database: Database) {
    this.#database = database;
  }

  /** Runs a script of one or more statements without parameters. */
  exec(sql: string): void {
    this.#database.exec(sql);
    this.#changes.push([sql]);
    this.changeCount += 1;
  }

  rows(sql: string, parameters: SqlParameters = []): Row[] {
    const [found] = this.#database.exec(sql, parameters.map(toBindable));
    if (!found) return [];
    return found.values.map((values) =>
      Object.fromEntries(found.columns.map((column, index) => [column, values[index] as SqlValue])),
    );
  }

  /** Runs one statement that changes rows and answers how many it changed. */
  run(sql: string, parameters: SqlParameters = []): number {
    const values = parameters.map(toBindable);
    const changed = this.#database.run(sql, values).getRowsModified();
    if (changed && this.#changes.length <= listedChanges) this.#changes.push([sql, values]);
    this.changeCount += changed;
    const table = /(?:INTO|UPDATE|FROM) (\w+)/.exec(sql)?.[1];
    if (table && changed) this.#changesByTable.set(table, (this.#changesByTable.get(table) ?? 0) + changed);
    return changed;
  }

  /** Makes the changes of another run again: all or none. */
  repeat(changes: Change[]): void {
    this.transaction(() => changes.forEach(([sql, values]) => (values ? this.run(sql, values) : this.exec(sql))));
  }

  /** The changes since the last time or the last image; undefined when they are too many. */
  takeChanges(): Change[] | undefined {
    const changes = this.#changes;
    this.#changes = [];
    return changes.length > listedChanges ? undefined : changes;
  }

  /** How many rows of these tables have been changed since the start. */
  countChanges(tables: string[]): number {
    return tables.reduce((total, table) => total + (this.#changesByTable.get(table) ?? 0), 0);
  }

  /** All changes or, when one fails, none. Nothing in between may wait. */
  transaction<T>(change: () => T): T {
    const earlierChanges = this.#changes.length;
    this.#database.run('BEGIN IMMEDIATE');
    try {
      const result = change();
      this.#database.run('COMMIT');
      return result;
    } catch (error) {
      this.#changes.length = earlierChanges;
      try {
        this.#database.run('ROLLBACK');
      } catch {
        // The engine has ended the transaction itself; the first error is the one to report.
      }
      throw error;
    }
  }

  /** Adds temporary triggers, which can call `note_change` with the kind and the id of a record. */
  watch(triggers: string, onChange: (kind: string, id: string) => void): void {
    this.#installWatch = () => {
      this.#database.create_function('note_change', (kind: string, id: string) => onChange(kind, id));
      this.#database.exec(triggers);
    };
    this.#installWatch();
  }

  /** The whole database as an ordinary SQLite file. Never inside a transaction: the engine would undo it. */
  export(): Uint8Array {
    const [pages, freePages] = ['page_count', 'freelist_count'].map((name) => this.rows(`PRAGMA ${name}`)[0]![name]);
    // What is deleted leaves room for what comes. Most of a file is more than that will need.
    if (Number(freePages) > 0.75 * Number(pages)) this.#database.exec('VACUUM');
    const image = this.#database.export();
    this.#changes = [];
    this.#installWatch(); // The engine has opened the database anew, without anything temporary.
    return image;
  }
}

/** Answers a function that opens the image of a database file, or an empty database. */
export async function loadSqlite(): Promise<(image?: Uint8Array) => MemoryDatabase> {
  const engine = await initSqlJs({ locateFile: findEngineFile });
  return (image) => new MemoryDatabase(new engine.Database(image));
}

const toBindable = (value: SqlValue | undefined): SqlValue => value ?? null;

/** In the resources folder beside the built program; for a program run from its sources among the packages. */
function findEngineFile(): string {
  const resource = fileURLToPath(new URL('../resources/sql-wasm.wasm', import.meta.url));
  return existsSync(resource) ? resource : resolve('node_modules/sql.js/dist/sql-wasm.wasm');
}
