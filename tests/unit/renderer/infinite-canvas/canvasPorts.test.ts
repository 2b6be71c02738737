/*
 * Checks which ports a card shows, how high on the card they sit, and which two ports are joined
 * when one node is put beside another. The descriptors for a kind of node are filtered by what is
 * connected or being dragged, then divided by direction to find the anchors. The functions are
 * called directly, with nodes made on the spot and no canvas behind them.
 */
import { expect, test } from 'vitest';
import {
  canAutoConnect,
  createAutoEdge,
  findAutoConnectPorts,
  isPortVisible,
  nodePortDescriptors,
  portAnchorFraction,
} from '../../../../renderer/infinite-canvas/stage/canvasPorts.ts';
import type { WorkflowNodeKind, WorkflowPortType } from '../../../../shared/records/workflow.ts';
import { makeNode } from './graph.ts';

test.each([
  ['video', [], undefined, ['prompt', 'sourceImage', 'video']],
  ['collection', [], undefined, ['image']],
  ['collection', ['items'], undefined, ['items', 'image']],
  ['collection', [], 'bundle', ['items', 'image']],
  ['collection', [], 'image', ['image']],
] as const)('a %s card with edges into %j shows, while %s is picked, %j', (kind, connected, picked, ids) => {
  const visible = (connectingType?: WorkflowPortType) =>
    nodePortDescriptors(kind).filter((port) => isPortVisible(port, connected, connectingType));
  expect(visible(picked).map(({ id }) => id)).toEqual(ids);
});

test('ports of one direction share the height of the card', () => {
  const ports = nodePortDescriptors('video');
  expect(portAnchorFraction(ports, 'prompt', 'in')).toBeCloseTo(1 / 3);
  // Fractions count within one direction: two inputs share the height at 1/3 and 2/3, while the
  // single output sits at 1/2, whatever the inputs do.
  expect(portAnchorFraction(ports, 'sourceImage', 'in')).toBeCloseTo(2 / 3);
  expect(portAnchorFraction(ports, 'video', 'out')).toBe(0.5);
});

test('a node that is added beside another is connected by the first ports that fit', () => {
  const video = makeNode('film', 'video');
  expect(createAutoEdge(video, makeNode('text', 'promptExtract'), 'left')).toMatchObject({
    fromNodeId: 'text',
    fromPort: 'prompt',
    toNodeId: 'film',
    toPort: 'prompt',
    dataType: 'prompt',
  });
  expect(findAutoConnectPorts('imageQueue', 'video')?.input.id).toBe('sourceImage');
  const sides = (kind: WorkflowNodeKind, newKind: WorkflowNodeKind) =>
    (['left', 'right'] as const).map((side) => canAutoConnect(kind, newKind, side));
  // Left means that the new node feeds the present one, as "text" fed "film" above.
  expect(sides('collection', 'imageQueue')).toEqual([true, false]);
  expect(sides('imageQueue', 'imageQueue')).toEqual([false, false]);
});
