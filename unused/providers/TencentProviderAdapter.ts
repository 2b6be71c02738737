/*
 * Orders pictures from Hunyuan and videos from VOD. Each run splits the key into a credential and
 * keeps it with the abort signal in a session that its requests share through `#call`. Pictures
 * come straight in the answer and are reshaped for `writeImages`; a video starts as a task that is
 * polled until an address or a failure appears. The helpers below the class read answers whose
 * parts may stand in several places.
 */
import { readFile } from 'node:fs/promises';
import type { ProductShotRequest, VideoGenerationResult } from '../../shared/records/generation.ts';
import { getVideoModelMeta } from '../../shared/videoModelCatalogue.ts';
import { ChinaProviderAdapter } from './ChinaProviderAdapter.ts';
import { fetchTencentCloud, splitTencentCredential, type TencentCredential } from './fetchTencentCloud.ts';
import { findText, readList, readValue } from './providerAnswers.ts';
import { aspectRatioToTencentResolution, normalizeImageCount, normalizeVideoDuration } from './providerParameters.ts';
import type { ProviderImageResult, ProviderRunContext, ProviderVideoRequest } from './providerRecords.ts';

interface TencentSession {
  credential: TencentCredential;
  signal: AbortSignal;
}

/** Tencent Cloud: Hunyuan for pictures, VOD for videos. */
export class TencentProviderAdapter extends ChinaProviderAdapter {
  readonly id = 'tencent';
  protected override readonly aspectRatios = ['1:1'];

  override generateProductShot(
    request: ProductShotRequest,
    context: ProviderRunContext,
  ): Promise<ProviderImageResult[]> {
    return this.run(context, async (signal) => {
      const session = { credential: splitTencentCredential(context.apiKey), signal };
      // Only this exact id selects `TextToImage`; an empty or unknown one goes to the rapid
      // action.
      const action = request.modelId === 'hunyuan-image' ? 'TextToImage' : 'TextToImageRapid';
      const body = {
        Prompt: context.prompt,
        ImageBase64: await readFile(request.sourceImagePath, 'base64'),
        Resolution: aspectRatioToTencentResolution(request.aspectRatio),
        LogoAdd: 0,
      };
      const count = normalizeImageCount(request.outputCount);
      const items: object[] = [];
      // Sends at most one request for each picture ordered and stops early once there are enough:
      // for 3 pictures, answers with 1 and 2 need two requests. An empty answer uses up a turn, so
      // the loop must end.
      for (let sent = 0; sent < count && items.length < count; sent += 1) {
        items.push(...listImages(await this.#call('hunyuan', action, body, session)));
      }
      return this.writeImages(items, request, context);
    });
  }

  override generateProductVideo(
    request: ProviderVideoRequest,
    context: ProviderRunContext,
  ): Promise<VideoGenerationResult> {
    return this.run(context, async (signal) => {
      const session = { credential: splitTencentCredential(context.apiKey), signal };
      const model = getVideoModelMeta(this.id, this.getVideoModel(request));
      // This and the SubAppId are checked before the image is read and the task is ordered, so bad
      // settings start no work.
      if (!model?.tencentVod) throw new Error('当前腾讯视频模型未配置官方 VOD AIGC 参数。');
      const subAppId = readSubAppId(request);
      // `SessionId` keeps only ASCII letters, digits, `_` and `-` of the job id, at most 64 of
      // them: `job:12/a` becomes `job12a`. If nothing is left, the clock supplies one. Sound is
      // enabled only when the request wants it and the model supports it.
      const answer = await this.#call(
        'vod',
        'CreateAigcVideoTask',
        {
          SubAppId: subAppId,
          ModelName: model.tencentVod.modelName,
          ModelVersion: model.tencentVod.modelVersion,
          FileInfos: [
            {
              Type: 'Base64',
              Category: 'Image',
              Usage: model.tencentVod.fileUsage,
              Base64: await readFile(request.sourceImagePath, 'base64'),
            },
          ],
          Prompt: context.prompt,
          EnhancePrompt: 'Disabled',
          OutputConfig: {
            StorageMode: 'Temporary',
            Duration: normalizeVideoDuration(request.durationSeconds),
            Resolution: request.resolution.toUpperCase(),
            AspectRatio: request.aspectRatio,
            AudioGeneration: request.enableAudio && model.supportsAudio ? 'Enabled' : 'Disabled',
          },
          SessionId: context.jobId.replace(/[^\w-]/g, '').slice(0, 64) || `tovira-${this.clock.now()}`,
        },
        session,
      );
      const taskId = findText(answer, 'TaskId');
      if (!taskId) throw new Error('Tencent VOD returned no video task id.');
      const url = await this.pollTencentVodTask({ SubAppId: subAppId, TaskId: taskId }, session);
      return this.writeVideoFromUrl(url, `tencent-vod-${taskId}`, request, context);
    });
  }

  /** Gives the video's address. */
  protected pollTencentVodTask(body: { SubAppId: number; TaskId: string }, session: TencentSession): Promise<string> {
    const task = 'Tencent VOD video generation';
    // 120 pauses of 5 seconds wait 10 minutes in all.
    return this.poll({ times: 120, pauseMs: 5000, task }, session.signal, async () => {
      const answer = await this.#call('vod', 'DescribeTaskDetail', body, session);
      const url = findVodVideoUrl(answer);
      // An address wins over a failure code in the same answer.
      if (!url && hasVodTaskFailed(answer)) throw new Error(findVodMessage(answer) ?? `${task} task failed.`);
      return url;
    });
  }

  #call(service: 'hunyuan' | 'vod', action: string, body: object, session: TencentSession): Promise<unknown> {
    // `now` is read for each request, so a late question in a long poll does not carry the time of
    // the first.
    return fetchTencentCloud({
      service,
      address: this.addresses[service],
      action,
      body,
      now: this.clock.now(),
      ...session,
    });
  }
}

function listImages(answer: unknown): object[] {
  const images = [...readList(answer, 'ResultImageList'), readValue(answer, 'ResultImage')];
  const url = findText(answer, 'ResultImageUrl');
  // Gives the shapes that `writeOneImage` reads. The filter drops an absent `ResultImage`; an
  // answer without pictures gives an empty list.
  return [...images.filter(Boolean).map((image) => ({ b64_json: image })), ...(url ? [{ url }] : [])];
}

function readSubAppId({ tencentVodSubAppId = '' }: ProviderVideoRequest): number {
  const text = tencentVodSubAppId.trim();
  if (!text) throw new Error('腾讯云点播 AIGC 生视频需要先在设置中填写 SubAppId。');
  if (!/^\d+$/.test(text)) throw new Error('腾讯云点播 SubAppId 必须是非负整数。');
  // Only digits get here, so `Number` cannot give NaN; `0` is allowed.
  return Number(text);
}

// The answer names the task after its kind, and its parts stand in one of these.
const vodTasks = ['AigcVideoTask', 'MediaProcessTask', 'Task'];

function findVodVideoUrl(answer: unknown): string | undefined {
  for (const task of vodTasks) {
    const output = readValue(answer, `${task}.Output`);
    const files = readList(output, 'FileInfos').map((file) => findText(file, 'FileUrl', 'Url', 'MediaUrl'));
    const url = findText(output, 'FileUrl', 'Url', 'VideoUrl') ?? files.find(Boolean);
    if (url) return url;
  }
  return undefined;
}

function hasVodTaskFailed(answer: unknown): boolean {
  return [answer, ...vodTasks.map((task) => readValue(answer, task))].some((part) => {
    const status = findText(part, 'Status')?.toLowerCase() ?? '';
    const code = readValue(part, 'ErrCode');
    // One failed part is enough. `Finished` with code 0 is no failure, while code 5 is one under
    // any status; a code that is text does not count.
    return ['fail', 'failed', 'error', 'aborted'].includes(status) || (typeof code === 'number' && code !== 0);
  });
}

function findVodMessage(answer: unknown): string | undefined {
  const places = ['', ...vodTasks.map((task) => `${task}.`)];
  // Every `Message` place is listed before any `ErrCodeExt`, and the empty prefix stands for the
  // answer itself.
  return findText(answer, ...places.map((place) => `${place}Message`), ...places.map((place) => `${place}ErrCodeExt`));
}
