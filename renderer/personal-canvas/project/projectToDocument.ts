/*
 * Builds the editor's document from a stored project: a fresh document of its size gives the base,
 * and the stored layers, crop and revision are laid over it. Nodes that can't become layers are
 * left out.
 */
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import { createPersonalCanvasDocument } from '../engine/document/createPersonalCanvasDocument.ts';
import { isOriginalLayer } from '../engine/document/layerEdits.ts';
import type { PersonalCanvasDocument } from '../engine/document/PersonalCanvasDocument.ts';
import { nodeToLayer } from './nodeToLayer.ts';
import { toDocumentSource } from './repairSources.ts';
import { readSavedState } from './sourceDocument.ts';

/** The document that a project stores. Fails for a size that can't be retouched. */
export function projectToDocument(project: CanvasProject): PersonalCanvasDocument {
  const { id, width, height, repairSource = null } = project;
  const base = createPersonalCanvasDocument(id, width, height, toDocumentSource(repairSource));
  const { cropRect, revision } = readSavedState(repairSource, width, height);
  const layers = project.nodes.flatMap((node) => nodeToLayer(node) ?? []);
  // The base keeps its own layers and revision then; only the crop is taken over.
  if (layers.length === 0) return { ...base, cropRect };
  // The base's original goes in first, ahead of all stored layers.
  if (!layers.some(isOriginalLayer)) layers.unshift(base.layers.find(isOriginalLayer)!);
  const unlocked = layers.filter(({ locked }) => !locked);
  // Prefers the first unlocked raster layer, then any unlocked one; if all are locked, the first
  // layer is active.
  const active = unlocked.find(({ kind }) => kind === 'raster') ?? unlocked[0] ?? layers[0]!;
  return { ...base, layers, activeLayerId: active.id, cropRect, revision };
}
