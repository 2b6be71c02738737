import { readFile, rename } from 'node:fs/promises';
import { join } from 'node:path';
import type { AiRatioAdaptationTask } from '../../../shared/records/images.ts';
import { createSerialQueue } from '../../utils/createSerialQueue.ts';
import { hasErrorCode } from '../../utils/hasErrorCode.ts';
import { writeFileAtomically } from '../../utils/writeFileAtomically.ts';

export interface OutpaintTask extends AiRatioAdaptationTask {
  /**
   * Its order was sent, and nobody knows yet whether the cloud works on it. A canceled task with an open order still
   * has to find the cloud's job and stop it.
   */
  isOrderOpen?: boolean;
}

const version = 1;
const maximumCount = 100;
const statuses = new Set(['creating', 'queued', 'running', 'completed', 'failed', 'canceled']);

/** All users' outpaint tasks on disk, the newest hundred. */
export class OutpaintTaskFile {
  readonly #path: string;
  readonly #writeInTurn = createSerialQueue();
  /** The file holds something that this version cannot read: keys of paid work, perhaps. */
  #isForeign = false;

  constructor(userDataPath: string) {
    this.#path = join(userDataPath, 'ai-ratio-adaptation', 'tasks.json');
  }

  async read(): Promise<Map<string, OutpaintTask>> {
    const text = await readFile(this.#path, 'utf8').catch((error: unknown) => {
      if (!hasErrorCode(error, 'ENOENT')) this.#isForeign = true;
      return '';
    });
    const entries = text.trim() ? parseTasks(text) : [];
    if (!entries) this.#isForeign = true;
    const tasks = (entries ?? []).slice(-maximumCount).filter((entry) => isPersistedTask(entry));
    return new Map(tasks.map((task) => [task.id, task]));
  }

  /** Ends with the writes under way, however they turn out. */
  async whenWritten(): Promise<void> {
    await this.#writeInTurn(() => undefined);
  }

  /** Writes the tasks as they are at the moment of the call. */
  async write(tasks: Iterable<OutpaintTask>): Promise<void> {
    const newest = [...tasks].toSorted((a, b) => a.createdAt.localeCompare(b.createdAt)).slice(-maximumCount);
    const text = JSON.stringify({ version, tasks: newest });
    await this.#writeInTurn(async () => {
      if (this.#isForeign) await rename(this.#path, `${this.#path}.${Date.now()}.unread`);
      this.#isForeign = false;
      await writeFileAtomically(this.#path, text);
    });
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

export function isPersistedTask(value: unknown): value is OutpaintTask {
  const task = (value ?? {}) as Record<string, unknown>;
  const texts = ['id', 'userId', 'sourceImagePath', 'targetAspectRatio', 'idempotencyKey', 'createdAt', 'updatedAt'];
  const model = task.model as { modelId?: unknown } | null | undefined;
  return (
    texts.every((name) => typeof task[name] === 'string') &&
    typeof model?.modelId === 'string' &&
    statuses.has(task.status as string)
  );
}
