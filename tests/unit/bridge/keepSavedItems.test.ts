/*
 * Runs the api, the layer that leaves out unchanged items, and the real save handler over a
 * database in memory. `invoke` stands in for the channel between the processes and notes how much
 * each request carries. After each change the stored project is compared with the one the api
 * returned, so a short request must still lead to a complete project.
 */
import { expect, test } from 'vitest';
import { createLensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import { keepSavedItems } from '../../../bridge/keepSavedItems.ts';
import { createCanvasHandlers } from '../../../main/handlers/canvasHandlers.ts';
import type { CanvasProjectSaveRequest } from '../../../shared/records/canvas.ts';
import { makeEdge, makeNode } from '../renderer/infinite-canvas/graph.ts';
import { openMemoryLibrary } from '../main/library/testLibrary.ts';

test('a save sends what has changed, and everything when somebody else has changed the project', async () => {
  const database = await openMemoryLibrary();
  const handlers = createCanvasHandlers({
    database,
    canvasAssetService: { saveThumbnail: async () => undefined },
    cloudWork: { queueCloudLibrarySync: () => {} },
  } as never);
  const sent: string[] = [];
  const api = createLensmoraApi(
    keepSavedItems({
      platform: 'linux',
      async invoke(_channel, ...args) {
        // Copies the arguments as JSON, and the answer likewise, so the two sides share no objects
        // and cannot notice a change through a common reference.
        const [request, kept] = JSON.parse(JSON.stringify(args)) as [CanvasProjectSaveRequest, never];
        sent.push(`${request.workflowNodes?.length} nodes, ${request.workflowEdges?.length} edges`);
        const answer = await handlers['canvas:save-project']({ userId: 'ann' } as never, request, kept);
        return JSON.parse(JSON.stringify(answer)) as unknown;
      },
      on: () => () => {},
      getPathForFile: () => '',
    }),
  );
  const nodes = [makeNode('queue', 'imageQueue'), makeNode('shot', 'productShot')];
  let project = await api.saveCanvasProject({
    canvasKind: 'infinite',
    title: '杯子',
    nodes: [],
    workflowNodes: nodes,
    workflowEdges: [makeEdge('queue.image > shot.sourceImage')],
  });
  // Passes the whole project every time, as a caller would. Leaving out what is unchanged is the
  // work of the layer below.
  const save = async (change: Partial<CanvasProjectSaveRequest>): Promise<void> => {
    project = await api.saveCanvasProject({ ...project, ...change });
    expect(database.getCanvasProject('ann', project.id)).toEqual(project);
  };
  await save({ workflowNodes: [nodes[0]!, { ...nodes[1]!, x: 8 }] });
  // One node is new and the other two swap places. Only the new one is sent, but the order has to
  // arrive as well.
  await save({ workflowNodes: [makeNode('video', 'video'), ...project.workflowNodes.toReversed()] });
  // Drops the new node and the edge. Removing needs no items, so the request carries none.
  await save({ workflowNodes: project.workflowNodes.slice(1), workflowEdges: [] });
  await save({ title: '茶杯' });
  // Changes the project without the api, so what it remembers of the last save is out of date.
  await database.updateCanvasWorkflowSettings('ann', project.id, { maxParallelNodes: 4 });
  await save({ title: '杯子' });
  // Six saves make seven requests. The last save first sends 0 nodes as usual, is not accepted
  // because the project has changed meanwhile, and then sends both remaining nodes in full.
  expect(sent).toEqual([
    '2 nodes, 1 edges',
    '1 nodes, 0 edges',
    '1 nodes, 0 edges',
    '0 nodes, 0 edges',
    '0 nodes, 0 edges',
    '0 nodes, 0 edges',
    '2 nodes, 0 edges',
  ]);
});
