/*
 * Checks the versions of a canvas: how many are kept, how they are numbered, and what going back
 * to one does. A workflow collects versions and saves its present state before it goes back, while
 * a retouch project holds a single version that is replaced. The last test covers
 * `ensureCanvasActionVersion`, which uses a recent version again instead of making another.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createNode, createWorkflow } from './canvasRecords.ts';
import { openMemoryLibrary } from './testLibrary.ts';

// Runs after a failed test as well, so the faked clock of the last test can't leak into others.
afterEach(() => vi.useRealTimers());

test('a workflow keeps its 20 newest versions, and numbers are never used again', async () => {
  const database = await openMemoryLibrary();
  const { id } = await database.saveCanvasProject('ann', createWorkflow([createNode('a')]));
  // The saves are awaited one by one, so the numbers follow the order of the loop. Of 21 versions
  // the first falls out, leaving 21 down to 2.
  for (let count = 1; count <= 21; count += 1) await database.createCanvasProjectVersion('ann', id, 'manualSave');
  const versions = database.listCanvasProjectVersions('ann', id);
  expect(versions.map(({ version }) => version)).toEqual(Array.from({ length: 20 }, (_, index) => 21 - index));
  expect(database.getCloudCanvasExtensions('ann', id).versionIds).toEqual(versions.map((version) => version.id));
  // The number goes on from the highest one, not from the count: 22, although 20 versions are
  // stored.
  expect((await database.createCanvasProjectVersion('ann', id, 'export')).version).toBe(22);
  await expect(database.createCanvasProjectVersion('ann', id, 'other' as never)).rejects.toThrow('Invalid canvas');
});

test('a workflow goes back to a version and can return; its runner does not start by itself', async () => {
  const database = await openMemoryLibrary();
  const running = { templateId: 'x', runnerIntent: 'running', maxParallelNodes: 1, continueOnError: true } as const;
  const first = await database.saveCanvasProject(
    'ann',
    createWorkflow([createNode('a')], [], { workflowSettings: running }),
  );
  const version = await database.createCanvasProjectVersion('ann', first.id, 'manualSave');
  // Changing the settings doesn't raise the revision: the creation gives 1, the save below 2, and
  // the restoring 3.
  await database.updateCanvasWorkflowSettings('ann', first.id, { runnerIntent: 'paused' });
  await database.saveCanvasProject('ann', { ...createWorkflow([createNode('b')]), id: first.id, title: '新' });

  const { project, beforeVersion } = await database.restoreCanvasProjectVersion('ann', first.id, version.id);
  expect(project).toMatchObject({ title: '夏季上新', graphRevision: 3, createdAt: first.createdAt });
  expect(project.workflowNodes.map(({ id }) => id)).toEqual(['a']);
  // The version was made while the runner was 'running'. Taking that over would start work the
  // moment someone goes back, so the intent is always paused here.
  expect(project.workflowSettings.runnerIntent).toBe('paused');
  expect(beforeVersion).toMatchObject({ reason: 'beforeRestore', snapshot: { title: '新' } });
  // `beforeVersion` holds the state just before the restoring, which makes the step back an
  // ordinary restoring with a revision of its own.
  const back = await database.restoreCanvasProjectVersion('ann', first.id, beforeVersion!.id);
  expect(back.project).toMatchObject({ title: '新', graphRevision: 4 });
  await expect(database.restoreCanvasProjectVersion('bob', first.id, version.id)).rejects.toThrow('not found');
});

test('a retouch project has one version: the newest, or the one that it went back to', async () => {
  const database = await openMemoryLibrary();
  const { id } = await database.saveCanvasProject('ann', { title: '修图', nodes: [{ id: 'layer' }] });
  const initial = await database.createCanvasProjectVersion('ann', id, 'initial');
  // A second 'initial' returns the existing version. 'manualSave' below replaces it instead, and
  // the list still has one entry.
  expect(await database.createCanvasProjectVersion('ann', id, 'initial')).toStrictEqual(initial);
  const saved = await database.createCanvasProjectVersion('ann', id, 'manualSave');
  expect(database.listCanvasProjectVersions('ann', id)).toStrictEqual([saved]);

  await database.saveCanvasProject('ann', { id, title: '改过', nodes: [] });
  const { project, ...rest } = await database.restoreCanvasProjectVersion('ann', id, saved.id);
  // Strict equality shows that there is no `beforeVersion` key: for a retouch project the state
  // before the restoring isn't kept.
  expect(rest).toStrictEqual({ restoredVersion: saved });
  expect(project).toMatchObject({ title: '修图', graphRevision: 3 });
  // The version keeps its id and number, but its snapshot becomes the project as restored, with
  // revision 3 and the time of the restoring.
  expect(database.listCanvasProjectVersions('ann', id)).toMatchObject([
    { id: saved.id, version: 1, reason: 'manualSave', snapshot: project, createdAt: project.updatedAt },
  ]);
});

test('an action uses the version that it has just made', async () => {
  // Fakes nothing but `Date`; real timers keep running, so the awaited calls can finish.
  vi.useFakeTimers({ toFake: ['Date'] });
  const database = await openMemoryLibrary();
  const project = await database.saveCanvasProject('ann', { title: 'x', nodes: [] });
  const made = await database.createCanvasProjectVersion('ann', project.id, 'newResult');
  vi.advanceTimersByTime(29_999);
  // At an age of 29,999 ms the version is used again, but just for the same reason: 'replace' gets
  // one of its own.
  expect(database.ensureCanvasActionVersion('ann', project, 'newResult').id).toBe(made.id);
  expect(database.ensureCanvasActionVersion('ann', project, 'replace').id).not.toBe(made.id);
  const next = database.ensureCanvasActionVersion('ann', project, 'newResult');
  // After another 30,000 ms `next` is too old, so the limit itself no longer counts as recent.
  vi.advanceTimersByTime(30_000);
  expect(database.ensureCanvasActionVersion('ann', project, 'newResult').id).not.toBe(next.id);
});
