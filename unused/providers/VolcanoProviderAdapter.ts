/*
 * Sends picture and video requests for one provider through the `send` it inherits, and gives the
 * base class the address of a running task. A picture request returns its list of results straight
 * from the answer, while a video request returns the raw answer of the task's creation. Creating a
 * task and asking for it share one base address, so the two can't drift apart.
 */
import type { ProductShotRequest } from '../../shared/records/generation.ts';
import { BearerProviderAdapter, type ProviderCall } from './BearerProviderAdapter.ts';
import { readList } from './providerAnswers.ts';
import { aspectRatioToVolcanoSize, normalizeVideoDuration } from './providerParameters.ts';
import type { ProviderVideoRequest } from './providerRecords.ts';

/** Volcengine Ark: pictures come at once, videos as tasks. */
export class VolcanoProviderAdapter extends BearerProviderAdapter {
  readonly id = 'volcano';
  protected readonly label = 'Volcano';
  protected readonly videoQueries = 100;

  protected override async requestImageBatch(
    request: ProductShotRequest,
    count: number,
    call: ProviderCall,
  ): Promise<unknown[]> {
    // The chosen model also decides the size table: for "1:1" a Seedream 4.0 model gets 2048x2048,
    // others 1024x1024.
    const model = this.getImageModel(request);
    const answer = await this.send('Volcano request', `${this.addresses.ark}/api/v3/images/generations`, call, {
      model,
      prompt: call.prompt,
      image: call.source,
      response_format: 'b64_json',
      size: aspectRatioToVolcanoSize(request.aspectRatio, model),
      n: count,
      watermark: false,
    });
    return readList(answer, 'data');
  }

  protected override requestVideo(request: ProviderVideoRequest, call: ProviderCall): Promise<unknown> {
    // The short name `ratio` matters: the key becomes both a field of `parameters` and the flag
    // `--ratio` in the prompt.
    const { aspectRatio: ratio, resolution, watermark } = request;
    const duration = normalizeVideoDuration(request.durationSeconds);
    return this.send('Volcano video request', this.#tasksUrl, call, {
      model: this.getVideoModel(request),
      content: [
        { type: 'text', text: buildVolcanoVideoPrompt(call.prompt, { ratio, duration, resolution, watermark }) },
        { type: 'image_url', image_url: { url: call.source } },
      ],
      parameters: { ratio, duration, resolution, watermark },
    });
  }

  protected override getTaskUrl(taskId: string): string {
    return `${this.#tasksUrl}/${encodeURIComponent(taskId)}`;
  }

  get #tasksUrl(): string {
    return `${this.addresses.ark}/api/v3/contents/generations/tasks`;
  }
}

/** Some models read their parameters from the prompt only. */
function buildVolcanoVideoPrompt(prompt: string, parameters: Record<string, string | number | boolean>): string {
  // Each key turns into a flag, so { ratio: '16:9', duration: 5 } adds "--ratio 16:9 --duration 5"
  // after the prompt.
  const options = Object.entries(parameters).map(([name, value]) => `--${name} ${value}`);
  // An empty prompt is dropped, so the text then starts with the first flag and not with a space.
  return [prompt, ...options].filter(Boolean).join(' ');
}
