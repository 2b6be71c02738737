/*
 * Checks what happens to a retouched picture when it is handed back to the place it came from: the
 * gallery, a node of a workflow or a step of a run. `openRepair` prepares one workflow, one
 * retouch project and a matching source, and its `commit` sends the result with a few changes. A
 * source describes what the user saw, including the revision, so after each successful change the
 * tests have to raise the revision that they state.
 */
import { expect, test } from 'vitest';
import type { CanvasRepairCommitRequest, CanvasRepairSource } from '../../../../shared/records/canvas.ts';
import { createNode, createRun, createStep, createWorkflow } from './canvasRecords.ts';
import { openMemoryLibrary } from './testLibrary.ts';

const works = ['/works/0.png', '/works/1.png'];

/**
 * Node 'a' has two outputs and the source points at the second, index 1. Its revision of 1 holds
 * just until the first change of the workflow.
 */
async function openRepair() {
  const database = await openMemoryLibrary();
  const node = createNode('a', { x: 100, y: 40, width: 200, height: 500, resultPaths: works });
  const workflow = await database.saveCanvasProject('ann', createWorkflow([node, createNode('b')]));
  const retouch = await database.saveCanvasProject('ann', { title: '修图', nodes: [] });
  const source: CanvasRepairSource = {
    kind: 'infiniteCanvas',
    imagePath: works[1]!,
    originalPath: works[1]!,
    naturalWidth: 800,
    naturalHeight: 600,
    title: '杯子',
    projectId: workflow.id,
    nodeId: 'a',
    outputIndex: 1,
    graphRevision: 1,
  };
  // Replaces the source output unless `changes` says otherwise. `source` is replaced as a whole,
  // not merged, so callers spread the prepared one themselves.
  const commit = (changes: Partial<CanvasRepairCommitRequest>) =>
    database.commitCanvasRepairResult('ann', {
      repairProjectId: retouch.id,
      resultPath: '/canvas/repaired.png',
      mode: 'replace',
      source,
      ...changes,
    });
  return { database, workflow, source, commit };
}

test('a retouched gallery picture goes to the end of the gallery, once', async () => {
  const { database, source, commit } = await openRepair();
  await database.addGalleryItem('ann', { imagePath: works[0]!, title: 'x' });
  const gallery = { ...source, kind: 'gallery' as const };
  const { galleryItem, nodeId } = await commit({ mode: 'newNode', source: gallery });
  // The item already in the gallery has position 0, so the new one gets 1. No workflow is
  // involved, hence the empty `nodeId`.
  expect({ galleryItem, nodeId }).toMatchObject({ galleryItem: { title: '杯子 · 修复', sortOrder: 1 }, nodeId: '' });
  // Committing the same result again returns the existing item rather than adding a second.
  expect((await commit({ mode: 'newNode', source: gallery })).galleryItem).toStrictEqual(galleryItem);
  await expect(commit({ source: gallery })).rejects.toThrow('Only workflow results can be replaced.');
});

test('as a new result it stands beside the node that it came from', async () => {
  const { database, workflow, commit } = await openRepair();
  const { nodeId, sourceProject, graphRevision } = await commit({ mode: 'newNode', title: ' 更亮 ' });
  expect(graphRevision).toBe(2);
  expect(sourceProject.workflowNodes).toHaveLength(3);
  // The new node starts at 348, which is the source's x of 100 plus its width of 200 plus a gap of
  // 48, and at the same height. Its size of 260 by 320 doesn't follow the source node, and the
  // title has lost its outer blanks.
  expect(sourceProject.workflowNodes.find(({ id }) => id === nodeId)).toMatchObject({
    kind: 'repairResult',
    title: '更亮',
    x: 348,
    y: 40,
    width: 260,
    height: 320,
    status: 'done',
    resultPaths: ['/canvas/repaired.png'],
  });
  expect(database.listGalleryItems('ann')).toHaveLength(1);
  // The new node raised the workflow to revision 2. An editor that still holds revision 1 is
  // refused here; otherwise its save would wipe out the result.
  const stale = database.saveCanvasProject('ann', { ...createWorkflow([]), id: workflow.id, graphRevision: 1 });
  await expect(stale).rejects.toThrow('画布已在其他位置更新');
});

test('in place of an output it can be switched off, on, and taken back', async () => {
  const { database, source, commit } = await openRepair();
  const first = await commit({});
  const readOverrides = () => database.getCanvasProject('ann', source.projectId!)!.workflowNodes[0]!.manualOverrides;
  expect(readOverrides()).toMatchObject([{ outputIndex: 1, enabled: true, graphRevision: 2 }]);
  // After the replacement the node shows the repaired picture, so a source that is to be accepted
  // has to name that one. The commit below has the right revision but still names the generated
  // picture, and is refused for that reason.
  const shown = { ...source, imagePath: '/canvas/repaired.png', graphRevision: first.graphRevision };
  await expect(commit({ source: { ...source, graphRevision: 2 } })).rejects.toThrow(
    'The displayed source image changed',
  );

  await database.setCanvasManualRevisionEnabled('ann', { source: shown, enabled: false });
  expect(readOverrides()).toMatchObject([{ enabled: false, graphRevision: 3 }]);
  // The revision is switched off at this point and the generated picture is shown again, so the
  // unchanged `source` path fits. Switching off made it revision 3.
  await database.restoreCanvasGeneratedResult('ann', { source: { ...source, graphRevision: 3 } });
  expect(readOverrides()).toEqual([]);
});

test('an output of a run keeps its revision in the run', async () => {
  const { database, workflow, source, commit } = await openRepair();
  // The run carries its own copy of the graph, and node 'a' has to be in it for the source to
  // hold.
  const workflowSnapshot = { nodes: workflow.workflowNodes, edges: [], settings: workflow.workflowSettings };
  await database.upsertCanvasWorkflowRun(createRun(workflow.id, 'run', { workflowSnapshot }));
  await database.upsertCanvasRunStep(createStep('run', 'a', { outputPaths: works }));
  const ofRun = { ...source, runId: 'run', stepId: 'run-a' };
  const { sourceProject } = await commit({ source: ofRun });
  // The override is written to the step and must not appear at the node, although the revision of
  // the project still rises to 2.
  expect(sourceProject.workflowNodes[0]).not.toHaveProperty('manualOverrides');
  const shown = { ...ofRun, imagePath: '/canvas/repaired.png', graphRevision: 2 };
  const { step } = await database.setCanvasManualRevisionEnabled('ann', { source: shown, enabled: false });
  expect(step?.manualOverrides).toMatchObject([{ outputIndex: 1, enabled: false }]);
  await database.restoreCanvasGeneratedResult('ann', { source: { ...ofRun, graphRevision: 3 } });
  // A step without overrides lacks the property altogether, whereas a node keeps an empty list.
  expect(database.listCanvasRunSteps('run')[0]).not.toHaveProperty('manualOverrides');
});

// Each case spoils one part of a source that would otherwise be accepted. Index 1.5 is no index at
// all, while 2 is a valid number but lies past the two outputs. 'run' and 'step' were never
// stored.
test.each<[change: Partial<CanvasRepairSource>, message: string]>([
  [{ nodeId: undefined }, 'Canvas repair source is incomplete.'],
  [{ projectId: 'other' }, 'Source canvas project not found.'],
  [{ graphRevision: 7 }, 'The source workflow changed.'],
  [{ nodeId: 'gone' }, 'Source workflow node not found.'],
  [{ outputIndex: 1.5 }, 'Invalid workflow output index.'],
  [{ outputIndex: 2 }, 'The generated source image changed'],
  [{ runId: 'run' }, 'Run and step identifiers must be provided together.'],
  [{ runId: 'run', stepId: 'step' }, 'Source workflow run is no longer valid.'],
])('nothing is written for a source that no longer holds: %o', async (change, message) => {
  const { database, source, commit } = await openRepair();
  // Read after the preparation, which writes too, so that the comparison covers the refused commit
  // alone.
  const { writeCount } = database;
  await expect(commit({ source: { ...source, ...change } })).rejects.toThrow(message);
  expect(database.writeCount).toBe(writeCount);
});
