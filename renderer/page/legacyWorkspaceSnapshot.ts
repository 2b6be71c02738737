/*
 * Keeps one generation workspace per user in `localStorage`, in the same text form that
 * `generationWorkspaceText.ts` writes and parses. Reading, writing and removing catch their
 * errors, so callers get an answer even when the storage cannot be used.
 */
import type { GenerationWorkspaceSnapshot } from './generationWorkspaceSnapshot.ts';
import { parseGenerationWorkspace, serializeGenerationWorkspace, type ToFileUrl } from './generationWorkspaceText.ts';

export function legacyWorkspaceSnapshotKey(userId: string): string {
  // Encoding keeps separators inside an id apart from the key's own: `a:b` ends as `a%3Ab`.
  return `lensmora.generationWorkspace.v1:${encodeURIComponent(userId)}`;
}

/** The emergency copy in the page's own storage. */
export function readLegacyWorkspaceSnapshot(
  userId: string,
  toFileUrl: ToFileUrl,
): GenerationWorkspaceSnapshot | undefined {
  try {
    return parseGenerationWorkspace(localStorage.getItem(legacyWorkspaceSnapshotKey(userId)), toFileUrl);
  } catch {
    return undefined;
  }
}

export function writeLegacyWorkspaceSnapshot(userId: string, snapshot: GenerationWorkspaceSnapshot): boolean {
  try {
    localStorage.setItem(legacyWorkspaceSnapshotKey(userId), serializeGenerationWorkspace(snapshot));
    return true;
  } catch {
    // A full storage throws; false tells the caller that no new copy was written.
    return false;
  }
}

export function removeLegacyWorkspaceSnapshot(userId: string): void {
  try {
    localStorage.removeItem(legacyWorkspaceSnapshotKey(userId));
  } catch {
    // What cannot be reached cannot mislead either.
  }
}
