import type { VideoProgress } from '../../shared/records/generation.ts';
import type { AiRatioAdaptationTask } from '../../shared/records/images.ts';
import type { SettingsPreferences } from './SettingsPreferences.ts';

// What the page says of tasks that end, and which report of a task is the newer one.

export type NotificationCategory = Exclude<
  keyof SettingsPreferences['notifications'],
  'foregroundBehavior' | 'backgroundBehavior' | 'showFileLocation'
>;

const hiddenLocation = '[文件位置已隐藏]';

/** Hides Windows paths up to the end of their line, and slash paths of two or more parts. */
export function maskFileLocations(text: string): string {
  return text
    .replace(/[a-z]:\\[^\r\n]*/gi, hiddenLocation)
    .replace(/(^|\s)\/(?:[^\s/]+\/)+\S+/g, ` ${hiddenLocation}`)
    .trim();
}

export function notificationBody(text: string, showFileLocation: boolean, path?: string): string {
  if (!showFileLocation) return maskFileLocations(text);
  return path ? `${text}\n${path}` : text;
}

/** A job that nobody on this page may be waiting for has ended. */
export function isUntrackedTerminalProgress({ requestId, status }: VideoProgress): boolean {
  return !requestId && (status === 'completed' || status === 'failed');
}

export function videoOutcomeNotice(
  status: string,
): { tone: 'success' | 'warn'; category: NotificationCategory } | undefined {
  if (status === 'completed') return { tone: 'success', category: 'videoCompleted' };
  if (status === 'partial' || status === 'failed') return { tone: 'warn', category: 'failureOrPartial' };
  return undefined;
}

type TaskMark = Pick<AiRatioAdaptationTask, 'id' | 'status' | 'createdAt' | 'updatedAt'>;

export const taskStatusRank: Record<AiRatioAdaptationTask['status'], number> = {
  creating: 0,
  queued: 1,
  running: 2,
  completed: 3,
  failed: 3,
  canceled: 3,
};

export function compareTaskTimestamps(a: string, b: string): number {
  const difference = Date.parse(a) - Date.parse(b);
  if (!Number.isNaN(difference)) return difference;
  return a < b ? -1 : Number(a > b);
}

/** Names one end of one task, so that it is announced once. */
export function terminalTaskFingerprint(task: TaskMark): string | undefined {
  return taskStatusRank[task.status] === 3 ? `${task.id}:${task.status}:${task.updatedAt}` : undefined;
}

export function collectTerminalFingerprints(tasks: readonly TaskMark[]): Set<string> {
  return new Set(tasks.flatMap((task) => terminalTaskFingerprint(task) ?? []));
}

/** Reports may overtake each other: whether the incoming one takes the place of the known one. */
export function isNewerTaskRecord(known: TaskMark | undefined, incoming: TaskMark): boolean {
  if (!known) return true;
  const isSameTask = known.id === incoming.id;
  const byCreation = isSameTask ? 0 : compareTaskTimestamps(incoming.createdAt, known.createdAt);
  if (byCreation !== 0) return byCreation > 0;
  const byUpdate = compareTaskTimestamps(incoming.updatedAt, known.updatedAt);
  if (byUpdate !== 0) return byUpdate > 0;
  return isSameTask && taskStatusRank[incoming.status] > taskStatusRank[known.status];
}

/** Answers true once. */
export function createOnceFlag(): () => boolean {
  let hasFired = false;
  return () => {
    if (hasFired) return false;
    hasFired = true;
    return true;
  };
}

export const startupUpdateCheckOnce = createOnceFlag();
