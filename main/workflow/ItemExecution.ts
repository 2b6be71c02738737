import { findObstacle } from '../../shared/node/findObstacle.ts';
import { getErrorMessage } from '../../shared/node/getErrorMessage.ts';
import { isLasting, isPassing, type PassingObstacle } from '../../shared/obstacles.ts';
import type { AgreedPoints, CanvasQueueItem, CanvasWorkflowRun } from '../../shared/records/workflow.ts';
import type { CanvasRunnerDependencies } from './CanvasWorkflowRunner.ts';
import { createRun, freezeWorkflow, updateRun } from './createRun.ts';
import { describeFailure } from './describeFailure.ts';
import { GraphExecution, type GraphOutcome } from './GraphExecution.ts';
import type { OpenOrders } from './OpenOrders.ts';
import type { ReportDetails, RunnerRecords } from './RunnerRecords.ts';
import type { RunnerStops } from './RunnerStops.ts';
import { ObstacleMet, PauseRequested } from './workflowStops.ts';

export interface ItemExecutionDependencies {
  runner: CanvasRunnerDependencies;
  records: RunnerRecords;
  stops: RunnerStops;
  openOrders: OpenOrders;
}

/** Whether the project takes up further pictures: now, once an obstacle is gone, or not by itself. */
export type ItemOutcome = 'goOn' | 'stop' | PassingObstacle;

/** Takes one queued picture through its project's workflow. */
export class ItemExecution {
  readonly #queued: CanvasQueueItem;
  readonly #dependencies: ItemExecutionDependencies;

  constructor(queued: CanvasQueueItem, dependencies: ItemExecutionDependencies) {
    this.#queued = queued;
    this.#dependencies = dependencies;
  }

  async executeQueueItem(): Promise<ItemOutcome> {
    const { id, userId, projectId } = this.#queued;
    const { records, stops } = this.#dependencies;
    stops.executingItems.add(id);
    try {
      await this.#run();
      return 'goOn';
    } catch (error) {
      if (error instanceof ObstacleMet) return error.obstacle;
      const obstacle = findObstacle(error);
      if (obstacle === 'disk') return this.#awaitDisk(); // Nothing may be ordered that cannot be stored.
      if (!isLasting(obstacle) || stops.removedProjects.has(projectId)) return 'stop';
      const item = records.findItem(userId, projectId, id);
      if (!item) return 'stop';
      const blockedReason = getErrorMessage(error);
      // One picture stands for all that lack credits: they wait, and go on with it. Those that the user has tried again say
      // so themselves.
      const isKnown = obstacle === 'credits' && item.attempt === 0 && records.isOutOfCredits(userId, projectId);
      const queueItem = await records.storeItem(
        isKnown ? { ...item, status: 'pending' } : { ...item, status: 'blocked', error: blockedReason },
      );
      records.emitState(userId, projectId, { queueItem }, { status: 'blocked', blockedReason });
      // A higher price is agreed to for all at once: each finds out whether it is concerned.
      return obstacle === 'price' ? 'goOn' : 'stop';
    } finally {
      stops.executingItems.delete(id);
      stops.canceledItems.delete(id);
    }
  }

  /** The item waits, although that can't be stored either. One that has ended only lacks its place on the disk. */
  async #awaitDisk(): Promise<ItemOutcome> {
    const { id, userId, projectId } = this.#queued;
    const { records } = this.#dependencies;
    const item = records.findItem(userId, projectId, id);
    if (item?.status === 'running') await records.storeItem({ ...item, status: 'pending' }).catch(() => undefined);
    else if (item) records.emitState(userId, projectId, { queueItem: item });
    return 'disk';
  }

  async #run(): Promise<void> {
    const { userId, projectId } = this.#queued;
    const { runner, records, stops, openOrders } = this.#dependencies;
    const agreedPoints = runner.database.listAgreedPoints(userId, projectId).get(this.#queued.id);
    const run = await this.#openRun(agreedPoints);
    const item = await records.storeItem({
      ...this.#queued,
      status: 'running',
      activeRunId: run.id,
      error: undefined,
    });
    records.emitState(userId, projectId, { queueItem: item, run });
    try {
      const { completed, failed, errors } = await this.#executeGraph(item, run, agreedPoints);
      // What is left was never ordered: only a retry gets to it.
      if (failed > 0) await runner.database.transitionCanvasRunSteps(run.id, 'blocked');
      const statusOfFailures = completed > 0 ? 'partial' : 'failed';
      const error = errors.join('；') || undefined;
      await this.#settle(item, { ...run, status: failed > 0 ? statusOfFailures : 'completed' }, error);
    } catch (error) {
      if (stops.removedProjects.has(projectId) || !records.hasProject(userId, projectId)) throw error;
      // What was ordered in the moment of the stop.
      if (this.#isUnwanted()) await openOrders.cancel(item);
      if (stops.canceledItems.has(item.id)) {
        await records.storeRun({ ...run, status: 'canceled', finishedAt: new Date().toISOString() });
        await records.storeItem({ ...item, status: 'canceled' });
        return runner.database.transitionCanvasRunSteps(run.id, 'canceled');
      }
      if (error instanceof PauseRequested) {
        await records.storeItem({ ...item, status: 'pending' });
        await runner.database.transitionCanvasRunSteps(run.id, 'pending');
        throw error;
      }
      const obstacle = findObstacle(error);
      if (obstacle === 'disk' || isLasting(obstacle)) throw error;
      const message = describeFailure(error);
      await this.#settle(item, { ...run, status: 'failed', error: message }, message);
    }
  }

  #executeGraph(item: CanvasQueueItem, run: CanvasWorkflowRun, agreedPoints?: AgreedPoints): Promise<GraphOutcome> {
    const { userId, projectId } = item;
    const { runner, records, stops, openOrders } = this.#dependencies;
    const report = (details: ReportDetails): void => void records.emitState(userId, projectId, details);
    return new GraphExecution({
      dependencies: runner,
      item,
      run,
      agreedPoints,
      steps: new Map(runner.database.listCanvasRunSteps(run.id).map((step) => [step.nodeId, step])),
      assertCanContinue: () => stops.assertCanContinue(item),
      requireProject: () => records.requireProject(userId, projectId),
      report: (step) => report({ queueItem: item, run, step }),
      noteObstacle: (obstacle) => {
        if (records.obstacles.get(projectId) === obstacle) return;
        if (isPassing(obstacle)) records.obstacles.set(projectId, obstacle);
        else records.obstacles.delete(projectId);
        report({});
      },
      stopUnwantedOrders: async () => (this.#isUnwanted() ? openOrders.cancel(item) : undefined),
    }).executeGraph();
  }

  async #settle(item: CanvasQueueItem, run: CanvasWorkflowRun, error: string | undefined): Promise<void> {
    const { records } = this.#dependencies;
    // Together: an item whose run alone has ended would go through a new one, and be paid again.
    const [settledRun, queueItem] = await Promise.all([
      records.storeRun({ ...run, finishedAt: new Date().toISOString() }),
      records.storeItem({ ...item, status: run.status, error }),
    ]);
    records.emitState(item.userId, item.projectId, { queueItem, run: settledRun });
  }

  /** The item's own unfinished run, or a new one. */
  async #openRun(agreedPoints?: AgreedPoints): Promise<CanvasWorkflowRun> {
    const { userId, projectId, activeRunId } = this.#queued;
    const { runner, records } = this.#dependencies;
    const open = activeRunId ? runner.database.getCanvasWorkflowRun(userId, activeRunId) : null;
    const isOpen = open?.status === 'running' || open?.status === 'partial';
    // Earlier versions froze the whole workflow.
    if (isOpen && !agreedPoints)
      return { ...open, workflowSnapshot: freezeWorkflow(open.workflowSnapshot, this.#queued) };
    const steps = isOpen ? runner.database.listCanvasRunSteps(open.id) : [];
    const run = createRun(this.#queued, records.requireProject(userId, projectId), agreedPoints, steps);
    if (isOpen) return records.storeRun(updateRun(open, steps, run));
    // Another computer may have begun it.
    return runner.database.getCanvasWorkflowRun(userId, run.id) ?? runner.database.upsertCanvasWorkflowRun(run);
  }

  #isUnwanted(): boolean {
    const { id, userId, projectId } = this.#queued;
    const { records, stops } = this.#dependencies;
    const isCanceled = stops.canceledItems.has(id) || records.findItem(userId, projectId, id)?.status === 'canceled';
    return isCanceled || !records.isWanted(this.#queued);
  }
}
