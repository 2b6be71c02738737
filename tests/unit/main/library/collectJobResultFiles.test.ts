/*
 * Checks that a job's result files are listed without repeats, whether they are live or in the
 * recycle bin.
 */
import { expect, test } from 'vitest';
import { collectJobResultFiles } from '../../../../main/library/collectJobResultFiles.ts';
import { createImageJob, createImageResults, createVideoJob } from './testLibrary.ts';

test('a job answers each of its files once, those in the recycle bin too', () => {
  const results = createImageResults('a', 'b', 'a');
  const [trashed] = createImageResults('c');
  const entry = { resultId: 'c', result: trashed!, originalIndex: 3, deletedAt: '2025' };
  const files = collectJobResultFiles(createImageJob('job', { results, trashedResults: [entry] }));
  expect(files.map(({ filePath }) => filePath)).toEqual(['/works/a.png', '/works/b.png', '/works/c.png']);
  // Paths are compared after normalizing: `/x/../a.mp4` is the same file as `/a.mp4`, so one entry
  // remains.
  expect(collectJobResultFiles(createVideoJob('job', ['/a.mp4', '/x/../a.mp4']))).toEqual([
    { filePath: '/a.mp4', mediaType: 'video' },
  ]);
});
