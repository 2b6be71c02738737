/*
 * Builds the editor's document from a repair source. createSourceDocument makes one with the
 * source's picture, crop and revision; ensureEditableSourceImageLayer hides the fixed original
 * layer and shows the same picture in an image layer. createEditableImageDocumentForSource runs
 * the two in this order. The document that is passed in stays as it was, since the changes go into
 * a copy.
 */
import { sameAssetPath } from '../../../shared/assetPathIdentity.ts';
import type { CanvasRepairSource } from '../../../shared/records/canvas.ts';
import { fileNameFromPath } from '../../../shared/fileNames.ts';
import { cloneDocument } from '../engine/document/cloneDocument.ts';
import { createPersonalCanvasDocument } from '../engine/document/createPersonalCanvasDocument.ts';
import { toStoredCrop } from '../engine/geometry/cropGeometry.ts';
import { isOriginalLayer } from '../engine/document/layerEdits.ts';
import type { CanvasRect, PersonalCanvasDocument } from '../engine/document/PersonalCanvasDocument.ts';
import { createImageLayer } from '../engine/document/personalCanvasLayers.ts';
import { toDocumentSource } from './repairSources.ts';

/** The crop and the revision that the last save left with the source. */
export function readSavedState(
  source: CanvasRepairSource | null,
  width: number,
  height: number,
): Pick<PersonalCanvasDocument, 'cropRect' | 'revision'> {
  const crop = (source?.cropRect ?? null) as CanvasRect | null;
  // A revision of 3.7 is read as 3, a negative or absent one as 0.
  return {
    cropRect: toStoredCrop(crop, width, height),
    revision: Math.max(0, Math.floor(source?.documentRevision ?? 0)),
  };
}

/** A new document over the source's picture. */
export function createSourceDocument(
  projectId: string,
  source: CanvasRepairSource,
  width: number,
  height: number,
): PersonalCanvasDocument {
  const document = createPersonalCanvasDocument(projectId, width, height, toDocumentSource(source));
  const layers = document.layers.map((layer) =>
    isOriginalLayer(layer) ? { ...layer, imagePath: source.imagePath } : layer,
  );
  // The saved state comes after the document, so that its crop and revision replace those of a new
  // one.
  return { ...document, ...readSavedState(source, width, height), layers };
}

/**
 * Shows the picture in a layer that can be moved, in place of the fixed one below it. Documents of older projects are
 * changed by this; `migrated` tells.
 */
export function ensureEditableSourceImageLayer(
  document: PersonalCanvasDocument,
  source: CanvasRepairSource,
): { document: PersonalCanvasDocument; migrated: boolean } {
  const copy = cloneDocument(document);
  const original = copy.layers.find(isOriginalLayer);
  // Has to be read before the next line hides the layer, or migrated would miss that change.
  const wasShown = original?.visible === true;
  if (original) original.visible = false;
  const shown = copy.layers.find(
    (layer) => layer.kind === 'image' && sameAssetPath(layer.sourcePath, source.imagePath),
  );
  // The picture has its layer already, which only becomes the active one. If the original was
  // hidden before, nothing else changes and migrated is false.
  if (shown) return { document: { ...copy, activeLayerId: shown.id }, migrated: wasShown };

  const { width, height } = copy;
  const name = source.title || fileNameFromPath(source.imagePath, '原始图片');
  const picture = createImageLayer(source.imagePath, width, height, { name });
  // Right after the original: with that at index 0, the picture goes to index 1 and later layers
  // move by one. Without an original it goes to index 0.
  const layers = copy.layers.toSpliced(original ? copy.layers.indexOf(original) + 1 : 0, 0, picture);
  return { document: { ...copy, layers, activeLayerId: picture.id }, migrated: true };
}

export const createEditableImageDocumentForSource = (
  projectId: string,
  source: CanvasRepairSource,
  width: number,
  height: number,
): PersonalCanvasDocument =>
  ensureEditableSourceImageLayer(createSourceDocument(projectId, source, width, height), source).document;
