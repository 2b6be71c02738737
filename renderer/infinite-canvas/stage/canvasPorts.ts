import {
  areInfiniteCanvasPortsCompatible,
  getInfiniteCanvasNodePorts,
} from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import type {
  WorkflowEdge,
  WorkflowNode,
  WorkflowNodeKind,
  WorkflowPortId,
  WorkflowPortType,
} from '../../../shared/records/workflow.ts';
import { createId } from '../../utils/createId.ts';

/** One port of a node kind. An input that is not `multiple` takes one edge. */
export interface CanvasPort {
  id: WorkflowPortId;
  label: string;
  direction: 'in' | 'out';
  dataType: WorkflowPortType;
  required: boolean;
  multiple: boolean;
}

export type NodeSide = 'left' | 'right';

const knownPorts = new Map<WorkflowNodeKind, readonly CanvasPort[]>();

/** The same list each time: every edge that moves asks for it. */
export function nodePortDescriptors(kind: WorkflowNodeKind): readonly CanvasPort[] {
  const ports =
    knownPorts.get(kind) ??
    getInfiniteCanvasNodePorts(kind).map(({ type, required = false, multiple = false, ...port }) => ({
      ...port,
      dataType: type,
      required,
      multiple,
    }));
  knownPorts.set(kind, ports);
  return ports;
}

/** Rarely used inputs appear only where they are connected, or where the output that was picked can go. */
export const isPortVisible = (
  { id, direction, dataType, required }: CanvasPort,
  connectedInputPorts: readonly string[],
  connectingType: WorkflowPortType | null | undefined,
): boolean =>
  direction === 'out' ||
  required ||
  dataType === 'image' ||
  dataType === 'prompt' ||
  connectedInputPorts.includes(id) ||
  dataType === connectingType;

/** How far down the card's edge a port sits; the ports of one direction share the height evenly. */
export function portAnchorFraction(
  visiblePorts: readonly CanvasPort[],
  portId: string,
  direction: CanvasPort['direction'],
): number {
  const ports = visiblePorts.filter((port) => port.direction === direction);
  if (ports.length <= 1) return 0.5;
  const index = ports.findIndex(({ id }) => id === portId);
  return (Math.max(0, index) + 1) / (ports.length + 1);
}

/** The ports by which an edge can lead from one kind to another; required inputs come first. */
export function findAutoConnectPorts(
  fromKind: WorkflowNodeKind,
  toKind: WorkflowNodeKind,
): { output: CanvasPort; input: CanvasPort } | null {
  const inputs = nodePortDescriptors(toKind)
    .filter(({ direction }) => direction === 'in')
    .toSorted((a, b) => Number(b.required) - Number(a.required));
  for (const output of nodePortDescriptors(fromKind)) {
    if (output.direction === 'in') continue;
    const input = inputs.find(({ dataType }) => areInfiniteCanvasPortsCompatible(output.dataType, dataType));
    if (input) return { output, input };
  }
  return null;
}

/** Whether a new node of this kind can be connected when it is added on that side. */
export const canAutoConnect = (nodeKind: WorkflowNodeKind, newKind: WorkflowNodeKind, side: NodeSide): boolean =>
  (side === 'right' ? findAutoConnectPorts(nodeKind, newKind) : findAutoConnectPorts(newKind, nodeKind)) !== null;

export function createAutoEdge(node: WorkflowNode, newNode: WorkflowNode, side: NodeSide): WorkflowEdge | null {
  const [from, to] = side === 'right' ? [node, newNode] : [newNode, node];
  const ports = findAutoConnectPorts(from.kind, to.kind);
  return ports && createEdge(from.id, ports.output, to.id, ports.input.id);
}

export const createEdge = (
  fromNodeId: string,
  { id: fromPort, dataType }: Pick<CanvasPort, 'id' | 'dataType'>,
  toNodeId: string,
  toPort: WorkflowPortId,
): WorkflowEdge => ({ id: createId(), fromNodeId, fromPort, toNodeId, toPort, dataType });
