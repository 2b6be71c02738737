/*
 * Draws one node of an old project onto a given canvas: pictures are loaded and stretched to the
 * node's size, the rest is drawn as text or as a stroked path. The context is moved and turned
 * first, so that the drawing code can count from 0, 0, and is restored afterwards. Loading makes
 * this asynchronous, so nodes must be awaited in turn to keep their stacking order.
 */
import { loadCanvasImageElement } from '../project/loadCanvasImageElement.ts';

/** What is read of a node of the older, free canvas. */
export type LegacyPersonalCanvasNode = NodePlace &
  (
    | { type: 'image' | 'aiResult'; sourcePath: string }
    | ({ type: 'text'; fontStyle: string; fill: string; align: CanvasTextAlign; text: string } & FontFields)
    | ({ type: 'shape'; shapeType: string; fill?: string } & StrokeFields)
    | ({ type: 'draw' | 'freehand'; points: number[]; compositeOperation: GlobalCompositeOperation } & StrokeFields)
    | ({ type: 'note'; fill: string; text: string } & StrokeFields & FontFields)
    | ({ type: 'connector'; dash?: number[] } & StrokeFields)
  );

interface NodePlace {
  visible: boolean;
  opacity: number;
  x: number;
  y: number;
  width: number;
  height: number;
  /** In degrees, about the node's centre. */
  rotation: number;
}

interface StrokeFields {
  stroke: string;
  strokeWidth: number;
}

interface FontFields {
  fontSize: number;
  fontFamily: string;
}

const noteInk = '#2d2737';
const noteMargin = 12;

/** Draws the node in a frame of its own, from 0, 0 to its width and height. Nodes of unknown types draw nothing. */
export async function drawLegacyCanvasNode(
  context: CanvasRenderingContext2D,
  node: LegacyPersonalCanvasNode,
): Promise<void> {
  const { x, y, width, height, rotation, opacity } = node;
  // Loaded before the context is saved, so that nothing is awaited while it is changed and a
  // failed load leaves it untouched.
  const picture =
    node.type === 'image' || node.type === 'aiResult'
      ? await loadCanvasImageElement(node.sourcePath, '无法读取旧项目中的图片。')
      : null;
  context.save();
  context.globalAlpha = opacity;
  // The origin goes to the centre, turns there and goes back by half the size: a node of 100 by 40
  // at 10, 20 turns about 60, 40.
  context.translate(x + width / 2, y + height / 2);
  context.rotate((rotation * Math.PI) / 180);
  context.translate(-width / 2, -height / 2);
  if (picture) context.drawImage(picture, 0, 0, width, height);
  else drawShape(context, node);
  context.restore();
}

function drawShape(context: CanvasRenderingContext2D, node: LegacyPersonalCanvasNode): void {
  const { width, height } = node;
  if (node.type === 'text') {
    const { fontStyle, fontSize, fontFamily, fill, align, text } = node;
    context.font = `${fontStyle === 'bold' ? 700 : 400} ${fontSize}px ${fontFamily}`;
    context.fillStyle = fill;
    context.textAlign = align;
    // The x is the point the text is aligned to. The y is the baseline, hence one font size below
    // the top; the last argument squeezes text that is wider than the node.
    context.fillText(text, align === 'center' ? width / 2 : align === 'right' ? width : 0, fontSize, width);
    return;
  }
  // Unknown types end here; without this they would reach the last branch, which reads points they
  // may not have.
  if (!isStroked(node)) return;
  context.strokeStyle = node.stroke;
  context.lineWidth = node.strokeWidth;
  context.beginPath();
  if (node.type === 'shape') {
    traceShape(context, node.shapeType, width, height);
    if (node.fill && node.fill !== 'transparent') {
      context.fillStyle = node.fill;
      context.fill();
    }
  } else if (node.type === 'note') {
    context.rect(0, 0, width, height);
    context.fillStyle = node.fill;
    context.fill();
  } else if (node.type === 'connector') {
    context.setLineDash(node.dash ?? []);
    context.moveTo(0, 0);
    context.lineTo(width, height);
  } else {
    context.lineCap = 'round';
    context.lineJoin = 'round';
    context.globalCompositeOperation = node.compositeOperation;
    // The points are a flat list of x and y, and an odd number at the end is ignored. On an empty
    // path the first lineTo only sets the start, so no moveTo is needed.
    for (let index = 0; index + 1 < node.points.length; index += 2) {
      context.lineTo(node.points[index]!, node.points[index + 1]!);
    }
  }
  context.stroke();
  // The text comes after fill and stroke so that it lies on top of both. A note 200 wide leaves it
  // 176.
  if (node.type === 'note') {
    context.fillStyle = noteInk;
    context.font = `${node.fontSize}px ${node.fontFamily}`;
    context.fillText(node.text, noteMargin, node.fontSize + noteMargin, width - 2 * noteMargin);
  }
}

/**
 * A new type with a stroke must be added to this list by hand, or it draws nothing.
 */
const isStroked = (node: LegacyPersonalCanvasNode): node is Extract<LegacyPersonalCanvasNode, StrokeFields> =>
  ['shape', 'draw', 'freehand', 'note', 'connector'].includes(node.type);

/**
 * Only adds to the path that the caller has begun and will paint; an unknown shape becomes a
 * rectangle.
 */
function traceShape(context: CanvasRenderingContext2D, shape: string, width: number, height: number): void {
  if (shape === 'circle') {
    context.ellipse(width / 2, height / 2, width / 2, height / 2, 0, 0, 2 * Math.PI);
  } else if (shape === 'triangle') {
    context.moveTo(width / 2, 0);
    context.lineTo(width, height);
    context.lineTo(0, height);
    context.closePath();
  } else {
    context.rect(0, 0, width, height);
  }
}
