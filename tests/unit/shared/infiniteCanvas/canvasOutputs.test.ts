/*
 * Pins down which image paths a canvas node shows and which it hands on to the nodes behind it.
 * Results go through manual revisions first, then through the user's selection. Two further tests
 * match imported images to their queue copies and check that a prompt receives its note on image
 * roles a single time.
 */
import { expect, test } from 'vitest';
import { bindInfiniteCanvasReferenceStylePrompt } from '../../../../shared/infiniteCanvas/buildNodeImageRequest.ts';
import {
  getInfiniteCanvasNodeDisplayPaths,
  getInfiniteCanvasNodeSelectedPaths,
  selectCanvasOutputPaths,
} from '../../../../shared/infiniteCanvas/canvasOutputs.ts';
import { resolveImportedQueueImagePaths } from '../../../../shared/infiniteCanvas/resolveImportedQueueImagePaths.ts';
import type { ImportedImage } from '../../../../shared/records/images.ts';
import type { CanvasQueueItem, WorkflowNode } from '../../../../shared/records/workflow.ts';
import { makeNode } from '../../renderer/infinite-canvas/graph.ts';

// An explicit chosen list beats the single selected index, and an empty list passes nothing,
// unlike a missing one. A selected index that is dismissed or out of range falls back to whatever
// is not dismissed. In the last row 0 is dismissed and 1.5, -1 and 9 are no valid indices, which
// leaves 1, so `b`.
test.each([
  [undefined, undefined, undefined, ['a', 'b', 'c']],
  [1, undefined, undefined, ['b']],
  [1, [1], undefined, ['a', 'c']],
  [3, undefined, undefined, ['a', 'b', 'c']],
  [1, undefined, [2, 0, 2], ['c', 'a']],
  [1, undefined, [], []],
  [undefined, [0], [0, 1.5, -1, 9, 1], ['b']],
])('selected %j, dismissed %j, chosen %j pass %j', (selected, dismissed, chosen, paths) => {
  expect(selectCanvasOutputPaths(['a', 'b', 'c'], selected, dismissed, chosen)).toEqual(paths);
});

test('a revised output shows and passes in place of its original', () => {
  // For output 0 the later, enabled revision wins. `b2` is switched off, so `b` stays, and `c2`
  // belongs to index 2, which two results do not have.
  const node = makeNode('shot', 'productShot', {
    resultPaths: ['a', 'b'],
    selectedOutputIndices: [0],
    manualOverrides: [
      { outputIndex: 0, imagePath: 'first try' },
      { outputIndex: 0, imagePath: 'a2', enabled: true },
      { outputIndex: 1, imagePath: 'b2', enabled: false },
      { outputIndex: 2, imagePath: 'c2' },
    ] as WorkflowNode['manualOverrides'],
  });
  expect(getInfiniteCanvasNodeDisplayPaths(node)).toEqual(['a2', 'b']);
  expect(getInfiniteCanvasNodeSelectedPaths(node)).toEqual(['a2']);
});

// An empty `resultPaths` counts as no results, and `resultPath` then goes before `sourcePath`.
test.each([
  [{ resultPaths: [], resultPath: 'result', sourcePath: 'source' }, ['result']],
  [{ sourcePath: 'source' }, ['source']],
  [{}, []],
])('a node with %j shows %j', (patch, paths) => {
  expect(getInfiniteCanvasNodeDisplayPaths(makeNode('upload', 'upload', patch))).toEqual(paths);
});

test('finds the copies that the queue made of imported images, each once', () => {
  const queueItems = [
    { contentHash: 'ff', originalPath: 'C:\\Photos\\A.png', sourcePath: '/queue/1' },
    { contentHash: 'aa', originalPath: '/b', sourcePath: '/queue/2' },
    { contentHash: 'aa', originalPath: '/c', sourcePath: '/queue/3' },
  ] as CanvasQueueItem[];
  // The first image matches by hash whatever the letter case, and takes `/queue/2` although its
  // original path points to `/queue/3`. The second matches by path despite other slashes and case.
  // The third leads to `/queue/2` again and is dropped.
  const images = [
    { contentHash: 'AA', sourceImagePath: '/x', originalPath: '/c' },
    { contentHash: '', sourceImagePath: '/y', originalPath: 'c:/photos/a.png' },
    { sourceImagePath: '/queue/2', originalPath: '/z' },
    { sourceImagePath: '/unknown', originalPath: '/unknown' },
  ] as ImportedImage[];
  expect(resolveImportedQueueImagePaths(images, queueItems)).toEqual(['/queue/2', '/queue/1']);
});

test('a prompt is told the roles of its images once', () => {
  const bound = bindInfiniteCanvasReferenceStylePrompt(' 暖色 ');
  expect(bound).toMatch(/^Input image roles: .* into the result\. 暖色$/);
  // A prompt that already has the note comes back exactly as it was, outer spaces included,
  // whereas a fresh one is trimmed.
  expect(bindInfiniteCanvasReferenceStylePrompt(` ${bound} `)).toBe(` ${bound} `);
  expect(bindInfiniteCanvasReferenceStylePrompt('')).toMatch(/result\.$/);
});
