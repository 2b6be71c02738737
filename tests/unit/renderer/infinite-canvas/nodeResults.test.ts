/*
 * Follows generated pictures from a node's results to what the next node receives. Some tests run
 * the canvas workspace against an in-memory library through the real handlers, so a choice goes
 * from the renderer to the database and back. The others call the choosing rule directly on plain
 * nodes and apply its patches until nothing changes. A node's own choices and those of a run are
 * stored in different places, which several tests depend on.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createCanvasHandlers } from '../../../../main/handlers/canvasHandlers.ts';
import type { RequestContext } from '../../../../main/handlers/IpcHandlers.ts';
import { createCanvasWorkspace } from '../../../../renderer/infinite-canvas/createCanvasWorkspace.ts';
import { buildCanvasCandidateSet } from '../../../../renderer/infinite-canvas/nodes/buildCanvasCandidateSet.ts';
import { findDisplayedNode } from '../../../../renderer/infinite-canvas/runs/displayedNodes.ts';
import { chooseResults } from '../../../../renderer/infinite-canvas/runs/chooseResults.ts';
import { addResultsToNode } from '../../../../renderer/infinite-canvas/runs/localNodeRuns.ts';
import type { CanvasRepairSource } from '../../../../shared/records/canvas.ts';
import type { GalleryItem } from '../../../../shared/records/library.ts';
import type { WorkflowNode } from '../../../../shared/records/workflow.ts';
import { createCanvasProps } from '../../../doubles/createCanvasProps.ts';
import { createScriptedBridge } from '../../../doubles/createScriptedBridge.ts';
import { createQueueItem, createRun, createStep, createWorkflow } from '../../main/library/canvasRecords.ts';
import { openMemoryLibrary } from '../../main/library/testLibrary.ts';
import { makeNode } from './graph.ts';

const outputs = ['/made/0.png', '/made/1.png', '/made/2.png'];
const ann = { userId: 'ann' } as RequestContext;

// Stubbed before each test and removed after it, so that no other test sees this window.
beforeEach(() => vi.stubGlobal('window', { lensmora: { toFileUrl: (path: string) => `media:${path}` } }));
afterEach(() => vi.unstubAllGlobals());

/** A saved workflow a → b that is open in the canvas, over a real library. */
async function openResults(fields: Partial<WorkflowNode> = {}) {
  const database = await openMemoryLibrary();
  // The handlers get just a database and a cloud queue that does nothing, hence the cast.
  const handlers = createCanvasHandlers({ database, cloudWork: { queueCloudLibrarySync: () => {} } } as never);
  const nodes = [makeNode('a', 'productShot', { resultPath: outputs[0], resultPaths: outputs, ...fields })];
  const request = createWorkflow([...nodes, makeNode('b', 'productShot')], ['a>b']);
  const project = await database.saveCanvasProject('ann', request);
  const gallery: GalleryItem[] = [];
  const repaired: CanvasRepairSource[] = [];
  const props = createCanvasProps({
    galleryItems: gallery,
    // Pushes into the same array that is passed as galleryItems, so that a later add can find the
    // item.
    onGalleryItemAdded: (item) => void gallery.push(item),
    onOpenRepair: (source) => void repaired.push(source),
  });
  // Records are cloned on their way out of the library, as they would be between processes.
  // Otherwise a change in the canvas could alter the stored object, and a test would pass without
  // anything having been saved.
  const { api } = createScriptedBridge({
    listCanvasProjects: async () => [],
    getCanvasProject: async (id) => structuredClone(database.getCanvasProject('ann', id)),
    listCanvasQueue: async () => [createQueueItem(project.id, 'cup', { activeRunId: 'run' })],
    getCanvasRunnerState: async () => null as never,
    listCanvasRunSteps: async (runId) => structuredClone(database.listCanvasRunSteps(runId)),
    saveCanvasProject: async (change) => structuredClone(await handlers['canvas:save-project'](ann, change)),
    addGalleryItem: async (item) => database.addGalleryItem('ann', item),
    selectCanvasRunStepOutput: async (change) => handlers['canvas:select-run-step-output'](ann, change),
    dismissCanvasRunStepOutput: async (change) => handlers['canvas:dismiss-run-step-output'](ann, change),
    setCanvasManualRevisionEnabled: async (change) => handlers['canvas:set-manual-revision-enabled'](ann, change),
    restoreCanvasGeneratedResult: async (change) => handlers['canvas:restore-generated-result'](ann, change),
  });
  const canvas = createCanvasWorkspace(api, props);
  await canvas.projects.openInfiniteCanvasProject(project.id);
  // Looks the node up anew on each call, because a change may put another object into the store.
  const readNode = (id = 'a') => canvas.store.get().project.workflowNodes.find((node) => node.id === id)!;

  /** The same nodes with the results of a run over them. */
  async function showRun(): Promise<void> {
    // Run and step go into the library first, and then the store gets the same step. Both sides
    // have to know it, since choices are shown from the store but written by the handlers.
    const workflowSnapshot = { nodes: project.workflowNodes, edges: project.workflowEdges, settings: {} as never };
    await database.upsertCanvasWorkflowRun(createRun(project.id, 'run', { workflowSnapshot }));
    await database.upsertCanvasRunStep(createStep('run', 'a', { outputPaths: outputs, status: 'completed' }));
    canvas.store.set({
      queueItems: [createQueueItem(project.id, 'cup', { activeRunId: 'run' })],
      stepsByRunId: { run: database.listCanvasRunSteps('run') },
    });
  }
  return { ...canvas, database, projectId: project.id, gallery, repaired, readNode, showRun };
}

test('an old node has chosen nothing; a choice passes on what is ticked and outdates what is behind', async () => {
  const { nodes, readNode, store } = await openResults();
  await nodes.toggleCandidateOutput('a', 2);
  await nodes.toggleCandidateOutput('a', 0);
  // The indices are sorted, though 2 was ticked first, and the single index is the first of them.
  expect(readNode()).toMatchObject({ selectedOutputIndex: 0, selectedOutputIndices: [0, 2] });
  expect([readNode().stale, readNode('b').stale]).toEqual([undefined, true]);
  await nodes.toggleCandidateOutput('a', 0);
  await nodes.toggleCandidateOutput('a', 2);
  // An empty list is a choice of nothing and differs from undefined, where nobody has chosen yet.
  expect(readNode().selectedOutputIndices).toEqual([]);
  expect(store.get().statusMessage).toBe('已取消全部结果选择；下游暂时不会接收图片。');
});

// Output 1 is taken off each time. An explicit list just loses it, while a single index that
// pointed to it moves to the first output left. An index elsewhere stays, and a node without a
// choice still has none.
test.each<[before: Partial<WorkflowNode>, selected: number[] | undefined]>([
  [{ selectedOutputIndices: [1] }, []],
  [{ selectedOutputIndex: 1 }, [0]],
  [{ selectedOutputIndex: 2 }, [2]],
  [{}, undefined],
])('after an output was taken off a node with %o, %o is chosen', async (before, selected) => {
  const { nodes, readNode } = await openResults(before);
  await nodes.dismissCandidateOutput('a', 1);
  expect(readNode().dismissedOutputIndices).toEqual([1]);
  expect(readNode().selectedOutputIndices).toEqual(selected);
});

test('what was chosen among a node’s own results hides none of a run, nor the first of a copied project', async () => {
  const choices: Partial<WorkflowNode> = {
    selectedOutputIndices: [2],
    dismissedOutputIndices: [0],
    manualOverrides: [{ outputIndex: 0, imagePath: '/retouched.png', enabled: true }] as never,
  };
  // Each of these choices would show if it leaked into the run: output 0 would be missing or
  // retouched.
  const { store, showRun } = await openResults(choices);
  await showRun();
  const { candidates } = findDisplayedNode(store.get(), 'a')!.candidateSet;
  expect(candidates.map(({ displayPath }) => displayPath)).toEqual(outputs);
  // The copy has the choices but no pictures. Its first new result gets index 0, which the old
  // choices had dismissed and overridden, and must still be shown and selected.
  const copy = makeNode('a', 'productShot', choices);
  const made = { ...copy, ...addResultsToNode(copy, { resultPaths: ['/new.png'] }) };
  expect(buildCanvasCandidateSet(made).candidates).toMatchObject([{ displayPath: '/new.png', selected: true }]);
});

/** Three pictures of a cup and one of a vase. The cup in the garden is passed on. */
const shelf = makeNode('a', 'productShot', {
  resultPaths: ['/0.png', '/1.png', '/2.png', '/3.png'],
  resultProducts: { '0.png': 'cup', '1.png': 'cup', '2.png': 'vase', '3.png': 'cup' },
  resultWishes: { '0.png': 'cup, garden', '1.png': 'cup, table', '2.png': 'vase, table', '3.png': 'cup, table' },
  selectedOutputIndices: [0],
  passedResults: ['0.png'],
});
/**
 * The product is what stands before the first comma: 'cup, table' asks for a 'cup'.
 */
const ask = (...wishes: string[]) => wishes.map((wish) => ({ wish, product: wish.split(',')[0] }));

// Wishes, products and ticks are kept by file name, but the expected values are indices. For 'cup,
// table' both 1.png and 3.png fit; one picture was passed on before, so only the first, index 1,
// is. When nothing fits, as with 'cup, beach', the old choice stays, but only while its product is
// still asked for. With areApart, each product keeps a picture of its own, and so the cup at 0
// stays behind the vase at 2.
test.each<[what: string, asked: string[], fields: Partial<WorkflowNode>, passed: number[], areApart?: boolean]>([
  ['what was made for what is asked now', ['cup, table'], {}, [1]],
  ['what was ticked for it', ['cup, table'], { resultChoices: { 'cup, table': ['3.png'] } }, [3]],
  ['nothing, where all was unticked', ['cup, table'], { resultChoices: { 'cup, table': [] } }, []],
  [
    'another one, where that was taken off',
    ['cup, table'],
    { resultChoices: { 'cup, table': ['1.png'] }, dismissedOutputIndices: [1] },
    [3],
  ],
  ['what it did, until something is made', ['cup, beach'], {}, [0]],
  ['nothing of a product that has left', ['vase, table'], {}, [2]],
  ['the first of several products', ['vase, table', 'cup, table'], {}, [2]],
  ['the one that was ticked last', ['vase, table', 'cup, table'], { productsTogether: ['cup'] }, [1]],
  [
    'the products that are ticked together',
    ['vase, table', 'cup, table'],
    { productsTogether: ['cup', 'vase'] },
    [1, 2],
  ],
  [
    'also another one in the place of the first',
    ['vase, table', 'lamp, table'],
    { productsTogether: ['cup', 'vase'] },
    [2],
  ],
  ['something of each product, once they are apart', ['cup, table', 'vase, table'], {}, [1, 2], true],
  ['what it did for the others', ['vase, table'], {}, [2, 0], true],
  ['what an earlier version has ticked', ['vase, table'], { passedResults: undefined }, [0]],
])('a card passes on %s', (_, asked, fields, passed, areApart = false) => {
  const node = { ...shelf, ...fields };
  const choice = chooseResults(node, ask(...asked), areApart);
  // Where the rule returns no change, the spread adds nothing and the ticks of the node itself are
  // compared.
  expect({ ...node, ...choice }.selectedOutputIndices).toEqual(passed);
});

/** The shelf, its ticks set by hand, and what the rule makes of them. */
function fillShelf(fields: Partial<WorkflowNode> = {}) {
  let node: WorkflowNode = { ...shelf, ...fields };
  const settle = (...wishes: string[]): number[] | undefined => {
    // Applies each change and asks again until the rule has none left, so the result is a state
    // that the rule leaves alone. A rule that went back and forth between two states would never
    // end here.
    for (let change; (change = chooseResults(node, ask(...wishes), false));) node = { ...node, ...change };
    return node.selectedOutputIndices;
  };
  // Sets the ticks alone and leaves passedResults as it was. The rule can tell from the difference
  // that someone else has ticked.
  const tick = (...indices: number[]): void => void (node = { ...node, selectedOutputIndices: indices });
  const add = (name: string, wish: string): void => {
    const made = {
      resultPaths: [`/${name}`],
      resultProducts: { [name]: wish.split(',')[0]! },
      resultWishes: { [name]: wish },
    };
    // The patch adds to the results, so 4.png gets index 4 behind the four on the shelf.
    node = { ...node, ...addResultsToNode(node, made) };
  };
  return { settle, tick, add };
}

test('ticks count for what is asked when they are set, by hand or on a computer with an earlier version', () => {
  const { settle, tick } = fillShelf();
  // Makes 'cup, table' the current wish, so that the tick on the next line is counted for it.
  settle('cup, table');
  tick(3);
  expect(settle('cup, table')).toEqual([3]);
  expect(settle('cup, garden')).toEqual([0]);
  tick(1);
  // Picture 1 was made for the table, but a tick by hand outweighs what a picture was made for.
  expect(settle('cup, garden')).toEqual([1]);
  expect(settle('cup, table')).toEqual([1]); // the newer tick counts there, too
  tick(1, 2);
  expect(settle('cup, table')).toEqual([1, 2]); // a vase that isn't asked for
  expect(settle('cup, garden')).toEqual([1]);
  expect(settle('cup, table')).toEqual([1]); // it doesn't come back by itself
});

test('a correction is passed on with as many pictures as were chosen before it', () => {
  const { settle, tick, add } = fillShelf();
  settle('cup, table');
  tick(1, 3);
  settle('cup, table');
  // Only one picture was made for the garden, so one is passed on, though two are still wanted.
  // The beach gets two again below.
  expect(settle('cup, garden')).toEqual([0]);
  for (const name of ['4.png', '5.png']) add(name, 'cup, beach');
  expect(settle('cup, beach')).toEqual([4, 5]);
  expect(settle('cup, table')).toEqual([1, 3]);
});

test('a new picture is passed on though the words have gone on meanwhile, and gives way once they are back', () => {
  const { settle, add } = fillShelf();
  // Nothing was made for the half-typed wish, so the old choice stays.
  expect(settle('cup, bea')).toEqual([0]);
  add('4.png', 'cup, beach');
  // No picture has exactly these words. The new one is passed on because it arrived since the last
  // choice, and it yields as soon as a wish has a picture of its own, as the garden does.
  expect(settle('cup, beach at n')).toEqual([4]);
  expect(settle('cup, garden')).toEqual([0]);
});

// All ticks are gone in each case, and what matters is why. A dismissed picture leaves a gap that
// the next one may fill, whereas unticking means that nothing is wanted for this wish. Without
// passedResults, the dismissed index is the only sign of the difference.
test.each([
  ['taken off', { passedResults: ['3.png'], dismissedOutputIndices: [3] }, [4]],
  ['taken off with an earlier version', { passedResults: undefined, dismissedOutputIndices: [3] }, [4]],
  ['unticked with an earlier version', { passedResults: undefined }, []],
])('what is made next, after all was %s, is passed on if another one is wanted', (_, fields, next) => {
  const { settle, add } = fillShelf({ selectedOutputIndices: [], ...fields });
  // Pictures 1 and 3 would fit, but the rule doesn't bring older ones back by itself.
  expect(settle('cup, table')).toEqual([]);
  add('4.png', 'cup, table');
  expect(settle('cup, table')).toEqual(next);
  add('5.png', 'cup, beach');
  // Having unticked all for one wish doesn't count for another.
  expect(settle('cup, beach')).toEqual([5]);
});

test('two pictures that came out alike are one file, and ticked together', () => {
  const { settle, tick } = fillShelf({ resultPaths: ['/0.png', '/1.png', '/1.png'] });
  expect(settle('cup, table')).toEqual([1]);
  tick(2);
  // Indices 1 and 2 share a file name, so a choice stored by name can't tell them apart. The tick
  // must still stay at 2 and not jump to the first match.
  expect(settle('cup, table')).toEqual([2]);
});

test('choices in a run are stored one after another, however fast they come', async () => {
  const { nodes, database, showRun, store, readNode } = await openResults();
  await showRun();
  // All three start before any has finished. In order they give [0], then [0, 2], then [2] with 0
  // dismissed; if each began from the same old step, the last one stored would wipe out the
  // others.
  await Promise.all([
    nodes.toggleCandidateOutput('a', 0),
    nodes.toggleCandidateOutput('a', 2),
    nodes.dismissCandidateOutput('a', 0),
  ]);
  const stored = { selectedOutputIndices: [2], dismissedOutputIndices: [0] };
  expect(database.listCanvasRunSteps('run')[0]).toMatchObject(stored);
  expect(store.get().stepsByRunId.run![0]).toMatchObject(stored);
  expect(store.get().pendingCandidateKey).toBeNull();
  // While a run is shown, choices belong to its step, and the node's own stay untouched.
  expect(readNode().selectedOutputIndices).toBeUndefined();
});

test('a retouched picture is switched off and taken back without losing unsaved edits', async () => {
  const { nodes, projects, editing, database, projectId, readNode, store, repaired } = await openResults();
  await nodes.openCanvasRepair('a', 1);
  const [source] = repaired;
  expect(source).toMatchObject({ projectId, nodeId: 'a', outputIndex: 1, imagePath: outputs[1], graphRevision: 1 });
  // The repair needs a project of its own, whose id the commit refers to.
  const { id: repairProjectId } = await database.saveCanvasProject('ann', { title: 'x', nodes: [] });
  const repair = { repairProjectId, resultPath: '/retouched.png', mode: 'replace' as const, source: source! };
  await database.commitCanvasRepairResult('ann', repair);
  // The commit went straight to the library, so the canvas has to load the project again to see
  // the retouched picture.
  await projects.openInfiniteCanvasProject(projectId);

  // This edit exists only in the canvas. The two calls below change the stored project, and taking
  // over their answer as a whole would lose the prompt.
  editing.patchCanvasNode('b', { prompt: '还没保存' });
  await nodes.setManualRevisionEnabled('a', 1, false);
  expect(readNode().manualOverrides).toMatchObject([{ outputIndex: 1, enabled: false }]);
  // Switched off still counts as present; only restoring removes the override.
  expect(nodes.nodeHasManualOverride('a', 1)).toBe(true);
  await nodes.restoreGeneratedResult('a', 1);
  expect(store.get().statusMessage).toBe('已恢复原生成结果，修复文件仍保留在 AI修图版本中。');
  expect(nodes.nodeHasManualOverride('a', 1)).toBe(false);
  expect(readNode('b').prompt).toBe('还没保存');
  // The edit of b is still unsaved, so storing the override mustn't mark the project as saved.
  expect(store.get().dirty).toBe(true);
});

test('a result is added to the gallery once', async () => {
  const { nodes, gallery, store } = await openResults();
  const node = findDisplayedNode(store.get(), 'a')!;
  await nodes.addCanvasResultToGallery(node, 1);
  // Called again on purpose: the second call has to find the item by itself and only report it.
  await nodes.addCanvasResultToGallery(node, 1);
  expect(gallery).toMatchObject([{ imagePath: outputs[1], title: 'a', mediaType: 'image' }]);
  expect(store.get().statusMessage).toBe('这张图片已经在个人图库中。');
});
