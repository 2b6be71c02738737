/*
 * Orders pictures and videos from DashScope, both through `#create`, which asks for asynchronous
 * work; the answer then names a task, and its state is asked for until results come. Picture tasks
 * are polled here, whereas video tasks go through the loop of the base class, which uses
 * `getTaskUrl` and `videoQueries` from here.
 */
import type { ProductShotRequest } from '../../shared/records/generation.ts';
import { BearerProviderAdapter, findMessage, type ProviderCall } from './BearerProviderAdapter.ts';
import { hideKey } from './ChinaProviderAdapter.ts';
import { fetchAnswer, findText, readList } from './providerAnswers.ts';
import { aspectRatioToSize, normalizeVideoDuration, videoAspectRatioToAliyunSize } from './providerParameters.ts';
import type { ProviderVideoRequest } from './providerRecords.ts';

/** Alibaba Cloud DashScope: it answers with tasks that have to be asked after. */
export class AliyunProviderAdapter extends BearerProviderAdapter {
  readonly id = 'aliyun';
  protected readonly label = 'Aliyun';
  /**
   * At the base class's pause of 3000 ms, 80 questions make 240 seconds of waiting.
   */
  protected readonly videoQueries = 80;

  override async validateKey(apiKey: string): Promise<boolean> {
    const answer = await fetchAnswer(`${this.addresses.dashScope}/api/v1/models`, {
      headers: { Authorization: `Bearer ${apiKey}` },
    }).catch((error: unknown) => {
      // This call does not go through `run`, so it has to mask the key in a failure itself.
      throw hideKey(error, apiKey);
    });
    return answer.ok;
  }

  protected override async requestImageBatch(
    request: ProductShotRequest,
    count: number,
    call: ProviderCall,
  ): Promise<unknown[]> {
    const answer = await this.#create('Aliyun request', 'image2image/image-synthesis', call, {
      model: this.getImageModel(request),
      input: { prompt: call.prompt, image_url: call.source },
      parameters: { n: count, size: aspectRatioToSize(request.aspectRatio) },
    });
    // Finished pictures in the first answer make polling needless.
    const results = readList(answer, 'output.results');
    if (results.length > 0) return results;
    const taskId = findText(answer, 'output.task_id');
    if (!taskId) throw new Error('Aliyun returned no task id or image data.');
    return this.pollTask(taskId, call);
  }

  protected pollTask(taskId: string, call: ProviderCall): Promise<unknown[]> {
    const task = 'Aliyun image generation';
    // 40 pauses of 1500 ms wait 60 seconds in all.
    return this.poll({ times: 40, pauseMs: 1500, task }, call.signal, async () => {
      const answer = await this.send('Aliyun task query', this.getTaskUrl(taskId), call);
      const status = findText(answer, 'output.task_status');
      if (status === 'FAILED') throw new Error(findMessage(answer) ?? `${task} task failed.`);
      const results = readList(answer, 'output.results');
      // Undefined makes `poll` ask again, also for a success that lists no results yet.
      return status === 'SUCCEEDED' && results.length > 0 ? results : undefined;
    });
  }

  protected override requestVideo(request: ProviderVideoRequest, call: ProviderCall): Promise<unknown> {
    const { aspectRatio, durationSeconds, resolution, watermark } = request;
    return this.#create('Aliyun video request', 'video-generation/video-synthesis', call, {
      model: this.getVideoModel(request),
      input: { prompt: call.prompt, img_url: call.source },
      parameters: {
        duration: normalizeVideoDuration(durationSeconds),
        resolution,
        size: videoAspectRatioToAliyunSize(aspectRatio, resolution),
        watermark,
      },
    });
  }

  protected override getTaskUrl(taskId: string): string {
    // The id comes from the service; encoding keeps a slash in it from changing the path.
    return `${this.addresses.dashScope}/api/v1/tasks/${encodeURIComponent(taskId)}`;
  }

  #create(subject: string, service: string, call: ProviderCall, body: object): Promise<unknown> {
    const url = `${this.addresses.dashScope}/api/v1/services/aigc/${service}`;
    // The extra header gets through because there is a body: `send` drops such headers without
    // one.
    return this.send(subject, url, call, body, { 'X-DashScope-Async': 'enable' });
  }
}
