/*
 * Checks the life of a canvas in the library: saving with defaults and revision checks, reading,
 * copying, deleting, and listing the files that must be kept. Each test opens its own library in
 * memory and goes through its public methods, mostly as the user 'ann', with 'bob' as the
 * stranger. The revision number ties the saves together: a new canvas starts at 1, a successful
 * save adds one, and a save that states an outdated number is refused.
 */
import { expect, test, vi } from 'vitest';
import type { CanvasProjectSaveRequest } from '../../../../shared/records/canvas.ts';
import { createNode, createQueueItem, createRun, createStep, createWorkflow } from './canvasRecords.ts';
import { createImageJob, openMemoryLibrary } from './testLibrary.ts';

// Blank text and a width of 0 count as not given and fall back to the defaults. Other sizes are
// corrected instead: 100 is raised to the minimum of 320, and 999.5 is rounded to 1000.
test.each<[given: Partial<CanvasProjectSaveRequest>, stored: object]>([
  [
    { title: '  ', width: 0, background: '' },
    { title: '未命名画布', width: 1080, height: 1350, background: '#fffaf3' },
  ],
  [
    { width: 100, height: 999.5 },
    { width: 320, height: 1000 },
  ],
])('a canvas of %o is stored as %o', async (given, stored) => {
  const database = await openMemoryLibrary();
  const saved = await database.saveCanvasProject('ann', { title: 'x', nodes: [], ...given });
  expect(saved).toMatchObject({ ...stored, graphRevision: 1, canvasKind: 'personal' });
  // What the save returns has to be exactly what a later read gives, down to keys that are present
  // but undefined.
  expect(database.getCanvasProject('ann', saved.id)).toStrictEqual(saved);
});

test('a save is refused when the canvas has moved on, is gone, or belongs to somebody else', async () => {
  const database = await openMemoryLibrary();
  const request = createWorkflow([createNode('a')]);
  const { id } = await database.saveCanvasProject('ann', request);
  const settings = { templateId: 'x', runnerIntent: 'paused', maxParallelNodes: 3, continueOnError: false } as const;
  // States revision 1, which is the stored one at first. The save makes it 2, so sending the same
  // request again is refused as outdated.
  const second = { ...request, id, graphRevision: 1, workflowSettings: settings };
  expect((await database.saveCanvasProject('ann', second)).graphRevision).toBe(2);
  await expect(database.saveCanvasProject('ann', second)).rejects.toThrow('画布已在其他位置更新');
  // Without a `graphRevision` nothing is compared and the save goes through. Nodes that aren't
  // sent are emptied, but settings that aren't sent stay as they were.
  const third = await database.saveCanvasProject('ann', { id, title: 'x', nodes: [] });
  expect(third).toMatchObject({ graphRevision: 3, workflowNodes: [], workflowSettings: settings });

  // Saves under an id chosen by the caller. `allowCreateWithId` permits that for an id that isn't
  // stored yet; it neither opens the canvas of another user nor revives a deleted one, and these
  // cases give the same message.
  const create = (userId: string, projectId: string, allowCreateWithId = true) =>
    database.saveCanvasProject(userId, { ...request, id: projectId }, undefined, { allowCreateWithId });
  await expect(create('bob', id)).rejects.toThrow('画布项目已删除或不存在');
  await expect(create('ann', 'new', false)).rejects.toThrow('画布项目已删除或不存在');
  expect((await create('ann', 'new')).id).toBe('new');
  await database.deleteCanvasProject('ann', 'new');
  await expect(create('ann', 'new')).rejects.toThrow('画布项目已删除或不存在');
});

test('a canvas can be saved again once the disk takes it', async () => {
  const database = await openMemoryLibrary();
  const request = createWorkflow([createNode('a')]);
  const { id, graphRevision } = await database.saveCanvasProject('ann', request);
  const edited = { ...request, id, graphRevision, title: '改过' };
  // Each write to disk fails from here until `mockRestore`. The failing calls cover both an edit
  // of a stored canvas and the creation of a new one.
  const write = vi.spyOn(database, 'persistSnapshot').mockRejectedValue(new Error('ENOSPC'));
  await expect(database.saveCanvasProject('ann', edited)).rejects.toThrow('ENOSPC');
  await expect(database.saveCanvasProject('ann', request)).rejects.toThrow('ENOSPC');
  write.mockRestore();
  // The same request still states revision 1 and is accepted, so the failed edit must have been
  // undone in memory as well. Had it stuck, this would be refused as outdated. The count of 1
  // below shows that the failed creation left no canvas behind.
  await expect(database.saveCanvasProject('ann', edited)).resolves.toMatchObject({ title: '改过', graphRevision: 2 });
  expect(database.listCanvasProjects('ann')).toHaveLength(1);
});

test('graphs of older versions are brought up to date as they are read', async () => {
  const database = await openMemoryLibrary();
  const nodes = [
    createNode('upload', { kind: 'upload' }),
    createNode('loop', { kind: 'loop' }),
    createNode('text', { kind: 'textToImage', title: '文生图节点' }),
    createNode('shot', { title: '电商图节点' }),
    createNode('own', { kind: 'imageToImage', title: '我的节点' }),
  ];
  // The path from 'upload' to 'shot' leads through the loop node. That node is dropped on the way,
  // and its two edges have to become one from 'upload' to 'shot', or the graph would fall apart.
  const { id } = await database.saveCanvasProject('ann', createWorkflow(nodes, ['upload>loop', 'loop>shot']));
  const project = database.getCanvasProject('ann', id)!;
  // The two old default titles are replaced by the new one, while a title of the user's own stays.
  // The loop is missing from the list, which puts the former `textToImage` node at index 1.
  expect(project.workflowNodes.map(({ kind, title }) => `${kind} ${title}`)).toEqual([
    'upload upload',
    'imageToImage 生图节点',
    'productShot 生图节点',
    'imageToImage 我的节点',
  ]);
  // The kind alone no longer tells that this node worked from text, so the capability has to keep
  // it.
  expect(project.workflowNodes[1]?.generationCapability).toBe('text_to_image_single');
  expect(project.workflowEdges).toMatchObject([{ fromNodeId: 'upload', toNodeId: 'shot' }]);
});

test('a copy starts afresh: new ids that fit together, no results, nothing that runs', async () => {
  const database = await openMemoryLibrary();
  const results = { resultPath: '/works/1.png', resultPaths: ['/works/1.png'], jobId: 'job' };
  const ownRun = { runId: 'run', runProduct: 'cup.png', orderCount: 1, filledOrders: ['run:1'] };
  const nodes = [
    createNode('a', { kind: 'upload', sourcePath: '/photos/cup.png' }),
    createNode('b', { status: 'done', ...results, ...ownRun }),
  ];
  // 'gone' names no node of the canvas. The copy drops it from the group while translating the
  // other two ids.
  const groups = [{ id: 'g', title: '组', nodeIds: ['a', 'b', 'gone'], collapsed: false }];
  const workflowSettings = {
    templateId: 'blank',
    runnerIntent: 'running' as const,
    maxParallelNodes: 2,
    continueOnError: true,
    watchDirectory: '/photos',
    watchEnabled: true,
    agreedPoints: { a: 8 },
    groups,
  };
  const source = await database.saveCanvasProject('ann', createWorkflow(nodes, ['a>b'], { workflowSettings }));
  const copy = await database.duplicateCanvasProject('ann', source.id);
  const [a, b] = copy.workflowNodes;
  expect(copy).toMatchObject({
    title: '夏季上新 副本',
    graphRevision: 1,
    workflowEdges: [{ fromNodeId: a!.id, toNodeId: b!.id }],
  });
  expect(a).toMatchObject({ sourcePath: '/photos/cup.png' });
  // Strict equality with a fresh node: results, job and run fields must be absent, not merely
  // undefined, and 'done' goes back to 'idle'. The source photo of the upload node above is input,
  // not a result, and therefore stays.
  expect(b).toStrictEqual({ ...createNode('b'), id: b!.id });
  expect([a!.id, b!.id]).not.toEqual(['a', 'b']);
  // The copy is paused and watches nothing. `watchDirectory` and `agreedPoints` are left out
  // entirely, so it neither picks up files meant for the source nor counts as agreed to.
  expect(copy.workflowSettings).toStrictEqual({
    templateId: 'blank',
    runnerIntent: 'paused',
    maxParallelNodes: 2,
    continueOnError: true,
    watchEnabled: false,
    groups: [{ ...groups[0], nodeIds: [a!.id, b!.id] }],
  });
});

test('a deleted canvas takes its queue, runs and versions along and stays deleted', async () => {
  const database = await openMemoryLibrary();
  const { id } = await database.saveCanvasProject('ann', createWorkflow([createNode('a')]));
  await database.upsertCanvasQueueItem(createQueueItem(id, 'cup'));
  await database.upsertCanvasWorkflowRun(createRun(id, 'run'));
  await database.upsertCanvasRunStep(createStep('run', 'a'));
  await database.createCanvasProjectVersion('ann', id, 'manualSave');
  // Deleting somebody else's canvas raises no error and changes nothing.
  await database.deleteCanvasProject('bob', id);
  expect(database.getCanvasProject('ann', id)).not.toBe(null);

  await database.deleteCanvasProject('ann', id);
  expect(database.isCanvasProjectTombstoned('ann', id)).toBe(true);
  expect(database.getCanvasProject('ann', id)).toBe(null);
  for (const table of ['canvas_queue_items', 'canvas_workflow_runs', 'canvas_run_steps', 'canvas_project_versions']) {
    expect(database.rows(`SELECT id FROM ${table}`)).toEqual([]);
  }
  // An id that was never stored gets no tombstone, so it isn't blocked for later use.
  await database.deleteCanvasProject('ann', 'unknown');
  expect(database.isCanvasProjectTombstoned('ann', 'unknown')).toBe(false);
});

test('every file that a canvas, its runs or the gallery name is protected', async () => {
  const database = await openMemoryLibrary();
  const { id } = await database.saveCanvasProject(
    'ann',
    createWorkflow([createNode('a', { sourcePath: '/photos/cup.png' })]),
  );
  await database.createCanvasProjectVersion('ann', id, 'manualSave', '/canvas/thumbnail.png');
  // Empties the workflow after the version was made. From here on '/photos/cup.png' is named by
  // that version alone, and it still has to be protected.
  await database.saveCanvasProject('ann', { ...createWorkflow([]), id });
  await database.upsertCanvasWorkflowRun(createRun(id, 'run'));
  // `originalPath` repeats an output of the step below, yet the list has to name '/works/1.png'
  // once.
  const manualOverrides = [{ imagePath: '/canvas/repaired.png', originalPath: '/works/1.png' }] as never;
  await database.upsertCanvasRunStep(
    createStep('run', 'a', { outputPaths: ['/works/1.png', '/works/2.png'], manualOverrides }),
  );
  await database.addGalleryItem('ann', { imagePath: '/works/pinned.png', title: 'x' });
  expect(database.listUserCanvasAssetPaths('ann').toSorted()).toEqual([
    '/canvas/repaired.png',
    '/canvas/thumbnail.png',
    '/photos/cup.png',
    '/works/1.png',
    '/works/2.png',
    '/works/pinned.png',
  ]);
  // What only a run's step says counts, too.
  expect(database.listUserCanvasAssetPaths('ann', 'repaired')).toContain('/canvas/repaired.png');
  // The second argument narrows the list to paths that contain the text. Nothing matches
  // 'elsewhere' until a job with such a source picture is stored, which shows that jobs count as
  // well.
  expect(database.listUserCanvasAssetPaths('ann', 'elsewhere')).toEqual([]);
  expect(database.listUserCanvasAssetPaths('ann', 'works')).toContain('/works/pinned.png');
  await database.upsertJob(createImageJob('made', { sourceImagePath: '/elsewhere/cup.png' }));
  expect(database.listUserCanvasAssetPaths('ann', 'elsewhere')).toContain('/elsewhere/cup.png');
});
