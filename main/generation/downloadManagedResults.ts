import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { basename, normalize } from 'node:path';
import { appendAspectRatioWarning } from '../../shared/aspectRatio.ts';
import { findObstacle } from '../../shared/node/findObstacle.ts';
import type { ImageGenerationJob, ImageGenerationResult } from '../../shared/records/generation.ts';
import { readImageSize } from '../../shared/node/imageCodec.ts';
import type { Clock } from '../../shared/node/systemClock.ts';
import { parseImageDimensions } from '../images/parseImageDimensions.ts';
import type { ManagedImageArtifact, ManagedImageJob } from '../cloud/managedJobRecords.ts';
import {
  assertArtifactSize,
  isCompleteArtifactFile,
  nameImageArtifact,
  resolveContainedFile,
  validateImageArtifact,
  writeArtifactAtomically,
} from './artifactFiles.ts';
import { createStableId } from './createStableId.ts';
import { fetchSoundFile } from './fetchSoundFile.ts';
import { JobEndedError } from './JobEndedError.ts';

export interface ResultDownload {
  /** Where the job keeps its pictures. */
  folder: string;
  fetchArtifact: (artifact: ManagedImageArtifact) => Promise<Uint8Array>;
  clock: Clock;
  signal: AbortSignal;
  /** The template of pictures that name none. */
  fallbackPresetId?: string;
  /** What the pictures were made from, where no template's own prompt is known. */
  fallbackPrompt?: string;
  promptsByPreset?: Record<string, string>;
}

/**
 * Fetches what is not there yet. Each picture is listed once, also when an earlier attempt broke off. One that can't be had
 * keeps none of the others from its owner.
 */
export async function downloadManagedResults(
  job: ImageGenerationJob,
  remote: ManagedImageJob,
  download: ResultDownload,
): Promise<void> {
  const { fallbackPresetId, fallbackPrompt = '提示词由Tovira云端安全处理。', promptsByPreset = {}, clock } = download;
  const { providerId, modelId, presetIds, aspectRatio } = job.request;
  const failures: unknown[] = [];
  for (const artifact of remote.artifacts ?? []) {
    const presetId = artifact.presetId || fallbackPresetId;
    if (presetId === undefined || !presetIds.includes(presetId)) continue;
    const imagePath = await storeArtifact(remote.id, artifact, presetId, download).catch((error: unknown) => {
      if (findObstacle(error)) throw error;
      failures.push(error);
    });
    if (!imagePath) continue;
    if (listMadeResults(job).some((result) => normalize(result.imagePath) === normalize(imagePath))) continue;
    const result = {
      // Another computer may fetch it, too.
      resultId: createStableId(job.id, basename(imagePath)),
      presetId,
      providerId,
      modelId,
      imagePath,
      promptUsed: promptsByPreset[presetId] ?? fallbackPrompt,
      dimensions: { width: 0, height: 0 },
      warnings: [],
      createdAt: new Date(clock.now()).toISOString(),
    };
    const measured = await withDimensions(result, aspectRatio);
    // Only now: a stop that is stored meanwhile gives the job a new list.
    job.results.push(measured);
  }
  // What may still come keeps the job open.
  if (failures.length > 0) throw failures.find((failure) => !(failure instanceof JobEndedError)) ?? failures[0];
}

/** Everything that the job has made, also what the user has already put into the bin. */
export function listMadeResults({ results, trashedResults = [] }: ImageGenerationJob): ImageGenerationResult[] {
  return [...results, ...trashedResults.map(({ result }) => result)];
}

async function storeArtifact(
  remoteJobId: string,
  artifact: ManagedImageArtifact,
  presetId: string,
  { folder, fetchArtifact, clock, signal }: ResultDownload,
): Promise<string> {
  const { id, mimeType, sizeBytes = 0 } = artifact;
  assertArtifactSize(sizeBytes);
  const outputIndex = Math.max(0, Number(artifact.outputIndex) || 0);
  const name = nameImageArtifact([remoteJobId, id, presetId, outputIndex], mimeType);
  const path = resolveContainedFile(folder, name);
  if (await isCompleteArtifactFile(path, sizeBytes, mimeType)) return path;
  const bytes = await fetchSoundFile(
    async () => {
      const fetched = await fetchArtifact(artifact);
      validateImageArtifact(fetched, mimeType, sizeBytes);
      return fetched;
    },
    (pause) => clock.delay(pause, signal),
  );
  await writeArtifactAtomically(path, bytes);
  return path;
}

/** Adds what is still missing: an id, the picture's upright size, and a warning when that is not the ordered ratio. */
export async function withDimensions(
  recorded: Omit<ImageGenerationResult, 'resultId'> & { resultId?: string },
  aspectRatio?: string,
): Promise<ImageGenerationResult> {
  const { imagePath, warnings } = recorded;
  const result = { ...recorded, resultId: recorded.resultId || randomUUID() };
  const dimensions = await readImageSize(imagePath)
    .catch(async () => parseImageDimensions(await readFile(imagePath)))
    .catch(() => null);
  if (!dimensions) return result;
  if (!aspectRatio) return { ...result, dimensions };
  return { ...result, dimensions, warnings: appendAspectRatioWarning(warnings, dimensions, aspectRatio) };
}
