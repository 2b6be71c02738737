/*
 * Carries out picture and video runs for services that take a bearer key. Both kinds read the
 * source image into one `ProviderCall`, which the requests of the run share, and work inside the
 * `run` of the base class, so they can be cancelled and their failures are masked. Subclasses
 * supply the requests and the task address; the shared code here repeats batches, polls video
 * tasks and finds addresses in answers of different shapes.
 */
import { readFile } from 'node:fs/promises';
import type { ProductShotRequest, VideoGenerationResult } from '../../shared/records/generation.ts';
import { ChinaProviderAdapter } from './ChinaProviderAdapter.ts';
import { fetchAnswer, findText, readList } from './providerAnswers.ts';
import { normalizeImageCount } from './providerParameters.ts';
import type { ProviderImageResult, ProviderRunContext, ProviderVideoRequest } from './providerRecords.ts';

/** What a run hands to each of its calls. */
export interface ProviderCall {
  apiKey: string;
  prompt: string;
  /** The source image as a data URL. */
  source: string;
  signal: AbortSignal;
}

/** The services that take the key as a bearer token; their tasks read alike. */
export abstract class BearerProviderAdapter extends ChinaProviderAdapter {
  /** As the failures name the service. */
  protected abstract readonly label: string;
  protected abstract readonly videoQueries: number;

  protected abstract requestImageBatch(
    request: ProductShotRequest,
    count: number,
    call: ProviderCall,
  ): Promise<unknown[]>;
  protected abstract requestVideo(request: ProviderVideoRequest, call: ProviderCall): Promise<unknown>;
  protected abstract getTaskUrl(taskId: string): string;

  override generateProductShot(
    request: ProductShotRequest,
    context: ProviderRunContext,
  ): Promise<ProviderImageResult[]> {
    return this.run(context, async (signal) => {
      const call = await createCall(request, context, signal);
      const count = normalizeImageCount(request.outputCount);
      const items: unknown[] = [];
      // One request may give fewer pictures than asked. For 4 pictures with 3 in the first batch,
      // the second asks for 1. An empty batch ends the loop, which could otherwise go on without
      // end; `writeImages` then reports the shortage.
      while (items.length < count) {
        const batch = await this.requestImageBatch(request, count - items.length, call);
        if (batch.length === 0) break;
        items.push(...batch);
      }
      return this.writeImages(items, request, context);
    });
  }

  override generateProductVideo(
    request: ProviderVideoRequest,
    context: ProviderRunContext,
  ): Promise<VideoGenerationResult> {
    return this.run(context, async (signal) => {
      const call = await createCall(request, context, signal);
      const answer = await this.requestVideo(request, call);
      const url = findVideoUrl(answer);
      // An answer that already holds an address skips polling; the file name then has no task id.
      if (url) return this.writeVideoFromUrl(url, `${this.id}-video`, request, context);
      const taskId = findText(answer, 'output.task_id', 'data.task_id', 'data.id', 'task_id', 'id');
      if (!taskId) throw new Error(`${this.label} returned no video task id or video url.`);
      const taskUrl = await this.pollVideoTask(taskId, call);
      return this.writeVideoFromUrl(taskUrl, `${this.id}-${taskId}`, request, context);
    });
  }

  /** Gives the video's address. */
  protected pollVideoTask(taskId: string, call: ProviderCall): Promise<string> {
    const task = `${this.label} video generation`;
    // The waiting time in all is `videoQueries` times 3 seconds.
    return this.poll({ times: this.videoQueries, pauseMs: 3000, task }, call.signal, async () => {
      const answer = await this.send(`${this.label} video task query`, this.getTaskUrl(taskId), call);
      const url = findVideoUrl(answer);
      const status = findText(answer, 'output.task_status', 'data.status', 'status')?.toLowerCase() ?? '';
      // An address counts even beside a failed status. Without one, a status outside this list,
      // even an unknown one, only leads to the next question.
      if (!url && ['failed', 'error', 'canceled', 'cancelled'].includes(status)) {
        throw new Error(findMessage(answer) ?? `${task} task failed.`);
      }
      return url;
    });
  }

  /** Posts the body when there is one. The subject names the request in a failure without words of its own. */
  protected async send(
    subject: string,
    url: string,
    { apiKey, signal }: ProviderCall,
    body?: object,
    headers?: Record<string, string>,
  ): Promise<unknown> {
    // Without a body this is a GET, and `headers` are left out too.
    const answer = await fetchAnswer(url, {
      headers: { Authorization: `Bearer ${apiKey}`, ...(body && { 'Content-Type': 'application/json', ...headers }) },
      ...(body && { method: 'POST', body: JSON.stringify(body) }),
      signal,
    });
    // The service's own words may quote the key; `run` masks them further up.
    if (!answer.ok) throw new Error(findMessage(answer.body) ?? `${subject} failed with HTTP ${answer.status}`);
    return answer.body;
  }
}

async function createCall(
  { sourceImagePath }: { sourceImagePath: string },
  context: ProviderRunContext,
  signal: AbortSignal,
): Promise<ProviderCall> {
  const { apiKey, prompt, sourceMimeType } = context;
  // A PNG becomes `data:image/png;base64,` and its encoded bytes.
  const source = `data:${sourceMimeType};base64,${await readFile(sourceImagePath, 'base64')}`;
  return { apiKey, prompt, source, signal };
}

export const findMessage = (answer: unknown): string | undefined => findText(answer, 'message', 'error.message');

function findVideoUrl(answer: unknown): string | undefined {
  const results = readList(answer, 'output.results').map((result) => findText(result, 'video_url', 'url'));
  // Tries `output` first, then the first listed result with an address, and last `content`, `data`
  // and `data.content`, each with `video_url` before `url`.
  return (
    findText(answer, 'output.video_url', 'output.url') ??
    results.find(Boolean) ??
    findText(answer, ...['content', 'data', 'data.content'].flatMap((place) => [`${place}.video_url`, `${place}.url`]))
  );
}
