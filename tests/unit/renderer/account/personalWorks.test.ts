/*
 * Turns two made-up jobs, one with two pictures and one for a video without results, into a list
 * of works and checks its order, labels, titles and filters. The jobs are cast from partial
 * objects, so the compiler won't tell when the tested code starts to need another field.
 */
import { expect, test } from 'vitest';
import {
  buildPersonalWorks,
  everyWork,
  filterPersonalWorks,
  listWorkModels,
} from '../../../../renderer/account/personal-center/personalWorks.ts';
import type { GenerationJob } from '../../../../shared/records/generation.ts';

const picture = (change: object) => ({
  presetId: 'white_background',
  providerId: 'tovira-cloud',
  modelId: 'gpt-image-2',
  dimensions: { width: 1024, height: 1280 },
  ...change,
});
const jobs = [
  {
    id: 'job-a',
    request: {
      presetIds: ['white_background'],
      providerId: 'tovira-cloud',
      modelId: 'gpt-image-2',
      productName: '台灯-米白.jpg',
    },
    createdAt: '2026-03-09T10:00:00Z',
    results: [
      picture({ resultId: 'r1', imagePath: '/1.png', createdAt: '2026-03-09T15:59:00Z' }),
      picture({ imagePath: '/2.png', createdAt: '2026-03-09T16:00:00Z' }), // already the tenth in Beijing
    ],
  },
  {
    id: 'job-b',
    mediaType: 'video',
    request: { providerId: 'volcengine', modelId: 'clip' },
    createdAt: '2026-03-11T10:00:00Z',
    sourceImagePath: '/in/2026-03-11T10-00-00-000Z-音箱.场景.png',
    results: [],
  },
] as unknown as GenerationJob[];

test('every picture is a work of its own, a video job is one; the newest comes first', () => {
  const works = buildPersonalWorks(jobs);
  // A picture's id ends in its resultId or, where that is absent, in its path. The video job has
  // no result with dimensions, hence the dash.
  expect(works.map(({ id, sizeLabel }) => [id, sizeLabel])).toEqual([
    ['job-b', '—'],
    ['job-a:/2.png', '1024 × 1280'],
    ['job-a:r1', '1024 × 1280'],
  ]);
  // Without a result, the source picture supplies path and title. The title loses the folder, the
  // time stamp and the extension but keeps the inner dot.
  expect(works[0]).toMatchObject({
    title: '音箱.场景',
    path: '/in/2026-03-11T10-00-00-000Z-音箱.场景.png',
    result: undefined,
  });
  expect(listWorkModels(works).map(({ value }) => value)).toEqual(['clip', 'gpt-image-2']);
});

// Days are counted in Beijing, eight hours ahead of UTC: 16:00Z on the ninth is midnight there, so
// that picture belongs to the tenth and the one from 15:59Z doesn't. Searching ignores case and
// outer spaces. Filters must all hold at once, and as clip made only a video, asking for its
// images finds nothing.
test.for([
  [{ date: '2026-03-10' }, ['job-a:/2.png']],
  [{ search: ' JOB-A ' }, ['job-a:/2.png', 'job-a:r1']],
  [{ search: '米白' }, ['job-a:/2.png', 'job-a:r1']],
  [{ mediaType: 'image', modelId: 'clip' }, []],
] as const)('works are found by %j', ([filter, ids]) => {
  const found = filterPersonalWorks(buildPersonalWorks(jobs), { ...everyWork, ...filter });
  expect(found.map(({ id }) => id)).toEqual(ids);
});

// A generated file name gives way to the name of the source picture, while a telling one is kept.
test.for([
  ['/made/video-2fe35b5f347872e1.webm', '音箱.场景'],
  ['/received/开场.mp4', '开场'],
] as const)('the video %s is called %s', ([videoPath, title]) => {
  const made = { ...jobs[1], results: [{ videoPath }] } as unknown as GenerationJob;
  expect(buildPersonalWorks([made])[0]?.title).toBe(title);
});
