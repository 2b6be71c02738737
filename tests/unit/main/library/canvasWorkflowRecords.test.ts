/*
 * Checks the records that a workflow leaves while it runs: queue items, runs and their steps. The
 * first half covers order, settling and the choice or removal of outputs; the second covers
 * `recoverInterruptedCanvasWork`, which brings these records and the generation jobs back into
 * agreement after an interruption. An item points to its run by `activeRunId`, steps name their
 * run, and a job finds its step by the idempotency key. Most tests start from `openWorkflow` and
 * store the run before its steps.
 */
import { expect, test } from 'vitest';
import type { GenerationJob } from '../../../../shared/records/generation.ts';
import type { CanvasQueueStatus, CanvasRunStep } from '../../../../shared/records/workflow.ts';
import { createNode, createQueueItem, createRun, createStep, createWorkflow } from './canvasRecords.ts';
import { createImageJob, createImageResults, openMemoryLibrary } from './testLibrary.ts';

/**
 * The edges make a chain from 'a' over 'b' to 'c', with 'd' as a second source of 'c'. 'd' thus
 * shares a successor with 'a' without coming after it.
 */
async function openWorkflow() {
  const database = await openMemoryLibrary();
  const nodes = ['a', 'b', 'c', 'd'].map((id) => createNode(id, { resultPaths: ['x'] }));
  const project = await database.saveCanvasProject('ann', createWorkflow(nodes, ['a>b', 'b>c', 'd>c']));
  return { database, project, projectId: project.id };
}

test('the queue keeps its order, and what belongs together', async () => {
  const { database, projectId } = await openWorkflow();
  const readQueue = () => database.listCanvasQueue('ann', projectId).map(({ id }) => id);
  for (const [sortOrder, id] of ['a', 'b', 'c'].entries()) {
    await database.upsertCanvasQueueItem(createQueueItem(projectId, id, { sortOrder }));
  }
  expect(database.getNextCanvasQueueSortOrder('ann', projectId)).toBe(3);
  // Unknown ids and repeats are skipped. 'b' isn't named and goes behind the named ones instead of
  // being lost.
  await database.reorderCanvasQueue('ann', projectId, ['c', 'unknown', 'c', 'a']);
  expect(readQueue()).toEqual(['c', 'a', 'b']);

  // Storing an item under a known id updates its status but not its owner, project or hash. That
  // is why it is still found by 'hash-a' below.
  const moved = createQueueItem('other', 'a', { userId: 'bob', contentHash: 'new', status: 'running' });
  await database.upsertCanvasQueueItem(moved);
  const stored = database.findCanvasQueueItemByHash('ann', projectId, 'hash-a');
  expect(stored).toMatchObject({ id: 'a', projectId, userId: 'ann', status: 'running' });
  // 'a' is running by now, so its removal does nothing; 'b' is pending and goes.
  await database.removeCanvasQueueItem('ann', projectId, 'a');
  await database.removeCanvasQueueItem('ann', projectId, 'b');
  expect(readQueue().toSorted()).toEqual(['a', 'c']);
  // 'hash-c' is already taken in this project, so the same picture can't be queued twice, even
  // under another id.
  const twin = createQueueItem(projectId, 'twin', { contentHash: 'hash-c' });
  await expect(database.upsertCanvasQueueItem(twin)).rejects.toThrow('UNIQUE');
});

test('only the open steps of a run are settled', async () => {
  const { database, projectId } = await openWorkflow();
  await database.upsertCanvasWorkflowRun(createRun(projectId, 'run'));
  const statuses: CanvasQueueStatus[] = ['completed', 'running', 'pending'];
  // The status also serves as node id, which keeps the three steps apart.
  for (const status of statuses) await database.upsertCanvasRunStep(createStep('run', status, { status, error: 'x' }));
  await database.transitionCanvasRunSteps('run', 'canceled', 'now');
  const steps = database
    .listCanvasRunSteps('run')
    .map(({ status, error, finishedAt }) => ({ status, error, finishedAt }));
  // Open steps lose their error and get the given time. The completed one keeps its error and has
  // no finishing time, so it wasn't touched.
  const canceled = { status: 'canceled', error: undefined, finishedAt: 'now' };
  expect(steps).toEqual([{ status: 'completed', error: 'x', finishedAt: undefined }, canceled, canceled]);
});

test('a damaged run hides no other one', async () => {
  const { database, projectId } = await openWorkflow();
  for (const id of ['damaged', 'sound']) await database.upsertCanvasWorkflowRun(createRun(projectId, id));
  // '{' isn't valid JSON, so reading this run fails. It is left out of the list and of the
  // snapshot for the cloud, while the other run still appears.
  database.run("UPDATE canvas_workflow_runs SET workflow_snapshot_json = '{' WHERE id = 'damaged'");
  expect(database.listCanvasWorkflowRuns('ann', projectId).map(({ id }) => id)).toEqual(['sound']);
  expect(database.getCloudSyncCanvasSnapshot('ann', projectId)?.runs).toHaveLength(1);
});

const outputPaths = ['/0.png', '/1.png', '/2.png'];

// From [2, 0, 2, 7, 1.5] the repeat, the index past the end and the fraction are dropped and the
// rest is sorted, so 0 is the main choice. An empty list is a real choice of nothing, while
// undefined means the output that the source shows, index 1. A removed output can't be chosen.
test.each<
  [choice: string, step: Partial<CanvasRunStep>, selected: number[] | undefined, stored: Partial<CanvasRunStep>]
>([
  ['a list', {}, [2, 0, 2, 7, 1.5], { selectedOutputIndex: 0, selectedOutputIndices: [0, 2] }],
  ['nothing', {}, [], { selectedOutputIndices: [] }],
  ['the shown output', {}, undefined, { selectedOutputIndex: 1, selectedOutputIndices: [1] }],
  ['a removed output', { dismissedOutputIndices: [0] }, [0, 1], { selectedOutputIndices: [1] }],
])('choosing %s marks only what comes after it as outdated', async (_choice, step, selectedOutputIndices, stored) => {
  const { database, project, projectId } = await openWorkflow();
  // The graph is read from the run's snapshot, so the edges have to be in it for 'b' and 'c' to be
  // found.
  const workflowSnapshot = { nodes: project.workflowNodes, edges: project.workflowEdges, settings: {} as never };
  await database.upsertCanvasWorkflowRun(createRun(projectId, 'run', { workflowSnapshot }));
  for (const id of ['a', 'b', 'c', 'd'])
    await database.upsertCanvasRunStep(createStep('run', id, { outputPaths, ...step }));
  const source = createSource(projectId);
  const answer = await database.selectCanvasRunStepOutput('ann', { source, selectedOutputIndices });
  expect(answer.step).toMatchObject(stored);
  // 'b' and 'c' come after 'a', directly or through another node. 'd' merely feeds 'c' too, and
  // 'a' itself stays current.
  expect(database.listCanvasRunSteps('run').map(({ nodeId, stale }) => nodeId + String(stale))).toEqual([
    'afalse',
    'btrue',
    'ctrue',
    'dfalse',
  ]);
});

/**
 * Describes output 1 of the step that `createStep` makes for node 'a' of run 'run'.
 */
function createSource(projectId: string) {
  const [, path = ''] = outputPaths;
  const place = { projectId, nodeId: 'a', runId: 'run', stepId: 'run-a', outputIndex: 1, graphRevision: 1 };
  const picture = { imagePath: path, originalPath: path, naturalWidth: 1, naturalHeight: 1, title: 'x' };
  return { kind: 'infiniteCanvas' as const, ...picture, ...place };
}

// If other choices remain, they stay: [1, 2] becomes [2]. If the removed output was the sole
// choice, the first one left, 0, takes its place. A step with no choice is given none.
test.each<[before: Partial<CanvasRunStep>, selected: number[] | undefined]>([
  [{ selectedOutputIndices: [1, 2], selectedOutputIndex: 1 }, [2]],
  [{ selectedOutputIndex: 1 }, [0]],
  [{ selectedOutputIndex: 2 }, [2]],
  [{}, undefined],
])('after the removal of an output from %o, %o is chosen', async (before, selected) => {
  const { database, project, projectId } = await openWorkflow();
  const workflowSnapshot = { nodes: project.workflowNodes, edges: [], settings: {} as never };
  await database.upsertCanvasWorkflowRun(createRun(projectId, 'run', { workflowSnapshot }));
  await database.upsertCanvasRunStep(createStep('run', 'a', { outputPaths, ...before }));
  const { step } = await database.dismissCanvasRunStepOutput('ann', { source: createSource(projectId) });
  // A removed output stays in the list and is merely marked, so the other indices keep their
  // meaning. Deleting a file, in contrast, renumbers them.
  expect(step).toMatchObject({ outputPaths, dismissedOutputIndices: [1] });
  expect(step.selectedOutputIndices).toEqual(selected);
});

test('what is removed here last stays away, although the clock of the computer that made it is ahead', async () => {
  const { database, project, projectId } = await openWorkflow();
  const workflowSnapshot = { nodes: project.workflowNodes, edges: [], settings: {} as never };
  await database.upsertCanvasWorkflowRun(createRun(projectId, 'run', { workflowSnapshot }));
  // Ten minutes ahead of the local clock. If the removal were stamped with the plain local time,
  // it would look older than the step it changes.
  const updatedAt = new Date(Date.now() + 600_000).toISOString();
  await database.upsertCanvasRunStep(createStep('run', 'a', { status: 'completed', outputPaths, updatedAt }));
  // Taken before the removal and brought in again after it, as if another computer sent its older
  // state. The removal has to win.
  const arriving = database.getCloudSyncCanvasSnapshot('ann', projectId)!;
  await database.dismissCanvasRunStepOutput('ann', { source: createSource(projectId) });
  await database.upsertCloudCanvasSnapshot(arriving);
  expect(database.listCanvasRunSteps('run')).toMatchObject([{ dismissedOutputIndices: [1] }]);
});

/**
 * What the records said at the moment of the interruption; null means that there is no such
 * record.
 */
interface Interruption {
  item: CanvasQueueStatus;
  run: CanvasQueueStatus | null;
  step: CanvasQueueStatus;
  job: GenerationJob['status'] | null;
}

// A finished job completes its step and an unfinished one sends it back to 'pending', while a
// running item returns to the queue. In the fifth case the run had already ended as 'partial', and
// the item takes that over. A canceled item cancels its open run and step, yet a canceled step
// whose job did leave a picture ends as 'completed'. An item without its run is 'blocked'.
test.each<[interrupted: Interruption, recovered: { item: string; run?: string; step?: string }]>([
  [
    { item: 'running', run: 'running', step: 'running', job: 'completed' },
    { item: 'pending', run: 'running', step: 'completed' },
  ],
  [
    { item: 'running', run: 'running', step: 'running', job: 'running' },
    { item: 'pending', run: 'running', step: 'pending' },
  ],
  [
    { item: 'running', run: 'running', step: 'pending', job: null },
    { item: 'pending', run: 'running', step: 'pending' },
  ],
  [
    { item: 'running', run: 'running', step: 'running', job: 'failed' },
    { item: 'pending', run: 'running', step: 'failed' },
  ],
  [
    { item: 'running', run: 'partial', step: 'failed', job: 'completed' },
    { item: 'partial', run: 'partial', step: 'completed' },
  ],
  [
    { item: 'canceled', run: 'running', step: 'running', job: null },
    { item: 'canceled', run: 'canceled', step: 'canceled' },
  ],
  [
    { item: 'canceled', run: 'canceled', step: 'canceled', job: 'canceled' },
    { item: 'canceled', run: 'canceled', step: 'completed' },
  ],
  [{ item: 'running', run: null, step: 'running', job: null }, { item: 'blocked' }],
])('a workflow that was cut off at %o goes on as %o', async ({ item, run, step, job }, recovered) => {
  const { database, projectId } = await openWorkflow();
  await database.upsertCanvasQueueItem(createQueueItem(projectId, 'cup', { status: item, activeRunId: 'run' }));
  if (run) await database.upsertCanvasWorkflowRun(createRun(projectId, 'run', { status: run }));
  if (run) await database.upsertCanvasRunStep(createStep('run', 'a', { status: step }));
  // The blanks around the key are deliberate input: the job must still be matched to the step,
  // whose key is 'run:a:0'.
  const request = { providerId: 'cloud', idempotencyKey: ' run:a:0 ' } as never;
  if (job) await database.upsertJob(createImageJob('job', { status: job, request, results: createImageResults('1') }));
  const read = () => ({
    item: database.getCanvasQueueItem('ann', 'cup')?.status,
    run: database.getCanvasWorkflowRun('ann', 'run')?.status,
    step: database.listCanvasRunSteps('run')[0]?.status,
  });
  await database.recoverInterruptedCanvasWork('ann');
  // The undefined defaults stand for the case without a run, where neither run nor step can be
  // read.
  expect(read()).toEqual({ run: undefined, step: undefined, ...recovered });
  const isMade = recovered.step === 'completed';
  // Pictures reach the step just when it ends as 'completed'. The job carries a result in the
  // other cases too, and there it must not be taken over.
  expect(database.listCanvasRunSteps('run')[0]?.outputPaths ?? []).toEqual(isMade ? ['/works/1.png'] : []);

  // A second pass finds nothing to settle. It must leave the states alone and also write nothing,
  // so that looking again costs no saving.
  const { writeCount } = database;
  await database.recoverInterruptedCanvasWork('ann');
  expect(read()).toEqual({ run: undefined, step: undefined, ...recovered });
  expect(database.writeCount).toBe(writeCount);
});

test('a work that is finished after a look at its workflow is found at the next look', async () => {
  const { database, projectId } = await openWorkflow();
  await database.upsertCanvasQueueItem(createQueueItem(projectId, 'cup', { status: 'canceled', activeRunId: 'run' }));
  await database.upsertCanvasWorkflowRun(createRun(projectId, 'run', { status: 'canceled' }));
  await database.upsertCanvasRunStep(createStep('run', 'a', { status: 'canceled' }));
  const request = { providerId: 'cloud', idempotencyKey: 'run:a:0' } as never;
  const job = createImageJob('job', { request });
  await database.upsertJob({ ...job, status: 'running' });
  // Two looks while the job is still running, so the second meets a workflow that has already been
  // settled. If such a workflow were then skipped for good, the result below would be lost.
  for (let look = 0; look < 2; look += 1) await database.recoverInterruptedCanvasWork('ann');
  await database.upsertJob({ ...job, status: 'completed', results: createImageResults('1', '2') });
  await database.recoverInterruptedCanvasWork('ann');
  // Both pictures arrive, and the first is chosen since the step had no choice before.
  expect(database.listCanvasRunSteps('run')).toMatchObject([
    { status: 'completed', outputPaths: ['/works/1.png', '/works/2.png'], selectedOutputIndices: [0] },
  ]);
});
