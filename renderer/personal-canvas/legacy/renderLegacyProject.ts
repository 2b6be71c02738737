/*
 * Paints the background and then the visible nodes, in their stored order, onto a new canvas that
 * is handed to the caller.
 */
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import { drawLegacyCanvasNode, type LegacyPersonalCanvasNode } from './drawLegacyCanvasNode.ts';

/** Draws a project of the older, free canvas as one flat picture. */
export async function renderLegacyProject({
  width,
  height,
  background,
  nodes,
}: CanvasProject): Promise<HTMLCanvasElement> {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const context = canvas.getContext('2d');
  if (!context) throw new Error('无法创建旧项目预览。');
  context.fillStyle = background || '#ffffff';
  context.fillRect(0, 0, width, height);
  for (const node of nodes as LegacyPersonalCanvasNode[]) {
    // Awaited one by one, because a picture that loads slowly would otherwise land on top of later
    // nodes.
    if (node.visible) await drawLegacyCanvasNode(context, node);
  }
  return canvas;
}
