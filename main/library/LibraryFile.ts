import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { createSerialQueue } from '../../shared/node/createSerialQueue.ts';
import { hasErrorCode } from '../../shared/node/hasErrorCode.ts';
import { readLargeFile } from '../../shared/node/readLargeFile.ts';
import { removeUnfinishedWrites, writeFileAtomically } from '../../shared/node/writeFileAtomically.ts';
import { ChangeLog } from '../../shared/node/ChangeLog.ts';
import { noteEarlierDeletions } from './createDeletions.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { changeTriggers, RecordChanges } from './RecordChanges.ts';
import { creationScript, jobIndexes, laterColumns } from './schema.ts';
import { loadSqlite, type MemoryDatabase, type Row, type SqlParameters } from '../../shared/node/sqliteEngine.ts';

/** A smaller library is written whole, so that its file stands alone. */
const smallestLoggedImage = 1024 ** 2;

/** The library's database: held in memory, and written back after every change; a large one only now and then whole. */
export class LibraryFile implements LibraryStore {
  readonly dbPath: string;
  readonly recordChanges = new RecordChanges();
  readonly #changeLog: ChangeLog;
  #database: MemoryDatabase | undefined;
  readonly #queueWrite = createSerialQueue();
  /** The newest write that was asked for; it may have settled long ago. */
  #lastWrite: Promise<void> = Promise.resolve();
  #isWriteWaiting = false;
  /** The database's change count as the file holds it, or as the write under way does. */
  #savedChangeCount = -1;

  constructor(userDataPath: string) {
    this.dbPath = join(userDataPath, 'lensmora.sqlite');
    this.#changeLog = new ChangeLog(`${this.dbPath}-changes`, smallestLoggedImage);
  }

  /** Must complete before anything else is used. A file that it cannot take over stays as it is. */
  async init(): Promise<void> {
    this.#database = await this.#open();
    await removeUnfinishedWrites(this.dbPath); // each as large as the library
    try {
      this.transaction(() => this.exec(creationScript));
      for (const column of laterColumns) await this.ensureColumn(...column);
      this.exec(jobIndexes);
      noteEarlierDeletions(this);
      this.#database.watch(changeTriggers, (kind, id) => this.recordChanges.note(kind, id));
    } catch (error) {
      this.#database = undefined;
      throw error;
    }
    await this.persist().catch((error: unknown) => {
      if (!existsSync(this.dbPath)) throw error;
      console.warn('[library] The start could not write.', error); // what is there can be looked at all the same
    });
  }

  async #open(): Promise<MemoryDatabase> {
    const openDatabase = await loadSqlite();
    try {
      const image = await readLargeFile(this.dbPath).catch((error: unknown) => {
        if (hasErrorCode(error, 'ENOENT')) return undefined;
        throw error;
      });
      const database = openDatabase(image);
      assertUsable(database);
      if (image?.length) database.repeat(await this.#changeLog.read(image));
      return database;
    } catch (cause) {
      throw new Error(
        '本地数据库文件无法读取或已损坏；为避免覆盖原数据，软件已停止初始化。请先备份数据目录再进行恢复。',
        { cause },
      );
    }
  }

  exec(sql: string): void {
    this.requireDb().exec(sql);
  }

  async ensureColumn(tableName: string, columnName: string, declaration: string): Promise<void> {
    const columns = this.rows(`PRAGMA table_info(${tableName})`);
    if (columns.some(({ name }) => name === columnName)) return;
    this.exec(`ALTER TABLE ${tableName} ADD COLUMN ${columnName} ${declaration}`);
  }

  rows(sql: string, parameters?: SqlParameters): Row[] {
    return this.requireDb().rows(sql, parameters);
  }

  run(sql: string, parameters?: SqlParameters): number {
    return this.requireDb().run(sql, parameters);
  }

  countChanges(tables: string[]): number {
    return this.requireDb().countChanges(tables);
  }

  transaction<T>(change: () => T): T {
    return this.requireDb().transaction(change);
  }

  get isOpen(): boolean {
    return this.#database !== undefined;
  }

  requireDb(): MemoryDatabase {
    if (!this.#database) throw new Error('Database has not been initialized.');
    return this.#database;
  }

  /** Callers that wait share the next write that has not begun: it holds the changes of all of them. */
  persist(): Promise<void> {
    const isSaved = this.#database?.changeCount === this.#savedChangeCount;
    if (!isSaved && !this.#isWriteWaiting) {
      this.#isWriteWaiting = true;
      this.#lastWrite = this.#queueWrite(() => this.#save());
    }
    return this.#lastWrite;
  }

  async #save(): Promise<void> {
    this.#isWriteWaiting = false;
    const database = this.requireDb();
    this.#savedChangeCount = database.changeCount;
    try {
      const isLogged = await this.#changeLog.append(database.takeChanges()).catch(() => false);
      if (!isLogged) await this.persistSnapshot();
    } catch (error) {
      this.#savedChangeCount = -1;
      throw error;
    }
  }

  /** One write of everything as it is now. */
  async persistSnapshot(): Promise<void> {
    const image = this.requireDb().export();
    await writeFileAtomically(this.dbPath, image, { mode: 0o600 });
    await this.#changeLog.restart(image);
  }

  /**
   * Completes when no write is queued or under way, and the file stands alone. Changes whose write failed get one more
   * try.
   */
  async whenIdle(): Promise<void> {
    let write: Promise<void>;
    do {
      write = this.persist();
      await write.catch(() => undefined);
    } while (write !== this.#lastWrite);
    if (!this.#changeLog.end()) return;
    this.#savedChangeCount = -1;
    await this.persist().catch(() => undefined);
  }
}

/** Looks through the whole file, which takes 50 ms for 100 MB. */
function assertUsable(database: MemoryDatabase): void {
  const [check] = database.rows('PRAGMA quick_check(1)');
  if (check?.quick_check !== 'ok') throw new Error(`The database is damaged: ${check?.quick_check}`);
  // Later versions of the library that this one could harm raise the number.
  const [version] = database.rows('PRAGMA user_version');
  if (version?.user_version !== 0) throw new Error('The library is of a later version.');
  const tables = database.rows("SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite%'");
  if (tables.length > 0 && !tables.some(({ name }) => creationScript.includes(` ${name} (`))) {
    throw new Error('The database belongs to another program.');
  }
}
