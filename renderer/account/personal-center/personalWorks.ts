import type {
  GenerationJob,
  ImageGenerationJob,
  ImageGenerationResult,
  VideoGenerationJob,
  VideoGenerationResult,
} from '../../../shared/records/generation.ts';
import { findProductName, findProductPhoto } from '../../../shared/productOrigins.ts';
import {
  imageModelDisplayName,
  pixelSizeLabel,
  presetName,
  unknownSize,
  videoModelDisplayName,
} from '../../works/displayNames.ts';
import { givenFileName, stripExtension } from '../../../shared/fileNames.ts';
import { isStoppingJob, isVideoJob, jobStatusLabels } from '../../works/jobRecords.ts';
import { formatBeijingDate } from '../../utils/beijingDays.ts';

type WorkSource =
  | { mediaType: 'image'; job: ImageGenerationJob; result?: ImageGenerationResult }
  | { mediaType: 'video'; job: VideoGenerationJob; result?: VideoGenerationResult };

/** One row of the works table: a picture, a video, or a job that has made nothing. */
export type PersonalWork = WorkSource & {
  id: string;
  path: string;
  title: string;
  createdAt: string;
  modelName: string;
  sizeLabel: string;
};

type DatedWork = readonly [time: number, work: PersonalWork];

/** The history changes every few seconds while a job runs, but not the others in it. */
const knownWorks = new WeakMap<GenerationJob, DatedWork[]>();

/** Every work of the jobs, newest first. */
export function buildPersonalWorks(jobs: readonly GenerationJob[]): PersonalWork[] {
  const works = jobs.flatMap(listDatedWorks).toSorted(([a], [b]) => b - a);
  return works.map(([, work]) => work);
}

function listDatedWorks(job: GenerationJob): DatedWork[] {
  const works =
    knownWorks.get(job) ?? listJobWorks(job).map((work) => [Date.parse(work.createdAt) || 0, work] as const);
  knownWorks.set(job, works);
  return works;
}

function listJobWorks(job: GenerationJob): PersonalWork[] {
  const { providerId, modelId } = job.request;
  if (isVideoJob(job)) {
    const [result] = job.results;
    const path = result?.videoPath ?? job.sourceImagePath;
    const fileName = givenFileName(path, givenFileName(findProductName(job), '视频作品'));
    return [
      {
        id: job.id,
        job,
        mediaType: 'video',
        result,
        path,
        title: stripExtension(fileName),
        createdAt: result?.createdAt || job.createdAt,
        modelName: videoModelDisplayName(result?.providerId ?? providerId, result?.modelId ?? modelId),
        sizeLabel: result ? `${result.resolution} · ${result.durationSeconds}s` : unknownSize,
      },
    ];
  }
  if (job.results.length === 0) {
    return [
      {
        id: job.id,
        job,
        mediaType: 'image',
        path: findProductPhoto(job),
        title: presetName(job.request.presetIds[0] ?? ''),
        createdAt: job.createdAt,
        modelName: imageModelDisplayName(providerId, modelId),
        sizeLabel: unknownSize,
      },
    ];
  }
  return job.results.map((result, index) => ({
    id: `${job.id}:${result.resultId || result.imagePath || index}`,
    job,
    mediaType: 'image',
    result,
    path: result.imagePath,
    title: presetName(result.presetId),
    createdAt: result.createdAt || job.createdAt,
    modelName: imageModelDisplayName(result.providerId, result.modelId),
    sizeLabel: pixelSizeLabel(result.dimensions),
  }));
}

/** A video that was not made has only the picture that it would have begun with. */
export const isFilm = ({ mediaType, result }: PersonalWork): boolean => mediaType === 'video' && result !== undefined;

export interface WorksFilter {
  mediaType: 'all' | 'image' | 'video';
  /** "all" or a model's id. */
  modelId: string;
  search: string;
  /** A Beijing date, or empty. */
  date: string;
}

export const everyWork: WorksFilter = { mediaType: 'all', modelId: 'all', search: '', date: '' };

export function filterPersonalWorks(
  works: readonly PersonalWork[],
  { mediaType, modelId, search, date }: WorksFilter,
): PersonalWork[] {
  const wanted = search.trim().toLocaleLowerCase();
  return works.filter(
    (work) =>
      (mediaType === 'all' || work.mediaType === mediaType) &&
      (modelId === 'all' || work.job.request.modelId === modelId) &&
      (!date || formatBeijingDate(work.createdAt) === date) &&
      (!wanted || describeForSearch(work).toLocaleLowerCase().includes(wanted)),
  );
}

/** Of a whole series the user knows only the photo's name, and the ledger only the name that the job has in the cloud. */
const describeForSearch = ({ title, id, modelName, job }: PersonalWork): string =>
  `${title} ${id} ${modelName} ${givenFileName(findProductName(job), '')} ${job.remoteJobId ?? ''}`;

/** The models that have made something, by the name that their oldest work gives them. */
export function listWorkModels(works: readonly PersonalWork[]): { value: string; label: string }[] {
  const names = new Map<string, string>();
  for (const { job, modelName } of works) names.set(job.request.modelId, modelName);
  return [...names].map(([value, label]) => ({ value, label }));
}

export const workStatusLabel = ({ job }: PersonalWork): string =>
  isStoppingJob(job) ? '正在停止' : jobStatusLabels[job.status];
