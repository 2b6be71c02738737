import { readFile } from 'node:fs/promises';
import { createSerialQueue } from '../../shared/node/createSerialQueue.ts';
import { hasErrorCode } from '../../shared/node/hasErrorCode.ts';
import { renameWhenFree } from '../../shared/node/whenFree.ts';
import { writeFileAtomically } from '../../shared/node/writeFileAtomically.ts';

const version = 1;
export const MAX_STORED_TASKS = 100;

/** Paid tasks of all users by their id, and the newest hundred of them on disk. */
export class TaskFile<Task extends { createdAt: string }> {
  readonly #path: string | undefined;
  readonly #isTask: (entry: unknown) => entry is Task;
  readonly #readId: (task: Task) => string;
  readonly #writeInTurn = createSerialQueue();
  #tasks: Promise<Map<string, Task>> | undefined;
  /** The file holds something that this version cannot read: keys of paid work, perhaps. */
  #isForeign = false;
  /** The disk has refused the newest tasks. */
  #isBehind = false;

  /** Without a path the tasks live in memory only. */
  constructor(path: string | undefined, isTask: (entry: unknown) => entry is Task, readId: (task: Task) => string) {
    this.#path = path;
    this.#isTask = isTask;
    this.#readId = readId;
  }

  /** Whoever changes them writes them. */
  read(): Promise<Map<string, Task>> {
    return (this.#tasks ??= this.#load());
  }

  async #load(): Promise<Map<string, Task>> {
    if (!this.#path) return new Map();
    const text = await readFile(this.#path, 'utf8').catch((error: unknown) => {
      if (!hasErrorCode(error, 'ENOENT')) this.#isForeign = true;
      return '';
    });
    const entries = text.trim() ? parseTasks(text) : [];
    if (!entries) this.#isForeign = true;
    const tasks = (entries ?? []).slice(-MAX_STORED_TASKS).filter((entry) => this.#isTask(entry));
    return new Map(tasks.map((task) => [this.#readId(task), task]));
  }

  /** Ends once the tasks are on the disk; fails as long as it refuses them. */
  async whenWritten(): Promise<void> {
    await this.#writeInTurn(() => undefined);
    if (this.#isBehind) await this.write();
  }

  /** Writes the tasks as they are now. */
  async write(): Promise<void> {
    const path = this.#path;
    const tasks = [...(await this.read()).values()].toSorted((a, b) => a.createdAt.localeCompare(b.createdAt));
    const text = JSON.stringify({ version, tasks: tasks.slice(-MAX_STORED_TASKS) });
    if (!path) return;
    await this.#writeInTurn(async () => {
      this.#isBehind = true;
      if (this.#isForeign) await putAside(path);
      this.#isForeign = false;
      await writeFileAtomically(path, text);
      this.#isBehind = false;
    });
  }
}

async function putAside(path: string): Promise<void> {
  await renameWhenFree(path, `${path}.${Date.now()}.unread`).catch((error: unknown) => {
    if (!hasErrorCode(error, 'ENOENT')) throw error;
  });
}

function parseTasks(text: string): unknown[] | undefined {
  try {
    const file = JSON.parse(text) as { version?: unknown; tasks?: unknown } | null;
    return file?.version === version && Array.isArray(file.tasks) ? file.tasks : undefined;
  } catch {
    return undefined;
  }
}
