import type { PassingObstacle } from '../../shared/obstacles.ts';
import type { CanvasQueueItem } from '../../shared/records/workflow.ts';
import type { Clock } from '../../shared/node/systemClock.ts';
import { findCloudObstacle } from './findCloudObstacle.ts';
import { ItemExecution, type ItemExecutionDependencies } from './ItemExecution.ts';

const itemsAtOnce = 4;
/** Between two looks whether an obstacle is gone, in milliseconds. */
const firstPause = 500;
const longestPause = 15_000;

/** Takes the waiting pictures of one project through its workflow, until none is left or the user has to do something. */
export class ProjectLoop {
  readonly #userId: string;
  readonly #projectId: string;
  readonly #dependencies: ItemExecutionDependencies;
  readonly #delay: Clock['delay'];
  #pause = firstPause;
  #isRecalled = false;
  readonly #cutOffs = new Map<string, number>();

  constructor(userId: string, projectId: string, dependencies: ItemExecutionDependencies, delay: Clock['delay']) {
    this.#userId = userId;
    this.#projectId = projectId;
    this.#dependencies = dependencies;
    this.#delay = delay;
  }

  /** The user wishes for more: what stops now stops only its own picture. */
  recall(): void {
    this.#isRecalled = true;
  }

  async run(): Promise<void> {
    const { records } = this.#dependencies;
    while (this.#mayRun()) {
      const batch = this.#listNext();
      if (batch.length === 0 && records.listWanted(this.#userId, this.#projectId).length > 0) {
        await this.#delay(firstPause); // until the text is typed
        continue;
      }
      if (batch.length === 0) {
        records.emitState(this.#userId, this.#projectId, {}, { status: 'waiting' });
        return;
      }
      this.#isRecalled = false;
      const executions = batch.map((item) => new ItemExecution(item, this.#dependencies).executeQueueItem());
      const outcomes = await Promise.all(executions);
      if (outcomes.includes('stop') && !this.#isRecalled) return;
      if (outcomes.includes('goOn')) this.#pause = firstPause;
      let obstacle: PassingObstacle | undefined;
      for (const [index, outcome] of outcomes.entries()) {
        if (outcome === 'goOn' || outcome === 'stop') continue;
        const { id } = batch[index]!;
        this.#cutOffs.set(id, (this.#cutOffs.get(id) ?? 0) + 1);
        obstacle ??= outcome;
      }
      if (obstacle) await this.#awaitEnd(obstacle);
    }
  }

  #mayRun(): boolean {
    return this.#dependencies.stops.mayRun(this.#userId, this.#projectId);
  }

  #listNext(): CanvasQueueItem[] {
    // What holds up all cuts each off once. One that is cut off again is held up by its own order: others go first.
    const findRank = ({ id }: CanvasQueueItem): number => Math.floor((this.#cutOffs.get(id) ?? 0) / 2);
    return this.#dependencies.records
      .listReady(this.#userId, this.#projectId)
      .toSorted((a, b) => findRank(a) - findRank(b))
      .slice(0, itemsAtOnce);
  }

  /** Waits at least once, as what seems over may come back; the next time longer. */
  async #awaitEnd(obstacle: PassingObstacle): Promise<void> {
    const { runner, records } = this.#dependencies;
    records.obstacles.set(this.#projectId, obstacle);
    if (this.#mayRun()) records.emitState(this.#userId, this.#projectId);
    const isWritable = async (): Promise<boolean> => {
      try {
        await runner.database.persist();
        return true;
      } catch {
        return false;
      }
    };
    do {
      await this.#delay(this.#pause);
      this.#pause = Math.min(2 * this.#pause, longestPause);
    } while (this.#mayRun() && ((await findCloudObstacle(runner)) || !(await isWritable())));
    records.obstacles.delete(this.#projectId);
  }
}
