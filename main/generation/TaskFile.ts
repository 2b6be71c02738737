import { readFile } from 'node:fs/promises';
import { createSerialQueue } from '../../shared/node/createSerialQueue.ts';
import { hasErrorCode } from '../../shared/node/hasErrorCode.ts';
import { renameWhenFree } from '../../shared/node/renameWhenFree.ts';
import { writeFileAtomically } from '../../shared/node/writeFileAtomically.ts';

const version = 1;
export const MAX_STORED_TASKS = 100;

/** Paid tasks of all users on disk, the newest hundred. */
export class TaskFile<Task extends { createdAt: string }> {
  readonly #path: string;
  readonly #isTask: (entry: unknown) => entry is Task;
  readonly #writeInTurn = createSerialQueue();
  /** The file holds something that this version cannot read: keys of paid work, perhaps. */
  #isForeign = false;
  /** The disk has refused the newest tasks. */
  #isBehind = false;

  constructor(path: string, isTask: (entry: unknown) => entry is Task) {
    this.#path = path;
    this.#isTask = isTask;
  }

  async read(): Promise<Task[]> {
    const text = await readFile(this.#path, 'utf8').catch((error: unknown) => {
      if (!hasErrorCode(error, 'ENOENT')) this.#isForeign = true;
      return '';
    });
    const entries = text.trim() ? parseTasks(text) : [];
    if (!entries) this.#isForeign = true;
    return (entries ?? []).slice(-MAX_STORED_TASKS).filter((entry) => this.#isTask(entry));
  }

  /** Ends once the tasks are on the disk; fails as long as it refuses them. */
  async whenWritten(tasks: Iterable<Task>): Promise<void> {
    await this.#writeInTurn(() => undefined);
    if (this.#isBehind) await this.write(tasks);
  }

  /** Writes the tasks as they are at the moment of the call. */
  async write(tasks: Iterable<Task>): Promise<void> {
    const newest = [...tasks].toSorted((a, b) => a.createdAt.localeCompare(b.createdAt)).slice(-MAX_STORED_TASKS);
    const text = JSON.stringify({ version, tasks: newest });
    await this.#writeInTurn(async () => {
      this.#isBehind = true;
      if (this.#isForeign) await this.#putAside();
      await writeFileAtomically(this.#path, text);
      this.#isBehind = false;
    });
  }

  async #putAside(): Promise<void> {
    await renameWhenFree(this.#path, `${this.#path}.${Date.now()}.unread`).catch((error: unknown) => {
      if (!hasErrorCode(error, 'ENOENT')) throw error;
    });
    this.#isForeign = false;
  }
}

function parseTasks(text: string): unknown[] | undefined {
  try {
    const file = JSON.parse(text) as { version?: unknown; tasks?: unknown } | null;
    return file?.version === version && Array.isArray(file.tasks) ? file.tasks : undefined;
  } catch {
    return undefined;
  }
}
