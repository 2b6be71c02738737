/*
 * Exercises how canvases, jobs and their records travel between two computers through cloud
 * snapshots, using libraries held in memory. A snapshot is read from a library, changed by hand to
 * play the other computer, and stored again; what the library then answers shows which side won.
 * Conflicts are mostly set up so that the clocks point to the wrong winner, so a merge that
 * trusted the later time would fail. Refused snapshots must leave the write count as it was. The
 * last test turns to the local ledger and the deletion of a user.
 */
import { expect, test } from 'vitest';
import type { CanvasProject, CanvasProjectVersion } from '../../../../shared/records/canvas.ts';
import type { CanvasQueueItem, CanvasRunStep } from '../../../../shared/records/workflow.ts';
import type { CloudCanvasSnapshot } from '../../../../main/library/createCloudCanvasSnapshots.ts';
import { createNode, createQueueItem, createRun, createStep, createWorkflow } from './canvasRecords.ts';
import { createImageJob, openMemoryLibrary } from './testLibrary.ts';

/**
 * Gives each test a fresh library in which ann owns a canvas with one node. `link` records a local
 * record as synced, with its own id as cloud item id. `readSnapshot` queries anew on each call, so
 * a snapshot taken earlier does not follow later changes.
 */
async function openCanvas() {
  const database = await openMemoryLibrary();
  const project = await database.saveCanvasProject('ann', createWorkflow([createNode('a')]));
  const link = (kind: 'canvas_project' | 'history_job', localId: string) =>
    database.upsertCloudSyncEntity({
      userId: 'ann',
      kind,
      localId,
      cloudItemId: localId,
      revision: 1,
      contentHash: '',
      assetRefs: [],
      status: 'synced',
    });
  const readSnapshot = () => database.getCloudSyncCanvasSnapshot('ann', project.id)!;
  return { database, project, link, readSnapshot };
}

function createVersion(project: CanvasProject, id: string, version: number): CanvasProjectVersion {
  const createdAt = '2025-03-01T08:00:00.000Z';
  return { id, projectId: project.id, userId: 'ann', version, reason: 'manualSave', snapshot: project, createdAt };
}

test('a canvas arrives on another computer whole, and its runner rests there', async () => {
  const { database, project, readSnapshot } = await openCanvas();
  // The intent is set to running here so that the paused intent expected on arrival can only come
  // from the receiving side.
  await database.updateCanvasWorkflowSettings('ann', project.id, { runnerIntent: 'running' });
  await database.upsertCanvasQueueItem(createQueueItem(project.id, 'cup'));
  await database.upsertCanvasWorkflowRun(createRun(project.id, 'run'));
  await database.upsertCanvasRunStep(createStep('run', 'a', { outputPaths: ['/works/1.png'] }));
  await database.createCanvasProjectVersion('ann', project.id, 'manualSave');
  const snapshot: CloudCanvasSnapshot = { ...readSnapshot(), aiTasks: [] };

  const other = await openMemoryLibrary();
  await other.upsertCloudCanvasSnapshot(snapshot);
  // Project, queue, run, step and version arrive as one counted write, not as one write per
  // record.
  expect(other.writeCount).toBe(1);
  const workflowSettings = { ...snapshot.project.workflowSettings, runnerIntent: 'paused' };
  const arrived = { ...snapshot, project: { ...snapshot.project, workflowSettings } };
  expect(other.getCloudSyncCanvasSnapshot('ann', project.id)).toStrictEqual(arrived);

  // A deletion outlasts a later arrival: storing the same snapshot again must not bring the canvas
  // back.
  await other.deleteCanvasProject('ann', project.id);
  await other.upsertCloudCanvasSnapshot(snapshot);
  expect(other.getCanvasProject('ann', project.id)).toBe(null);
});

const [early, late] = ['2025-03-01T08:00:00.000Z', '2025-03-01T08:02:00.000Z'];

// The second and third rows carry the same later time. A changed `sortOrder` marks a mere move and
// keeps the agreement; a newer time without it counts as a stop and drops the agreement, as does a
// higher attempt.
test.each<[string, change: Partial<CanvasQueueItem>, isMade: boolean]>([
  ['nobody has touched it', {}, true],
  ['it was only moved', { sortOrder: 3, updatedAt: late }, true],
  ['it was stopped', { updatedAt: late }, false],
  ['it was run', { attempt: 1, updatedAt: late }, false],
])(
  'a picture that was agreed to here is still to be made when on another computer %s: %o → %s',
  async (_case, change, isMade) => {
    const { database, project, readSnapshot } = await openCanvas();
    const cup = createQueueItem(project.id, 'cup', { status: 'pending', updatedAt: early });
    await database.upsertCanvasQueueItem(cup);
    database.writeAgreedPoints(['cup'], { a: 8 });
    // This item is pending too but was never agreed to here, so it must arrive with empty points.
    // Otherwise a picture could be made at a cost nobody on this computer accepted.
    const news = createQueueItem(project.id, 'hat', { status: 'pending' });
    await database.upsertCloudCanvasSnapshot({ ...readSnapshot(), queue: [{ ...cup, ...change }, news] });
    const agreed = database.listAgreedPoints('ann', project.id);
    expect([agreed.get('cup'), agreed.get('hat')]).toEqual([isMade ? { a: 8 } : {}, {}]);
    // Agreed points stay on the computer where they were given; the snapshot that leaves it must
    // not mention them.
    expect(JSON.stringify(readSnapshot())).not.toContain('agreed');
  },
);

// The own step is stored with the late time and the received one with the early time, so keeping
// the newer record would fail in the first four rows. A completed step beats a failed one even
// when the failure has the higher attempt: own attempt 1 failed against received attempt 0
// completed leaves the completed one. When both completed, the result chosen here stays.
test.each<[string, own: Partial<CanvasRunStep>, received: Partial<CanvasRunStep>, kept: Partial<CanvasRunStep>]>([
  ['a retry made what had failed', { status: 'failed' }, { attempt: 1, status: 'completed' }, { attempt: 1 }],
  ['the same try came through', { status: 'failed' }, { status: 'completed' }, { status: 'completed' }],
  ['a needless retry failed', { attempt: 1, status: 'failed' }, { status: 'completed' }, { status: 'completed' }],
  ['a retry has begun', { status: 'failed' }, { attempt: 1, status: 'running' }, { attempt: 1 }],
  [
    'another result was chosen',
    { status: 'completed', selectedOutputIndex: 1 },
    { status: 'completed' },
    { selectedOutputIndex: 1 },
  ],
])('whatever the clocks say, of a step that two computers know %s', async (_case, own, received, kept) => {
  const { database, project, readSnapshot } = await openCanvas();
  await database.upsertCanvasWorkflowRun(createRun(project.id, 'run'));
  // The key follows the attempt: no attempt gives `run:a:0`, attempt 1 gives `run:a:1`. Both steps
  // belong to node `a` of the same run although their ids differ.
  const step = (id: string, changes: Partial<CanvasRunStep>): CanvasRunStep =>
    createStep('run', 'a', { id, idempotencyKey: `run:a:${changes.attempt ?? 0}`, ...changes });
  await database.upsertCanvasRunStep(step('own', { ...own, updatedAt: late }));
  const other = step('other', { ...received, updatedAt: early });
  await database.upsertCloudCanvasSnapshot({ ...readSnapshot(), steps: [other] });
  // The expected list has one element, so the two records must also have become a single step.
  expect(database.listCanvasRunSteps('run')).toMatchObject([kept]);
});

test('of a run that went on elsewhere the workflow comes along, whatever the clocks say', async () => {
  const { database, project, readSnapshot } = await openCanvas();
  const item = createQueueItem(project.id, 'cup', { activeRunId: 'run', status: 'partial', updatedAt: late });
  await database.upsertCanvasQueueItem(item);
  const run = createRun(project.id, 'run', { status: 'partial', updatedAt: late });
  await database.upsertCanvasWorkflowRun(run);
  // The received item has the higher attempt but the earlier time. Its run must follow it to
  // completed; otherwise the item would be finished while its run stayed partial.
  await database.upsertCloudCanvasSnapshot({
    ...readSnapshot(),
    queue: [{ ...item, attempt: 1, status: 'completed', updatedAt: early }],
    runs: [{ ...run, status: 'completed', updatedAt: early }],
  });
  expect(database.listCanvasWorkflowRuns('ann', project.id)).toMatchObject([{ status: 'completed' }]);
});

test('a run that two computers began at the same time is the same on both afterwards', async () => {
  const { database, project, readSnapshot } = await openCanvas();
  await database.upsertCanvasWorkflowRun(createRun(project.id, 'run', { createdAt: late }));
  // Both sides hold the run under one id, and the one begun earlier is kept. Since this depends on
  // the records and not on who receives, both computers can reach the same answer.
  const snapshot = { ...readSnapshot(), runs: [createRun(project.id, 'run', { createdAt: early })] };
  await database.upsertCloudCanvasSnapshot(snapshot);
  expect(readSnapshot().runs).toEqual(snapshot.runs);
});

test('versions travel once a canvas is new or its cloud item has them', async () => {
  const { database, project, link, readSnapshot } = await openCanvas();
  expect(readSnapshot()).not.toHaveProperty('versions');
  await link('canvas_project', project.id);
  database.run(`INSERT INTO canvas_project_versions VALUES ('v', ?, 'ann', 1, 'export', '{}', NULL, '')`, [project.id]);
  // The canvas is linked now, but its cloud item is not yet marked as having versions, so the
  // stored version stays out of the snapshot until the mark is set.
  expect(readSnapshot()).not.toHaveProperty('versions');
  await database.markCloudCanvasExtensionsHydrated('ann', project.id, true);
  expect(readSnapshot().versions?.map(({ id }) => id)).toEqual(['v']);

  const versions = [createVersion(project, 'v', 1), createVersion(project, 'w', 2)];
  await database.hydrateCloudCanvasExtensions({ ...readSnapshot(), versions });
  expect(readSnapshot().versions?.map(({ id }) => id)).toEqual(['v', 'w']);
  // The row is removed behind the library's back. Reading must then fail, because a list without
  // `w` would look like a complete one. The function itself is handed to `expect`, which has to
  // make the call to catch the error.
  database.run("DELETE FROM canvas_project_versions WHERE id = 'w'");
  expect(readSnapshot).toThrow('A synchronized canvas version is missing locally.');
});

// Each row lays one fault over a snapshot that is otherwise valid. The message is a fragment,
// since `toThrow` accepts a text that contains it. Number 7 clashes with the version `own` that
// the test inserts first.
test.each<[fault: string, change: (project: CanvasProject) => Partial<CloudCanvasSnapshot>, message: string]>([
  ['a version without number', (project) => ({ versions: [createVersion(project, 'v', 0)] }), 'version metadata'],
  [
    'two versions with one number',
    (project) => ({ versions: [createVersion(project, 'v', 1), createVersion(project, 'w', 1)] }),
    'version metadata',
  ],
  ['a number that is taken here', (project) => ({ versions: [createVersion(project, 'v', 7)] }), 'retained local'],
  [
    'a task of another canvas',
    () => ({ versions: [], aiTasks: [{ requestId: 'r', userId: 'ann', projectId: 'x' }] }),
    'task metadata',
  ],
  ['another owner', (project) => ({ project: { ...project, userId: 'bob' } }), 'different local account'],
])('a canvas from the cloud with %s changes nothing', async (_fault, change, message) => {
  const { database, project, readSnapshot } = await openCanvas();
  database.run(`INSERT INTO canvas_project_versions VALUES ('own', ?, 'ann', 7, 'export', '{}', NULL, '')`, [
    project.id,
  ]);
  // Taken after the setup, so that equality at the end shows the refusal came before any counted
  // write.
  const { writeCount } = database;
  const snapshot = { ...readSnapshot(), ...change(project) };
  await expect(database.upsertCloudCanvasSnapshot(snapshot)).rejects.toThrow(message);
  expect(database.writeCount).toBe(writeCount);
});

test('works from before the sync take part once they are linked, also from the bin', async () => {
  const { database, link } = await openCanvas();
  await database.upsertJob(createImageJob('old', { createdAt: '2020' }));
  await database.upsertJob(createImageJob('new', { createdAt: '2030' }));
  // The second argument is the start of the sync. `old` from 2020 lies before 2025 and is left out
  // until it is linked; from then on it is listed even when trashed, with its deletion time.
  const list = () => database.listCloudSyncJobs('ann', '2025').map(({ job, deletedAt }) => [job.id, !!deletedAt]);
  expect(list()).toEqual([['new', false]]);
  await link('history_job', 'old');
  await database.trashJob('old', 'ann');
  expect(list()).toEqual([
    ['old', true],
    ['new', false],
  ]);
});

test('the old local ledger adds up, and a deleted user takes only the own records along', async () => {
  const { database, project } = await openCanvas();
  const add = (id: string, type: string, amountCents: number) =>
    database.addWalletTransaction({ id, userId: 'ann', type, amountCents, note: '', createdAt: id });
  // The balance is the sum of all three amounts: 1000 - 300 + 50 = 750. The entry of type `other`
  // counts there but neither as used nor as recharged, and usage, stored as a negative amount, is
  // reported as a positive 300.
  await add('1', 'recharge', 1000);
  await add('2', 'usage', -300);
  await add('3', 'other', 50);
  expect(database.getWalletSummary('ann')).toMatchObject({
    balanceCents: 750,
    usedCents: 300,
    totalRechargedCents: 1000,
  });
  await database.upsertJob(createImageJob('job'));
  await database.upsertJob(createImageJob('other', { userId: 'bob' }));
  await database.deleteUser('ann');
  expect(database.listJobs('ann')).toEqual([]);
  expect(database.getCanvasProject('ann', project.id)).toBe(null);
  expect(database.listJobs('bob')).toHaveLength(1);
});
