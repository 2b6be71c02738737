/*
 * Rebuilds the editor's layers from the nodes of a project, the way back from
 * documentToProjectNodes. The stored `type` picks a reader for each kind, and all readers build on
 * the same common fields. Values that a node may lack get a default here, so the editor finds them
 * set.
 */
import { defaultImageAdjustments } from '../engine/adjustments/defaultImageAdjustments.ts';
import type {
  AdjustmentLayer,
  ImageLayer,
  PersonalCanvasLayer,
  RasterLayer,
  TextLayer,
} from '../engine/document/PersonalCanvasDocument.ts';
import { clonePerspective } from '../engine/geometry/perspective.ts';
import { pickTextStyle } from '../engine/document/textStyles.ts';
import { copyTile } from './documentToProjectNodes.ts';
import { fromPersistedSelection } from './persistedSelection.ts';
import type { AdjustmentNode, CommonNodeFields, ImageNode, RasterNode, TextNode } from './PersonalCanvasNode.ts';

/** Null for a node of another kind, as older projects have them. */
export function nodeToLayer(node: unknown): PersonalCanvasLayer | null {
  // The cast checks nothing at run time; the optional chaining below is what lets null and
  // undefined end in null.
  const stored = node as RasterNode | TextNode | ImageNode | AdjustmentNode | null;
  if (stored?.type === 'rasterLayer') return rasterNodeToLayer(stored);
  if (stored?.type === 'text') return textNodeToLayer(stored);
  if (stored?.type === 'image') return imageNodeToLayer(stored);
  if (stored?.type === 'adjustmentLayer') return adjustmentNodeToLayer(stored);
  return null;
}

/**
 * The time of creation isn't stored, so each layer read back has 0. A missing maskEnabled means
 * that the mask is in force.
 */
const readCommonFields = (node: CommonNodeFields) => ({
  id: node.id,
  name: node.name,
  visible: node.visible,
  opacity: node.opacity,
  blendMode: node.blendMode ?? ('normal' as const),
  locked: node.locked,
  mask: fromPersistedSelection(node.mask),
  maskEnabled: node.maskEnabled ?? true,
  createdAt: 0,
});

/**
 * Only text and image layers take their place from the node. For the other kinds the stored place
 * is just the document's area.
 */
const readPlace = ({ x, y, width, height, rotation }: CommonNodeFields) => ({ x, y, width, height, rotation });

/**
 * The original is locked whatever its node says, which is why `locked` comes after the common
 * fields. tilePaths is derived from the tiles and has the same order.
 */
export function rasterNodeToLayer(node: RasterNode): RasterLayer {
  const { role, sourcePath: imagePath, tiles = [], carried } = node;
  return {
    ...readCommonFields(node),
    kind: 'raster',
    role,
    locked: role === 'original' || node.locked,
    ...(carried && { carried }),
    imagePath,
    tilePaths: tiles.map((tile) => tile.imagePath),
    tiles: tiles.map(copyTile),
  };
}

export function textNodeToLayer(node: TextNode): TextLayer {
  return { ...readCommonFields(node), kind: 'text', role: 'text', ...readPlace(node), ...pickTextStyle(node) };
}

/**
 * Nodes without flips are read as not flipped, and without a perspective the layer doesn't get
 * that key at all.
 */
export function imageNodeToLayer(node: ImageNode): ImageLayer {
  const { sourcePath, naturalWidth, naturalHeight, flipX = false, flipY = false } = node;
  const perspective = clonePerspective(node.perspective);
  return {
    ...readCommonFields(node),
    kind: 'image',
    role: 'overlay',
    ...readPlace(node),
    sourcePath,
    naturalWidth,
    naturalHeight,
    flipX,
    flipY,
    ...(perspective && { perspective }),
  };
}

/**
 * The role isn't stored but follows from the selection: with one the adjustment is local, without
 * one global. Stored adjustments lie over the defaults, so a node that has only some of them still
 * gives a full set.
 */
export function adjustmentNodeToLayer(node: AdjustmentNode): AdjustmentLayer {
  const selection = fromPersistedSelection(node.selection);
  return {
    ...readCommonFields(node),
    kind: 'adjustment',
    role: selection ? 'local' : 'global',
    adjustments: { ...defaultImageAdjustments, ...node.adjustments },
    selection,
  };
}
