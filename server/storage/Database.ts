import { readFile } from 'node:fs/promises';
import { ChangeLog } from '../../shared/node/ChangeLog.ts';
import { loadSqlite, type MemoryDatabase, type SqlParameters, type SqlValue } from '../../shared/node/sqliteEngine.ts';
import { createSerialQueue } from '../../shared/node/createSerialQueue.ts';
import { hasErrorCode } from '../../shared/node/hasErrorCode.ts';
import { writeFileAtomically } from '../../shared/node/writeFileAtomically.ts';
import { schema } from './schema.ts';

/** Everything that the server decides on. Held in memory; `saved` tells when the file has caught up. */
export class Database {
  readonly #path: string;
  readonly #memory: MemoryDatabase;
  /** Every request that changes something waits for its write. */
  readonly #changeLog: ChangeLog;
  readonly #queueWrite = createSerialQueue();
  #isInTransaction = false;
  #writtenChanges = -1;
  #lastWrite: Promise<void> = Promise.resolve();
  #waitingWrite: Promise<void> | null = null;

  private constructor(path: string, memory: MemoryDatabase, changeLog: ChangeLog) {
    this.#path = path;
    this.#memory = memory;
    this.#changeLog = changeLog;
  }

  static async open(path: string): Promise<Database> {
    const openImage = await loadSqlite();
    const image = await readFile(path).catch((error: unknown) => {
      if (hasErrorCode(error, 'ENOENT')) return undefined;
      throw error;
    });
    const memory = openImage(image);
    const changeLog = new ChangeLog(`${path}-changes`);
    if (image) memory.repeat(await changeLog.read(image));
    memory.exec(schema);
    const database = new Database(path, memory, changeLog);
    await database.saved();
    return database;
  }

  rows<Row>(sql: string, parameters?: SqlParameters): Row[] {
    return this.#memory.rows(sql, parameters) as Row[];
  }

  // oxlint-disable-next-line typescript/no-unnecessary-type-parameters -- only the caller knows the columns
  row<Row>(sql: string, parameters?: SqlParameters): Row | undefined {
    return this.#memory.rows(sql, parameters)[0] as Row | undefined;
  }

  run(sql: string, parameters?: SqlParameters): number {
    return this.#memory.run(sql, parameters);
  }

  /** The members of `row` are columns of the table. Their names come from the program, never from a request. */
  insert(
    table: string,
    row: Record<string, SqlValue | undefined>,
    ifThere: 'fail' | 'ignore' | 'replace' = 'fail',
  ): void {
    const columns = Object.keys(row);
    const marks = columns.map(() => '?');
    this.run(
      `insert or ${ifThere} into ${table} (${columns.join(', ')}) values (${marks.join(', ')})`,
      Object.values(row),
    );
  }

  /** All or nothing. A transaction inside another one is part of it. */
  transaction<T>(change: () => T): T {
    if (this.#isInTransaction) return change();
    this.#isInTransaction = true;
    try {
      return this.#memory.transaction(change);
    } finally {
      this.#isInTransaction = false;
    }
  }

  /** Completes when the file holds every change made so far. Callers that wait at the same time share one write. */
  saved(): Promise<void> {
    if (this.#memory.changeCount === this.#writtenChanges) return this.#lastWrite;
    this.#waitingWrite ??= this.#queueWrite(() => {
      this.#waitingWrite = null;
      this.#lastWrite = this.#write();
      return this.#lastWrite;
    });
    return this.#waitingWrite;
  }

  async #write(): Promise<void> {
    this.#writtenChanges = this.#memory.changeCount;
    try {
      if (await this.#changeLog.append(this.#memory.takeChanges()).catch(() => false)) return;
      const image = this.#memory.export();
      await writeFileAtomically(this.#path, image, { mode: 0o600 });
      await this.#changeLog.restart(image);
    } catch (error) {
      this.#writtenChanges = -1;
      throw error;
    }
  }
}
