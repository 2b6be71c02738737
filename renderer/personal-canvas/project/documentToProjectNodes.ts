/*
 * Turns the editor's layers into the nodes that a project is saved with, one for each layer and in
 * the same order. A layer first gets the fields that all nodes share, then those of its own kind.
 * Tiles are copied one by one, so that nodes and document share no tile object.
 */
import type { CanvasRepairSource } from '../../../shared/records/canvas.ts';
import { defaultTileSize } from '../engine/geometry/listGridTiles.ts';
import type { PersonalCanvasDocument, PersonalCanvasLayer } from '../engine/document/PersonalCanvasDocument.ts';
import { clonePerspective } from '../engine/geometry/perspective.ts';
import { pickTextStyle } from '../engine/document/textStyles.ts';
import { toPersistedSelection } from './persistedSelection.ts';
import type { CommonNodeFields, PersonalCanvasNode, RepairTile } from './PersonalCanvasNode.ts';

/** The document's layers as its project stores them; saved tiles take the place of a layer's own. */
export function documentToProjectNodes(
  document: PersonalCanvasDocument,
  source: CanvasRepairSource,
  savedTiles: ReadonlyMap<string, readonly RepairTile[]> = new Map(),
): PersonalCanvasNode[] {
  return document.layers.map((layer) => {
    const common = commonNodeFields(layer, document);
    if (layer.kind === 'raster') {
      // An entry in savedTiles wins even when it is an empty list, because only a missing one
      // falls through to the layer's own tiles.
      const tiles = savedTiles.get(layer.id) ?? layer.tiles ?? [];
      return {
        ...common,
        type: 'rasterLayer',
        role: layer.role,
        sourcePath: layer.role === 'original' ? source.imagePath : layer.imagePath,
        naturalWidth: document.width,
        naturalHeight: document.height,
        tileSize: defaultTileSize,
        tiles: tiles.map(copyTile),
        ...(layer.carried && { carried: layer.carried }),
      };
    }
    if (layer.kind === 'text') return { ...common, type: 'text', ...pickTextStyle(layer) };
    if (layer.kind === 'image') {
      // The spread of common comes last, so its mask in stored form and its other fields replace
      // those of the layer. Fields not taken out here pass into the node as they are.
      const { kind: _kind, role: _role, createdAt: _createdAt, mask: _mask, ...picture } = layer;
      return { ...picture, ...common, type: 'image', perspective: clonePerspective(layer.perspective) };
    }
    const selection = toPersistedSelection(layer.selection);
    return { ...common, type: 'adjustmentLayer', adjustments: { ...layer.adjustments }, selection };
  });
}

function commonNodeFields(layer: PersonalCanvasLayer, document: PersonalCanvasDocument): CommonNodeFields {
  const { id, name, opacity, blendMode, locked, visible, maskEnabled } = layer;
  const hasPlace = layer.kind === 'text' || layer.kind === 'image';
  // Raster and adjustment layers have no place of their own and cover the whole document: at 800 ×
  // 600 they get x 0, y 0, width 800, height 600.
  const { x, y, width, height, rotation } = hasPlace ? layer : { ...document, x: 0, y: 0, rotation: 0 };
  return {
    id,
    name,
    x,
    y,
    width,
    height,
    rotation,
    opacity,
    blendMode,
    locked,
    visible,
    mask: toPersistedSelection(layer.mask),
    maskEnabled,
  };
}

/**
 * Picks only these six fields, so others on a tile are not stored. A tile without a hash gets an
 * empty one.
 */
export const copyTile = ({ x, y, width, height, imagePath, contentHash }: RepairTile): RepairTile => ({
  x,
  y,
  width,
  height,
  imagePath,
  contentHash: contentHash ?? '',
});
