/*
 * Copies a document and each of its layers, so that edits to the fields of one copy leave the
 * other alone. Both exported functions run the same copying and differ only in the function they
 * pass down for selections. That function handles the document's selection, the layer masks and
 * the selections of adjustment layers alike.
 */
import type { PersonalCanvasDocument, PersonalCanvasLayer } from './PersonalCanvasDocument.ts';
import { cloneSelection, type PersonalCanvasSelection } from '../selections/PersonalCanvasSelection.ts';
import { clonePerspective } from '../geometry/perspective.ts';

/** A deep copy; fields that older records lack gain their defaults. */
export const cloneDocument = (document: PersonalCanvasDocument): PersonalCanvasDocument =>
  copyDocument(document, cloneSelection);

/**
 * A copy for the undo history. It shares the run and point lists of selections, which can hold 100,000 entries and
 * are never changed in place.
 */
export const snapshotDocument = (document: PersonalCanvasDocument): PersonalCanvasDocument =>
  copyDocument(document, (selection) => selection && { ...selection });

type CopySelection = (selection: PersonalCanvasSelection | null) => PersonalCanvasSelection | null;

const copyDocument = (document: PersonalCanvasDocument, copySelection: CopySelection): PersonalCanvasDocument => ({
  ...document,
  layers: document.layers.map((layer) => copyLayer(layer, copySelection)),
  selection: copySelection(document.selection ?? null),
  cropRect: document.cropRect ? { ...document.cropRect } : null,
  source: document.source ? { ...document.source } : null,
});

function copyLayer(layer: PersonalCanvasLayer, copySelection: CopySelection): PersonalCanvasLayer {
  // The spread is shallow: nested objects still belong to the given layer until the branches below
  // replace them.
  const copy = {
    ...layer,
    blendMode: layer.blendMode ?? 'normal',
    mask: copySelection(layer.mask ?? null),
    maskEnabled: layer.maskEnabled ?? true,
  };
  // `carried` stays shared between the copies, so it must be replaced as a whole, as
  // updateImageLayer does, and not changed in place.
  if (copy.kind === 'raster') {
    if (copy.tilePaths) copy.tilePaths = [...copy.tilePaths];
    if (copy.tiles) copy.tiles = copy.tiles.map((tile) => ({ ...tile }));
  } else if (copy.kind === 'image') {
    if (copy.perspective) copy.perspective = clonePerspective(copy.perspective);
  } else if (copy.kind === 'adjustment') {
    copy.adjustments = { ...copy.adjustments };
    copy.selection = copySelection(copy.selection ?? null);
  }
  return copy;
}
