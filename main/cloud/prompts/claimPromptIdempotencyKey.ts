import { createPromptIdempotencyKey } from '../../../shared/promptIdempotencyKey.ts';
import { maximumPromptEntries, type PromptIdempotencyRegistry, type PromptRegistryEntry } from './PromptRegistry.ts';

const day = 24 * 3_600_000;
const isOld = (time: number): boolean => Date.now() - time > day;

/** The entry under which a request is paid: the known one, or a new one under the proposed key. */
export function claimPromptIdempotencyKey(
  registry: PromptIdempotencyRegistry,
  registryId: string,
  proposedKey: string,
  isOnItsWay: (registryId: string) => boolean,
): { result: { entry: PromptRegistryEntry; isNew: boolean }; hasChanged: boolean } {
  const known = registry.get(registryId);
  if (known) return { result: { entry: known, isNew: false }, hasChanged: false };
  if (registry.size >= maximumPromptEntries) makeRoom(registry, isOnItsWay);
  const isTaken = [...registry.values()].some(({ key }) => key === proposedKey);
  const entry: PromptRegistryEntry = {
    key: isTaken ? createPromptIdempotencyKey('single') : proposedKey,
    createdAt: new Date().toISOString(),
    state: 'pending',
  };
  registry.set(registryId, entry);
  return { result: { entry, isNew: true }, hasChanged: true };
}

/** Drops what was cancelled or never answered a day ago: nobody asks for it again. Answers were paid for, and stay. */
function makeRoom(registry: PromptIdempotencyRegistry, isOnItsWay: (registryId: string) => boolean): void {
  const leaving = [...registry].filter(
    ([id, { state, createdAt }]) => state === 'pending' && isOld(Date.parse(createdAt)) && !isOnItsWay(id),
  );
  if (leaving.length === 0) {
    throw new Error(
      '本地已有 128 个结果未确认的提示词请求；为避免丢失去重标识或重复扣费，已停止创建新请求。请先恢复并确认旧请求。',
    );
  }
  for (const [id] of leaving) registry.delete(id);
}
