/*
 * Finds the layer whose id is activeLayerId; undefined when no layer matches.
 */
import type { PersonalCanvasDocument, PersonalCanvasLayer } from '../engine/document/PersonalCanvasDocument.ts';

export const activeLayerOf = ({ layers, activeLayerId }: PersonalCanvasDocument): PersonalCanvasLayer | undefined =>
  layers.find(({ id }) => id === activeLayerId);
