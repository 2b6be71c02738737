import { createPromptIdempotencyKey } from '../../../shared/promptIdempotencyKey.ts';
import { maximumPromptEntries, type PromptIdempotencyRegistry, type PromptRegistryEntry } from './PromptRegistry.ts';

/** Entries that nobody has settled for so long make room when the registry is full. */
const staleAge = 24 * 3_600_000;

/** The entry under which a request is paid: the known one, or a new one under the proposed key. */
export function claimPromptIdempotencyKey(
  registry: PromptIdempotencyRegistry,
  registryId: string,
  proposedKey: string,
  isOnItsWay: (registryId: string) => boolean,
): { result: { entry: PromptRegistryEntry; isNew: boolean }; hasChanged: boolean } {
  const known = registry.get(registryId);
  if (known) return { result: { entry: known, isNew: false }, hasChanged: false };
  makeRoom(registry, isOnItsWay);
  const isTaken = [...registry.values()].some(({ key }) => key === proposedKey);
  const entry: PromptRegistryEntry = {
    key: isTaken ? createPromptIdempotencyKey('single') : proposedKey,
    createdAt: new Date().toISOString(),
    state: 'pending',
  };
  registry.set(registryId, entry);
  return { result: { entry, isNew: true }, hasChanged: true };
}

/** Pending entries go first: a completed one holds an answer that was paid for. */
function makeRoom(registry: PromptIdempotencyRegistry, isOnItsWay: (registryId: string) => boolean): void {
  if (registry.size < maximumPromptEntries) return;
  const [oldest] = [...registry]
    .filter(([id, { createdAt }]) => Date.now() - Date.parse(createdAt) > staleAge && !isOnItsWay(id))
    .toSorted(
      ([, a], [, b]) =>
        Number(a.state === 'completed') - Number(b.state === 'completed') ||
        Date.parse(a.createdAt) - Date.parse(b.createdAt),
    );
  if (!oldest) {
    throw new Error(
      '本地已有 128 个结果未确认的提示词请求；为避免丢失去重标识或重复扣费，已停止创建新请求。请先恢复并确认旧请求。',
    );
  }
  registry.delete(oldest[0]);
}
