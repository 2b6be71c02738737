/*
 * Decides whether a workflow may start and whether an item under way may go on. Marks set on
 * users, projects and items are checked first, then the records say what is still wanted.
 */
import type { CanvasQueueItem } from '../../shared/records/workflow.ts';
import type { RunnerRecords } from './RunnerRecords.ts';
import { CancelRequested, PauseRequested } from './workflowStops.ts';

/** What is at work in this process, and what of it must stop. */
export class RunnerStops {
  readonly executingItems = new Set<string>();
  /** Items under execution that are to end. */
  readonly canceledItems = new Set<string>();
  readonly suspendedUsers = new Set<string>();
  readonly removedProjects = new Set<string>();
  readonly #records: RunnerRecords;

  constructor(records: RunnerRecords) {
    this.#records = records;
  }

  mayRun(userId: string, projectId: string): boolean {
    if (this.suspendedUsers.has(userId) || this.removedProjects.has(projectId)) return false;
    // A workflow switched on may run even with an empty queue; otherwise one wanted pending item
    // is enough.
    return this.#records.isMeantToRun(userId, projectId) || this.#records.listWanted(userId, projectId).length > 0;
  }

  assertCanContinue(item: CanvasQueueItem): void {
    const { id, userId, projectId } = item;
    // Removal is tested before suspension, so an item with both marks ends as canceled, not
    // paused.
    if (this.removedProjects.has(projectId)) throw new CancelRequested();
    if (this.suspendedUsers.has(userId)) throw new PauseRequested();
    if (this.canceledItems.has(id)) throw new CancelRequested();
    this.#records.requireProject(userId, projectId);
    if (!this.#records.isWanted(item)) throw new PauseRequested();
  }
}
