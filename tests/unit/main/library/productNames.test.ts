/*
 * Fills a library with a queue picture, image jobs, a retouching canvas and a film that build on
 * one another, then asks for the name behind each path. A picture without a name of its own has to
 * get it from the picture it was made of.
 */
import { expect, test } from 'vitest';
import { createQueueItem, createWorkflow } from './canvasRecords.ts';
import { createImageJob, createImageResults, createVideoJob, openMemoryLibrary } from './testLibrary.ts';

test('knows the product in every picture that was made of its photo', async () => {
  const database = await openMemoryLibrary();
  const { id } = await database.saveCanvasProject('ann', createWorkflow([]));
  await database.upsertCanvasQueueItem(createQueueItem(id, 'digest', { displayName: '香薰蜡烛.jpg' }));
  // This job names its product in the request; the old one below does not and has to get its name
  // from its source path.
  const request = { ...createImageJob('').request, productName: '香薰蜡烛.jpg' };
  await database.upsertJob(createImageJob('new', { request, results: createImageResults('white') }));
  // The name is taken from the path: the time stamp in front is dropped and the percent-encoded
  // rest is decoded, which gives 杯子.png.
  const sourceImagePath = 'local-only://2025-01-02T03-04-05-678Z-%E6%9D%AF%E5%AD%90.png';
  await database.upsertJob(createImageJob('old', { sourceImagePath, results: createImageResults('scene') }));
  const repairSource = { kind: 'standalone', imagePath: '/works/white.png' } as never;
  const retouch = await database.saveCanvasProject('ann', {
    ...createWorkflow([]),
    canvasKind: 'personal',
    repairSource,
  });

  // The film needs two steps: its source is /works/white.png, and that picture leads on to the
  // product name of the new job.
  const film = createVideoJob('film', ['/films/film.mp4']);
  await database.upsertJob({ ...film, sourceImagePath: '/works/white.png', createdAt: '2025-03-02T08:00:00.000Z' });

  const names = {
    '/films/film.mp4': '香薰蜡烛.jpg',
    [`/queue/${'0a'.repeat(32)}.png`]: '',
    '/queue/digest.png': '香薰蜡烛.jpg',
    '/works/white.png': '香薰蜡烛.jpg',
    '/works/scene.png': '杯子.png',
    [`/canvas-edits/${retouch.id}/assets/0a.png`]: '香薰蜡烛.jpg',
    '/source-images/2025-01-02T03-04-05-678Z-cup.png': 'cup.png',
  };
  const found = Object.keys(names).map((path) => [path, database.findPictureName('ann', path)]);
  expect(Object.fromEntries(found)).toEqual(names);
});
