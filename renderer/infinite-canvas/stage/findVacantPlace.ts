import {
  type CanvasPoint,
  findVacantInfiniteCanvasPosition,
} from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import type { CanvasState } from '../CanvasState.ts';
import { getFinishedNodeCardSize } from '../nodes/getInfiniteNodeCardSize.ts';
import { derivePlacedNodes } from './stageNodes.ts';

/** The first free place from the origin on. Cards are larger than their nodes say, and would cover each other. */
export const findVacantPlace = (state: CanvasState, node: WorkflowNode, origin: CanvasPoint): CanvasPoint =>
  findVacantInfiniteCanvasPosition(derivePlacedNodes(state).map(measureAsCard), measureAsCard(node), origin);

const measureAsCard = (node: WorkflowNode): WorkflowNode => ({ ...node, ...getFinishedNodeCardSize(node) });
