import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { createNodeEdits } from './createNodeEdits.ts';
import { createNodePictures } from './createNodePictures.ts';
import { createNodeResults } from './createNodeResults.ts';
import { createOutputChoices } from './createOutputChoices.ts';

/** What the cards do besides being moved and run: take edits and pictures, and offer the results. */
export const createNodeCards = (core: CanvasCore) => ({
  ...createNodeEdits(core),
  ...createNodePictures(core),
  ...createNodeResults(core),
  ...createOutputChoices(core),
});
