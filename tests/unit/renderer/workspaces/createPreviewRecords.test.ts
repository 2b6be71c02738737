/*
 * Checks how pictures from the page, the history and the gallery become records for the preview
 * and the comparison. A gallery item or a canvas picture is joined to its job, which adds facts
 * such as the parameters; without that job the picture can still be shown.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  addHistoryFacts,
  buildComparisonLibrary,
  galleryItemToPreview,
} from '../../../../renderer/workspaces/createPreviewRecords.ts';
import type { ImageGenerationJob } from '../../../../shared/records/generation.ts';
import type { GalleryItem } from '../../../../shared/records/library.ts';
import { createJob } from '../../../doubles/openTestPage.ts';

beforeEach(() => vi.stubGlobal('window', { lensmora: { toFileUrl: (path: string) => `media:${path}` } }));
afterEach(() => vi.unstubAllGlobals());

const request = { presetIds: ['scene'], aspectRatio: '4:5' } as ImageGenerationJob['request'];
const jobOf = (id: string, createdAt: string) => createJob(request, { id, createdAt });
const itemOf = ({ id, results }: ImageGenerationJob): GalleryItem =>
  ({ id: 'g', jobId: id, imagePath: results[0]!.imagePath, title: '窗边', createdAt: '2026-01-05' }) as GalleryItem;

test('a gallery picture is shown with what its job knows, also from the recycle bin', () => {
  const job = jobOf('a', '2026-01-01');
  const known = galleryItemToPreview(itemOf(job), [], [job]);
  expect(known).toMatchObject({ galleryItemId: 'g', jobId: 'a', title: '窗边', parametersLabel: '4:5' });
  expect(known.repairSource).toMatchObject({ kind: 'gallery', naturalWidth: 1024 });
  // With no job at hand the width is 0, and the title serves as the name for an export.
  const unknown = galleryItemToPreview(itemOf(job));
  expect(unknown).toMatchObject({ galleryItemId: 'g', subtitle: '个人图库', exportOriginalName: '窗边' });
  expect(unknown.repairSource).toMatchObject({ kind: 'gallery', naturalWidth: 0 });
});

test('a picture of the canvas is shown with how it was made, under its own title', () => {
  const job = jobOf('a', '2026-01-01');
  const record = { src: '', title: '场景图', filePath: job.results[0]!.imagePath };
  expect(addHistoryFacts(record, [job])).toMatchObject({ title: '场景图', parametersLabel: '4:5' });
  // With nothing to add the very same record comes back, not a copy.
  expect(addHistoryFacts(record, [])).toBe(record);
});

test('what can be compared comes from the page, the history, newest first, and the gallery', () => {
  const jobs = [jobOf('old', '2026-01-01'), jobOf('new', '2026-01-03'), jobOf('same', '2026-01-01')];
  for (const job of jobs) job.results[0]!.createdAt = job.createdAt;
  // The old picture is on the page and in the history, the new one in the history and the gallery.
  // Both are listed twice, so the library id has to depend on more than the picture. Old and same
  // share a date and keep the order they were given in.
  const library = buildComparisonLibrary(jobs[0]!.results, jobs, [itemOf(jobs[1]!)]);
  expect(library.map(({ source, jobId }) => `${source} ${jobId}`)).toEqual([
    'current old',
    'history new',
    'history old',
    'history same',
    'gallery new',
  ]);
  expect(new Set(library.map(({ libraryId }) => libraryId)).size).toBe(library.length);
});
