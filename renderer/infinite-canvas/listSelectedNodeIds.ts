import type { CanvasState } from './CanvasState.ts';

/** What an operation on the selection acts on. */
export function listSelectedNodeIds({ selectedNodeId, selectedNodeIds }: CanvasState): string[] {
  if (selectedNodeIds.length > 0) return selectedNodeIds;
  return selectedNodeId === null ? [] : [selectedNodeId];
}
