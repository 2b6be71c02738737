/*
 * Keeps, for each user and project, the workflow snapshots confirmed for queue items, stored
 * within the project's cloud extensions. A write unites the stored entries with the new ones,
 * drops items that no longer wait, and puts the rest back beside the other extension fields. Reads
 * filter by the queue as well, so an entry whose items have begun may still be stored but is not
 * returned.
 */
import type { CanvasQueueItem, ConfirmedWorkflow, WorkflowSnapshot } from '../../shared/records/workflow.ts';
import { createCanvasWorkflowRecords } from './createCanvasWorkflowRecords.ts';
import { createCloudCanvasExtensions } from './createCloudCanvasExtensions.ts';
import type { LibraryStore } from './LibraryStore.ts';

/** Of each picture, what was confirmed last counts; of the same moment, what the others say. */
export function uniteConfirmedWorkflows(known: ConfirmedWorkflow[], others: ConfirmedWorkflow[]): ConfirmedWorkflow[] {
  const taken = new Set<string>();
  const united = new Map<string, ConfirmedWorkflow>();
  // The sort is stable, so entries of the same moment stay as listed here, and the others win the
  // tie.
  const newestFirst = [...others, ...known].toSorted((a, b) => Date.parse(b.confirmedAt) - Date.parse(a.confirmedAt));
  for (const entry of newestFirst) {
    // A picture belongs to the first entry that names it. With A and B confirmed at 10:00 and B
    // again at 11:00, the later entry takes B and the earlier one keeps only A.
    const itemIds = entry.itemIds.filter((id) => !taken.has(id));
    if (itemIds.length === 0) continue;
    for (const id of itemIds) taken.add(id);
    const text = JSON.stringify(entry.workflow);
    const same = united.get(text);
    // Entries whose workflows give the same text become one, under the time of the newest, since
    // that came first.
    united.set(text, same ? { ...same, itemIds: [...same.itemIds, ...itemIds] } : { ...entry, itemIds });
  }
  return [...united.values()];
}

/** The workflows that waiting pictures are to go through. */
export function createConfirmedWorkflows(store: LibraryStore) {
  const workflows = createCanvasWorkflowRecords(store);
  const extensions = createCloudCanvasExtensions(store);

  /** Once its run has begun, a picture goes on with that. */
  const isWaiting = ({ status, activeRunId }: CanvasQueueItem): boolean => status === 'pending' && !activeRunId;

  function keepWaiting(userId: string, projectId: string, entries: ConfirmedWorkflow[]): ConfirmedWorkflow[] {
    if (entries.length === 0) return [];
    const waiting = new Set(
      workflows
        .listCanvasQueue(userId, projectId)
        .filter(isWaiting)
        .map(({ id }) => id),
    );
    return entries
      .map((entry) => ({ ...entry, itemIds: entry.itemIds.filter((id) => waiting.has(id)) }))
      .filter(({ itemIds }) => itemIds.length > 0);
  }

  const listConfirmedWorkflows = (userId: string, projectId: string): ConfirmedWorkflow[] =>
    keepWaiting(userId, projectId, extensions.getCloudCanvasExtensions(userId, projectId).confirmed ?? []);

  return {
    listConfirmedWorkflows,

    getConfirmedWorkflow: (userId: string, projectId: string, itemId: string): WorkflowSnapshot | undefined =>
      listConfirmedWorkflows(userId, projectId).find(({ itemIds }) => itemIds.includes(itemId))?.workflow,

    /** For those that wait. The caller writes the file. */
    writeConfirmedWorkflows: (userId: string, projectId: string, confirmed: ConfirmedWorkflow[]): void => {
      const all = uniteConfirmedWorkflows(listConfirmedWorkflows(userId, projectId), confirmed);
      // The new entries may name items that have begun or left the queue, so the union is filtered
      // again.
      const united = keepWaiting(userId, projectId, all);
      // The old list is taken out first; otherwise an empty union would leave it in place.
      const { confirmed: _, ...others } = extensions.getCloudCanvasExtensions(userId, projectId);
      extensions.saveCloudCanvasExtensions(userId, projectId, {
        ...others,
        ...(united.length > 0 && { confirmed: united }),
      });
    },
  };
}
