/*
 * Keeps a JSON file that ties each request id to its payment key and, once completed, to the
 * answer. An entry is either pending or completed. change runs reading, altering and storing as
 * one turn of a serial queue, so no two changes start from the same state. The read and write
 * methods do not take that lock themselves: whoever calls them directly has to hold it through
 * withPromptRegistryLock. Every read checks the whole file, and any doubt about it ends in an
 * error rather than an empty registry.
 */
import { readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isPlainObject } from '../../../shared/isPlainObject.ts';
import { isValidPromptIdempotencyKey } from '../../../shared/promptIdempotencyKey.ts';
import type { PromptBatchGenerationResult, PromptGenerationResult } from '../../../shared/records/prompt.ts';
import { createSerialQueue } from '../../../shared/node/createSerialQueue.ts';
import { hasErrorCode } from '../../../shared/node/hasErrorCode.ts';
import { syncDirectoryBestEffort } from '../../../shared/node/syncDirectoryBestEffort.ts';
import { removeWhenFree } from '../../../shared/node/whenFree.ts';
import { writeFileAtomically } from '../../../shared/node/writeFileAtomically.ts';
import { assertNoDuplicateJsonObjectKeys } from './assertNoDuplicateJsonObjectKeys.ts';
import {
  hasExactKeys,
  isValidIsoTimestamp,
  validatePromptBatchGenerateResponse,
  validatePromptGenerateResponse,
} from './promptAnswers.ts';

interface PendingPrompt {
  key: string;
  createdAt: string;
  state: 'pending';
}

/**
 * The kind decides the type of the response, so checking it is enough to tell a single answer from
 * a batch.
 */
export type CompletedPrompt = { key: string; createdAt: string; state: 'completed'; deliveryId: string } & (
  | { kind: 'single'; response: PromptGenerationResult }
  | { kind: 'batch'; response: PromptBatchGenerationResult }
);

export type PromptRegistryEntry = PendingPrompt | CompletedPrompt;
export type PromptIdempotencyRegistry = Map<string, PromptRegistryEntry>;

export const maximumPromptEntries = 128;

export function isUuid(value: unknown): value is string {
  return (
    typeof value === 'string' && /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i.test(value)
  );
}

/**
 * Capital letters are refused, so one id cannot appear in two spellings.
 */
export const isRegistryId = (value: unknown): value is string =>
  typeof value === 'string' && /^[\da-f]{64}$/.test(value);

/**
 * Remembers for each request under which key it is paid, and the answer until it has arrived on screen. A file that
 * cannot be trusted stops every prompt: guessing could charge the user twice.
 */
export class PromptRegistry {
  readonly #path: string;
  /** One operation at a time, in the order in which they came. */
  readonly withPromptRegistryLock = createSerialQueue();

  constructor(path: string) {
    this.#path = path;
  }

  /** Changes the entries and stores them; nothing is written when the operation answers that nothing changed. */
  change<Result>(
    operation: (entries: PromptIdempotencyRegistry) => { result: Result; hasChanged: boolean },
  ): Promise<Result> {
    return this.withPromptRegistryLock(async () => {
      const entries = await this.readPromptIdempotencyRegistry();
      // The operation alters the map in place and must be synchronous. If it throws, nothing is
      // written.
      const { result, hasChanged } = operation(entries);
      // The result is handed out only after the write has succeeded, so a caller never goes on
      // with a key that was not stored.
      if (hasChanged) await this.writePromptIdempotencyRegistry(entries);
      return result;
    });
  }

  async readPromptIdempotencyRegistry(): Promise<PromptIdempotencyRegistry> {
    try {
      const text = await readFile(this.#path, 'utf8');
      // Must come before JSON.parse, which silently keeps only the last of two equal names and
      // would hide a lost entry.
      assertNoDuplicateJsonObjectKeys(text);
      return parseEntries(JSON.parse(text));
    } catch (cause) {
      // Only a missing file means that nothing is remembered. Bad JSON, a failed check or a denied
      // read all stop the request.
      if (hasErrorCode(cause, 'ENOENT')) return new Map();
      throw new Error(
        '本地提示词请求去重状态无法读取；为避免重复扣费，已停止本次请求。请保留数据目录并检查文件完整性。',
        { cause },
      );
    }
  }

  async writePromptIdempotencyRegistry(entries: PromptIdempotencyRegistry): Promise<void> {
    // An empty registry is stored as no file at all, which the next read turns back into an empty
    // map.
    if (entries.size === 0) {
      await removeWhenFree(this.#path);
      await syncDirectoryBestEffort(dirname(this.#path));
      return;
    }
    const text = `${JSON.stringify(Object.fromEntries(entries), null, 2)}\n`;
    // The mode lets only the file's owner read and write it, where the platform knows such modes.
    await writeFileAtomically(this.#path, text, { mode: 0o600 }).catch((cause: unknown) => {
      throw new Error('本地提示词请求去重状态无法安全落盘；为避免重复扣费，已停止本次请求。', { cause });
    });
  }
}

function check(isValid: boolean): asserts isValid {
  if (!isValid) throw new Error('The prompt registry is damaged.');
}

function parseEntries(value: unknown): PromptIdempotencyRegistry {
  check(isPlainObject(value));
  const members = Object.entries(value);
  // Writing does not test this limit, so code that adds entries has to stay within it, or the next
  // read fails.
  check(members.length <= maximumPromptEntries);
  const entries = new Map(
    members.map(([id, member]) => {
      check(isRegistryId(id));
      return [id, validatePromptRegistryEntry(member)];
    }),
  );
  const all = [...entries.values()];
  const deliveryIds = all.flatMap((entry) => (entry.state === 'completed' ? [entry.deliveryId] : []));
  // A Set drops repeats, so a smaller size reveals them. Two requests sharing a payment key could
  // not be told apart, and neither could two deliveries with the same id.
  check(new Set(all.map(({ key }) => key)).size === all.length);
  check(new Set(deliveryIds).size === deliveryIds.length);
  return entries;
}

export function validatePromptRegistryEntry(value: unknown): PromptRegistryEntry {
  const isCompleted = hasExactKeys(value, ['key', 'createdAt', 'state', 'kind', 'deliveryId', 'response']);
  // An entry without a state counts as pending; the return below fills the state in, so callers
  // always find one.
  const isPending =
    hasExactKeys(value, ['key', 'createdAt']) ||
    (hasExactKeys(value, ['key', 'createdAt', 'state']) && value.state === 'pending');
  // A surplus or missing field makes the entry damaged, and with it the whole file when it is read
  // from disk.
  check(isPending || (isCompleted && value.state === 'completed'));
  const { key, createdAt, kind, deliveryId, response } = value as Record<string, unknown>;
  check(typeof key === 'string' && isValidPromptIdempotencyKey(key) && isValidIsoTimestamp(createdAt));
  if (isPending) return { key, createdAt, state: 'pending' };
  check(isUuid(deliveryId) && (kind === 'single' || kind === 'batch'));
  const common = { key, createdAt, state: 'completed' } as const;
  // The response passes the validator of its own kind, so a batch answer stored as single is not
  // simply taken over by its label.
  return kind === 'single'
    ? { ...common, kind, deliveryId, response: validatePromptGenerateResponse(response) }
    : { ...common, kind, deliveryId, response: validatePromptBatchGenerateResponse(response) };
}
