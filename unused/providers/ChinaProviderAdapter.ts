/*
 * Holds what the adapters for the Chinese services share: the register of running jobs, polling,
 * the choice of a model and the saving of pictures and videos. A subclass wraps its work in `run`,
 * which hands it a signal and masks the key in failures; inside, it asks with `poll` while the
 * service is still working, and passes the results to `writeImages` or `writeVideoFromUrl`. Waits
 * and time stamps follow the one clock given to the constructor.
 */
import { providerConfigs } from '../../shared/imageModelChoices.ts';
import type { ProductShotRequest, VideoGenerationResult } from '../../shared/records/generation.ts';
import { uniqueValues } from '../../shared/uniqueValues.ts';
import { getDefaultVideoModelId, getVideoModelsForProvider } from '../../shared/videoModelCatalogue.ts';
import { resolveContainedFile, writeArtifactAtomically } from '../../main/generation/artifactFiles.ts';
import { getErrorMessage } from '../../shared/node/getErrorMessage.ts';
import { type Clock, systemClock } from '../../shared/node/systemClock.ts';
import { findText } from './providerAnswers.ts';
import { outputFormatToExtension, writeBase64Image, writeBinaryImage } from './providerFiles.ts';
import { normalizeImageCount, normalizeVideoDuration } from './providerParameters.ts';
import type {
  ProviderCapabilities,
  ProviderImageResult,
  ProviderRunContext,
  ProviderVideoRequest,
} from './providerRecords.ts';

const publicAddresses = {
  dashScope: 'https://dashscope.aliyuncs.com',
  ark: 'https://ark.cn-beijing.volces.com',
  hunyuan: 'https://hunyuan.tencentcloudapi.com',
  vod: 'https://vod.tencentcloudapi.com',
};

export interface ProviderSurroundings {
  addresses?: typeof publicAddresses;
  clock?: Clock;
}

/** Calls a provider with the user's own key. The app's generations take the vendor's cloud instead. */
export abstract class ChinaProviderAdapter {
  abstract readonly id: 'aliyun' | 'volcano' | 'tencent';
  protected readonly aspectRatios: readonly string[] = ['1:1', '4:5', '16:9', '3:2'];
  protected readonly addresses: typeof publicAddresses;
  protected readonly clock: Clock;
  /** Those under way, with their jobs. */
  readonly #runs = new Map<AbortController, string>();

  constructor({ addresses = publicAddresses, clock = systemClock }: ProviderSurroundings = {}) {
    this.addresses = addresses;
    this.clock = clock;
  }

  abstract generateProductShot(
    request: ProductShotRequest,
    context: ProviderRunContext,
  ): Promise<ProviderImageResult[]>;
  abstract generateProductVideo(
    request: ProviderVideoRequest,
    context: ProviderRunContext,
  ): Promise<VideoGenerationResult>;

  validateKey(apiKey: string): Promise<boolean> {
    // Asks no service: all but a blank key passes here, unless a subclass overrides this with a
    // real request.
    return Promise.resolve(apiKey.trim() !== '');
  }

  getCapabilities(): ProviderCapabilities {
    const { displayName, models } = providerConfigs[this.id];
    const videoModels = getVideoModelsForProvider(this.id);
    // The video fields are absent, not empty, for a provider without video models. Durations need
    // the comparator, because a plain sort orders by text and puts 10 before 5.
    return {
      providerId: this.id,
      displayName,
      models,
      aspectRatios: this.aspectRatios,
      outputFormats: ['png', 'jpg', 'webp'],
      supportsImageEdit: true,
      supportsCancel: true,
      ...(videoModels.length > 0 && {
        videoModelDetails: videoModels,
        videoModels: videoModels.map(({ modelId }) => modelId),
        videoAspectRatios: uniqueValues(videoModels.flatMap(({ aspectRatios }) => aspectRatios)),
        videoDurations: uniqueValues(videoModels.flatMap(({ durations }) => durations)).toSorted((a, b) => a - b),
        videoResolutions: uniqueValues(videoModels.flatMap(({ resolutions }) => resolutions)),
        supportsVideoGeneration: true,
      }),
    };
  }

  cancelJob(jobId: string): void {
    // Aborting only signals; each run leaves the map in its own `finally`. An unknown id does
    // nothing.
    for (const [run, runJobId] of this.#runs) if (runJobId === jobId) run.abort();
  }

  /** Work that `cancelJob` can end and whose failures never show the key. */
  protected async run<Result>(
    { jobId, apiKey }: ProviderRunContext,
    work: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const run = new AbortController();
    // Keyed by the controller, because several runs may share a job id and each must stay
    // cancellable.
    this.#runs.set(run, jobId);
    try {
      // The `await` matters: without it, `finally` would remove the run while it still works, and
      // a rejection would slip past `catch` with the key in it.
      return await work(run.signal);
    } catch (error) {
      throw hideKey(error, apiKey);
    } finally {
      this.#runs.delete(run);
    }
  }

  /** Asks until there is an answer, at most `times`, and waits before every question. */
  protected async poll<Answer>(
    { times, pauseMs, task }: { times: number; pauseMs: number; task: string },
    signal: AbortSignal,
    ask: () => Promise<Answer | undefined>,
  ): Promise<Answer> {
    for (let asked = 0; asked < times; asked += 1) {
      await this.clock.delay(pauseMs, signal);
      const answer = await ask();
      // Only undefined means not ready; an empty string or null would end the polling as an
      // answer. A failure thrown by `ask` ends it too.
      if (answer !== undefined) return answer;
    }
    throw new Error(`${task} timed out.`);
  }

  protected getImageModel({ modelId }: ProductShotRequest): string {
    return modelId || providerConfigs[this.id].defaultModel;
  }

  protected getVideoModel({ modelId }: ProviderVideoRequest): string {
    // `||` passes over an empty id as well as a missing one: first the request's model, then the
    // provider's default for videos, then its general default.
    return modelId || getDefaultVideoModelId(this.id) || providerConfigs[this.id].defaultModel;
  }

  /** Keeps what has come, also when it is less than was ordered. */
  protected async writeImages(
    items: readonly unknown[],
    request: ProductShotRequest,
    context: ProviderRunContext,
  ): Promise<ProviderImageResult[]> {
    const count = normalizeImageCount(request.outputCount);
    const results: ProviderImageResult[] = [];
    // A surplus is cut off. Files count from 1: preset `hero` with two pictures gives `hero-1` and
    // `hero-2` plus the extension.
    for (const [index, item] of items.slice(0, count).entries()) {
      const name = `${context.presetId}-${index + 1}.${outputFormatToExtension(request.exportFormat)}`;
      results.push({
        presetId: context.presetId,
        providerId: this.id,
        modelId: this.getImageModel(request),
        imagePath: await writeOneImage(item, context.outputDir, name),
        promptUsed: context.prompt,
        dimensions: { width: 0, height: 0 },
        warnings: [],
        createdAt: new Date(this.clock.now()).toISOString(),
      });
    }
    // Checked after the loop, so with 2 of 4 pictures both files stay on disk although the run
    // fails.
    if (results.length < count) {
      const { displayName } = providerConfigs[this.id];
      throw new Error(`${displayName} 只返回了 ${results.length}/${count} 张图片，请重试或降低张数。`);
    }
    return results;
  }

  protected async writeVideoFromUrl(
    url: string,
    name: string,
    request: ProviderVideoRequest,
    context: ProviderRunContext,
  ): Promise<VideoGenerationResult> {
    // The name may hold a task id from the service. Each run of characters that Windows file names
    // cannot take becomes one hyphen: `aliyun-a/b::c` gives `aliyun-a-b-c.mp4`.
    const videoPath = resolveContainedFile(context.outputDir, `${name.replace(/[<>:"/\\|?*]+/g, '-')}.mp4`);
    // The download ends before writing begins, so a failed one leaves no file.
    await writeArtifactAtomically(videoPath, await download(url, 'video'));
    return {
      providerId: this.id,
      modelId: this.getVideoModel(request),
      videoPath,
      promptUsed: context.prompt,
      aspectRatio: request.aspectRatio,
      durationSeconds: normalizeVideoDuration(request.durationSeconds),
      resolution: request.resolution,
      warnings: [],
      createdAt: new Date(this.clock.now()).toISOString(),
    };
  }
}

async function writeOneImage(item: unknown, folder: string, name: string): Promise<string> {
  const base64 = findText(item, 'b64_json', 'base64', 'image');
  if (base64) return writeBase64Image(base64, folder, name);
  const url = findText(item, 'url', 'image_url');
  if (!url) throw new Error('Provider returned an unsupported image payload.');
  if (/^data:image\//i.test(url)) return writeBase64Image(url, folder, name);
  return writeBinaryImage(await download(url, 'image'), folder, name);
}

/** Cannot be aborted: what is finished has been paid for. */
async function download(url: string, kind: 'image' | 'video'): Promise<Uint8Array> {
  const response = await fetch(url);
  if (!response.ok) throw new Error(`Failed to download generated ${kind}: HTTP ${response.status}`);
  return new Uint8Array(await response.arrayBuffer());
}

/** A service may quote the key that it refuses, and `fetch` quotes a header that it cannot send. */
export function hideKey(error: unknown, apiKey: string): unknown {
  const message = getErrorMessage(error);
  // A key may consist of several parts joined by colons, and a message may quote just one of them,
  // so each is masked by itself.
  const parts = apiKey.split(':').map((part) => part.trim());
  // Anything shorter is no real key but may be an ordinary word.
  const secrets = parts.filter((part) => part.length >= 16);
  // An empty part here would put the mark between all letters; the length filter keeps it out.
  const masked = secrets.reduce((text, secret) => text.replaceAll(secret, '[redacted]'), message);
  // An untouched error keeps its class and stack. A masked one is built anew, because the old one
  // still holds the key.
  return masked === message ? error : new Error(masked);
}
