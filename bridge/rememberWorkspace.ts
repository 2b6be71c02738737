import { ipcChannels } from '../shared/ipcChannels.ts';
import type { WorkspaceChange } from '../shared/records/workspaceChange.ts';
import type { PageMessaging } from './createLensmoraApi.ts';

/** Shorter texts travel as quickly whole. */
const shortText = 50_000;

/** The page saves its workspace at each pause in typing: of a large one only what has changed travels again. */
export function rememberWorkspace(messaging: PageMessaging): PageMessaging {
  let last: { userId: unknown; text: string } | undefined;

  async function save(userId: unknown, text: string): Promise<unknown> {
    const send = (content: unknown) => messaging.invoke(ipcChannels.workspaceSaveGeneration, userId, content);
    const change = last && last.userId === userId ? describeChange(last.text, text) : undefined;
    const saving = { userId, text };
    last = saving;
    try {
      // Refused when the library holds another text than the last one, as after a failed save.
      return await (change ? send(change).catch(() => send(text)) : send(text));
    } catch (error) {
      if (last === saving) last = undefined;
      throw error;
    }
  }

  return {
    ...messaging,
    invoke(channel, ...args) {
      const [userId, text] = args;
      const isLarge = channel === ipcChannels.workspaceSaveGeneration && typeof text === 'string';
      return isLarge && text.length > shortText ? save(userId, text) : messaging.invoke(channel, ...args);
    },
  };
}

const readStart = (text: string): string | undefined => /^\{"version":1,"savedAt":"[\w:.-]+"/.exec(text)?.[0];

function describeChange(oldText: string, newText: string): WorkspaceChange | undefined {
  const oldStart = readStart(oldText);
  const newStart = readStart(newText);
  if (!oldStart || !newStart) return undefined;
  const old = oldText.slice(oldStart.length);
  const next = newText.slice(newStart.length);
  const shorter = Math.min(old.length, next.length);
  let before = findLargest(shorter, (count) => old.slice(0, count) === next.slice(0, count));
  if (isHighSurrogate(old, before - 1)) before -= 1;
  let after = findLargest(
    shorter - before,
    (count) => old.slice(old.length - count) === next.slice(next.length - count),
  );
  if (isHighSurrogate(old, old.length - after - 1) || isHighSurrogate(next, next.length - after - 1)) after -= 1;
  const from = countBytes(old.slice(0, before));
  return {
    oldStart,
    newStart,
    from,
    to: from + countBytes(old.slice(before, old.length - after)),
    text: next.slice(before, next.length - after),
  };
}

/** The largest count that holds, where every smaller one holds too. */
function findLargest(limit: number, holds: (count: number) => boolean): number {
  let low = 0;
  let high = limit;
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (holds(middle)) low = middle;
    else high = middle - 1;
  }
  return low;
}

/** The first half of a character that must not be cut. */
const isHighSurrogate = (text: string, index: number): boolean => /[\uD800-\uDBFF]/.test(text.charAt(index));

const countBytes = (text: string): number => new TextEncoder().encode(text).length;
