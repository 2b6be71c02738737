import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { createNodePictures } from './createNodePictures.ts';
import { createNodeResults } from './createNodeResults.ts';

export type NodeCards = ReturnType<typeof createNodeCards>;

/** What the cards do besides being moved and run: take in pictures, and offer the results. */
export const createNodeCards = (core: CanvasCore) => ({ ...createNodePictures(core), ...createNodeResults(core) });
