/*
 * Checks the rules by which a canvas orders its runs, merges their steps and decides what a node
 * shows. Most tests call one pure function with small graphs and compare plain values. Nodes,
 * edges, steps and queue items come from shared builders, so each test spells out only the fields
 * that its rule depends on.
 */
import { expect, test } from 'vitest';
import {
  buildProductionBoardRows,
  productionBoardProgress,
} from '../../../../renderer/infinite-canvas/board/buildProductionBoardRows.ts';
import {
  listReachableCanvasNodes,
  planCanvasRunBatches,
} from '../../../../renderer/infinite-canvas/runs/canvasRunOrder.ts';
import { mergeCanvasRunStep } from '../../../../renderer/infinite-canvas/runs/canvasRunSteps.ts';
import {
  deriveDisplayedCanvasNodes,
  gatherCollectionImages,
} from '../../../../renderer/infinite-canvas/runs/deriveDisplayedCanvasNodes.ts';
import { createCanvasState } from '../../../../renderer/infinite-canvas/CanvasState.ts';
import { createPreferredDraft } from '../../../../renderer/infinite-canvas/project/createInfiniteCanvasDraft.ts';
import { deriveDisplayedNodes } from '../../../../renderer/infinite-canvas/runs/displayedNodes.ts';
import { judgeRunSteps } from '../../../../renderer/infinite-canvas/runs/judgeRunSteps.ts';
import { markStaleNodes, nodeChangeScope } from '../../../../renderer/infinite-canvas/runs/markStaleNodes.ts';
import {
  collectUpstreamImages,
  queueImagePathsFeedingNode,
  resolveUpstreamPrompt,
} from '../../../../renderer/infinite-canvas/runs/nodeInputs.ts';
import { migrateLegacyQueueNodes } from '../../../../renderer/infinite-canvas/project/upgradeStoredProject.ts';
import { listRunDependencies } from '../../../../shared/infiniteCanvas/listRunDependencies.ts';
import type { CanvasRunStep, WorkflowNode } from '../../../../shared/records/workflow.ts';
import { createCanvasProps } from '../../../doubles/createCanvasProps.ts';
import { createQueueItem, createRun, createStep } from '../../main/library/canvasRecords.ts';
import { makeEdge, makeNode } from './graph.ts';

/**
 * Completed at time '1' unless a test says otherwise. Tests of order rely on this early time.
 */
const makeStep = (nodeId: string, patch: Partial<CanvasRunStep> = {}): CanvasRunStep =>
  createStep('run', nodeId, { status: 'completed', updatedAt: '1', ...patch });

const letters = (word: string): string[] => word.split('');
/**
 * Here a feeds b and b feeds c. The fourth of the shots below, d, has no connection.
 */
const chain = [makeEdge('a.image > b.sourceImage'), makeEdge('b.image > c.sourceImage')];
const shots = ['a', 'b', 'c', 'd'].map((id) => makeNode(id, 'productShot'));

// Nodes of one wave don't depend on each other. Edges to nodes outside the run are ignored, so b
// and d share a wave although b has a source. A limit of 0.4 gives waves of one, and NaN falls
// back to five.
test.each([
  ['independent nodes, five at most', letters('abcdefg'), [], 5, ['abcde', 'fg']],
  ['a chain', letters('cba'), chain, 5, ['a', 'b', 'c']],
  ['only what is run counts', letters('bd'), chain, 5, ['bd']],
  ['at least one and at most five', letters('abcdef'), [], 0.4, letters('abcdef')],
  ['a limit that is no number', letters('abcdef'), [], Number.NaN, ['abcde', 'f']],
])('plans %s', (_case, nodeIds, edges, limit, waves) => {
  expect(planCanvasRunBatches(nodeIds, edges, limit).map((wave) => wave.join(''))).toEqual(waves);
});

test('a cycle can’t be planned, and what only passes pictures on still keeps the order', () => {
  expect(() => planCanvasRunBatches(['a', 'b'], [makeEdge('a.x > b.x'), makeEdge('b.x > a.x')])).toThrow(
    '工作流存在循环依赖，不能运行。',
  );
  // Without b, the plain chain has no edge between a and c, and both would land in one wave. The
  // derived dependencies bridge the gap, so c still waits for a.
  expect(planCanvasRunBatches(['a', 'c'], listRunDependencies(['a', 'c'], chain))).toEqual([['a'], ['c']]);
});

test('changes outdate what builds on them', () => {
  const reach = { nodes: shots, edges: chain, startNodeId: 'b', executable: () => true };
  // Up to b means b itself and what comes before it, but not c.
  expect(listReachableCanvasNodes({ ...reach, scope: 'to' })).toEqual(['a', 'b']);
  const outdate = (patch: object): string =>
    markStaleNodes({ nodes: shots, edges: chain, changedNodeId: 'b', scope: nodeChangeScope(patch) })
      .filter(({ stale }) => stale)
      .map(({ id }) => id)
      .join('');
  // A title outdates nothing. A prompt outdates b and what follows, even if the key is there with
  // undefined. Choosing another output outdates only what follows, also when a prompt comes in the
  // same patch.
  expect([{ title: '' }, { prompt: undefined }, { selectedOutputIndex: 1, prompt: '' }].map(outdate)).toEqual([
    '',
    'bc',
    'c',
  ]);
});

test('the newest state of a step stays, whichever way it arrives', () => {
  const known = makeStep('a', { updatedAt: '2' });
  // Each call starts again from the known step, completed at '2'; the arriving one has time '1'
  // unless patched.
  const merge = (patch: Partial<CanvasRunStep>): CanvasRunStep => mergeCanvasRunStep([known], makeStep('a', patch))[0]!;
  // A later time alone doesn't bring a completed step back to running. `toBe` also makes sure that
  // the very same object stays.
  expect(merge({ status: 'running', updatedAt: '3' })).toBe(known);
  // A new attempt wins although its time is older and it is only pending.
  expect(merge({ status: 'pending', attempt: 1 }).attempt).toBe(1);
  expect(merge({ outputPaths: ['x'] })).toBe(known);
  // At equal times the arriving step is taken, whereas the line before shows that an older one
  // isn't.
  expect(merge({ outputPaths: ['x'], updatedAt: '2' }).outputPaths).toEqual(['x']);
});

// A partial step counts as done if it has pictures and as failed if it has none. A step still
// marked as running is shown so only while its product is live; otherwise its pictures make it
// done.
test.each<[Partial<CanvasRunStep>, isLive: boolean, status: string, path: string | undefined]>([
  [{ status: 'partial' }, false, 'failed', undefined],
  [{ status: 'partial', outputPaths: ['x', 'y'], selectedOutputIndices: [1] }, false, 'done', 'y'],
  [{ status: 'running', outputPaths: ['x'] }, false, 'done', 'x'],
  [{ status: 'running', outputPaths: ['x'] }, true, 'running', 'x'],
  [{ status: 'canceled' }, false, 'ready', undefined],
])('a node whose step is %o (live: %s) shows %s and %s', (patch, isLive, status, resultPath) => {
  const shown = deriveDisplayedCanvasNodes({
    nodes: [makeNode('a', 'productShot', { status: 'running' })],
    selectedRunId: 'run',
    selectedQueueStatus: isLive ? 'running' : 'completed',
    persistedSteps: [makeStep('a', patch)],
    liveSteps: [],
  });
  expect(shown).toMatchObject([{ status, resultPath }]);
});

// `own` is the node as it is now, `then` the node as the run's snapshot recorded it. If both name
// the same run, the snapshot was taken after the node's own run, so the product's run is later and
// is shown. Otherwise the node's own results or failure come first, and in the case of a failure
// the run's pictures stay visible beside it, without their cost.
test.each<[string, own: Partial<WorkflowNode>, then: Partial<WorkflowNode>, shown: object]>([
  ['knew', { runId: '1', resultPaths: ['own'] }, { runId: '1' }, { source: 'run', resultPaths: ['made'] }],
  ['did not know', { runId: '2', resultPaths: ['own'] }, { runId: '1' }, { source: 'node', resultPaths: ['own'] }],
  [
    'saw no failure of',
    { runId: '2', status: 'failed' },
    {},
    { source: 'node', status: 'failed', resultPaths: ['made'], chargedPoints: undefined },
  ],
  ['of an older version saw no results of', { resultPaths: ['own'] }, {}, { source: 'node', resultPaths: ['own'] }],
])('beside a run that %s the node’s own one the later of both is shown', (_case, own, then, shown) => {
  const workflowSnapshot = { nodes: [makeNode('a', 'productShot', then)], edges: [], settings: {} as never };
  const state = createCanvasState(createCanvasProps(), createPreferredDraft(createCanvasProps()));
  state.project.workflowNodes = [makeNode('a', 'productShot', own)];
  const stage = {
    ...state,
    queueItems: [createQueueItem('p', 'cup', { activeRunId: 'run' })],
    runs: [createRun('p', 'run', { workflowSnapshot })],
    stepsByRunId: { run: [makeStep('a', { outputPaths: ['made'], chargedPoints: 8 })] },
  };
  expect(deriveDisplayedNodes(stage)).toMatchObject([shown]);
  const selectedQueueItemId = stage.queueItems[0]!.id;
  // A pinned run is shown in all four cases, whatever the node has done since.
  expect(deriveDisplayedNodes({ ...stage, selectedQueueItemId, isRunPinned: true })).toMatchObject([
    { source: 'run', resultPaths: ['made'], chargedPoints: 8 },
  ]);
});

test('a collection shows a whole queue, and the results of a run with their own revisions only', () => {
  const revise = (imagePath: string) => [{ outputIndex: 0, imagePath, enabled: true }] as never;
  // Only p is ticked, yet the collection shows q as well. The node's old picture and its retouched
  // version must both vanish behind the run.
  const nodes = [
    makeNode('queue', 'imageQueue', { queueImagePaths: ['p', 'q'], selectedQueueImagePaths: ['p'] }),
    makeNode('a', 'productShot', { resultPaths: ['old'], manualOverrides: revise('old, retouched') }),
    makeNode('all', 'collection'),
  ];
  const persistedSteps = [makeStep('a', { outputPaths: ['x'], manualOverrides: revise('x, retouched') })];
  const run = { selectedRunId: 'run', selectedQueueStatus: undefined, persistedSteps, liveSteps: [] };
  const edges = [makeEdge('queue.image > all.items'), makeEdge('a.image > all.items')];
  const shown = gatherCollectionImages(deriveDisplayedCanvasNodes({ nodes, ...run }), edges);
  // The run made x, and the step's own revision takes its place. Pictures follow the order of the
  // edges.
  expect(shown.at(-1)?.resultPaths).toEqual(['p', 'q', 'x, retouched']);
});

test('a node takes in ticked products, chosen results and the text before it', () => {
  const nodes = [
    makeNode('queue', 'imageQueue', { queueImagePaths: ['p', 'q'], selectedQueueImagePaths: ['q'] }),
    makeNode('made', 'productShot', { resultPaths: ['x', 'y'], selectedOutputIndices: [1] }),
    makeNode('all', 'collection'),
    makeNode('text', 'promptExtract', { prompt: ' 怎么拍？ ' }),
    makeNode('a', 'productShot', { prompt: '自己的' }),
  ];
  // The collection is also connected to itself, which must neither loop nor give pictures twice.
  const edges = [
    makeEdge('made.image > all.items', 'bundle'),
    makeEdge('all.image > all.items', 'bundle'),
    makeEdge('queue.image > a.sourceImage'),
    makeEdge('all.image > a.sourceImage'),
  ];
  // Of the queue only the ticked q comes through, and of the results only y, which has index 1.
  expect(collectUpstreamImages('a', nodes, edges)).toEqual(['q', 'y']);
  expect(queueImagePathsFeedingNode('a', nodes, edges)).toEqual(['q']);
  // The node's own prompt counts as long as no text is connected. Once one is, it takes over, with
  // the spaces around it removed.
  expect(resolveUpstreamPrompt('a', nodes, edges)).toBe('自己的');
  const withText = [...edges, makeEdge('text.prompt > a.prompt', 'prompt')];
  expect(resolveUpstreamPrompt('a', nodes, withText)).toBe('怎么拍？');
  const answered = nodes.map((node) => (node.id === 'text' ? { ...node, generatedPrompt: ' ' } : node));
  // An extracted text that is blank still counts as the answer: neither the question nor the
  // node's own prompt steps in for it.
  expect(resolveUpstreamPrompt('a', answered, withText)).toBe('');
});

test('the first queue node of an old project takes over its images, and of a newer one never', () => {
  const items = [createQueueItem('p', 'cup')];
  const [first, second] = [
    makeNode('a', 'imageQueue'),
    makeNode('b', 'imageQueue', { queueImagePaths: ['/queue/cup.png'] }),
  ];
  // A missing list marks the old project. The first queue node gets the images of all items and
  // the second an empty list, so no image is queued twice.
  const migrated = migrateLegacyQueueNodes([first, { ...second, queueImagePaths: undefined }], items);
  expect(migrated?.map(({ queueImagePaths }) => queueImagePaths)).toEqual([['/queue/cup.png'], []]);
  // One queue node with a list of its own is enough for null, which means that nothing is to be
  // changed.
  expect(migrateLegacyQueueNodes([first, second], items)).toBeNull();
});

test('a cell of the board shows what was chosen, what there is and what it cost', () => {
  const item = createQueueItem('p', 'cup', { activeRunId: 'run' });
  // Of w, x, y and z the first is dismissed, which leaves three results. Index 2 still counts from
  // the full list, so the chosen picture is y.
  const step = makeStep('a', {
    outputPaths: letters('wxyz'),
    dismissedOutputIndices: [0],
    selectedOutputIndices: [2],
    chargedPoints: 8,
  });
  const [row] = buildProductionBoardRows({
    queueItems: [item],
    nodes: shots,
    stepsByRunId: { run: [step, makeStep('b', { stale: true }), makeStep('c', { status: 'partial' })], older: [] },
    estimatedPointsByNodeId: { a: 12, d: 12 },
    selectedRunIdByQueueItemId: {},
  });
  // The cells follow the order of the nodes; d has no step yet and is waiting.
  expect(row!.cells.map(({ status }) => status)).toEqual(['completed', 'stale', 'partial', 'waiting']);
  expect(row!.cells[0]).toMatchObject({ resultCount: 3, previewPaths: ['y'], estimatedPoints: 12, chargedPoints: 8 });
  expect(row!.cells[3]).toMatchObject({ resultCount: 0, estimatedPoints: 12 });
  // Progress counts two of four although only one cell has the status 'completed'.
  expect(productionBoardProgress(row!)).toEqual({ completed: 2, total: 4 });
});

test.each([
  ['blocked', '积分余额不足。'],
  ['pending', undefined],
] as const)('a product that is %s has nothing at work, and says why', (status, error) => {
  // The product itself is blocked or pending, and there is no run for it, so nothing can really be
  // at work.
  const item = createQueueItem('p', 'cup', { status, error });
  const steps = judgeRunSteps(
    { item, run: undefined, steps: [makeStep('a'), makeStep('b', { status: 'running' })] },
    { nodes: shots, edges: [] },
  );
  // The finished step stays as it is, while the one left as running takes over status and error of
  // its product. Nodes without a step get none: the lengths have to match too.
  expect(steps).toMatchObject([{ status: 'completed' }, { status, error }]);
});
