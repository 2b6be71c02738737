/*
 * Turns one position of a job into a finished file: it loads the job's inputs, takes what belongs
 * to that position from the stored order and calls the video or image renderer. The returned
 * function fits JobRunner's draw, which is called for one position at a time, so the inputs are
 * read again for each file.
 */
import { detectImageMimeType } from '../../shared/imageFileValidation.ts';
import { hasTooManyScans } from '../../shared/node/hasTooManyScans.ts';
import type { Renderers } from '../render/contract.ts';
import { randomFrom } from '../render/randomFrom.ts';
import { Refusal } from '../render/Refusal.ts';
import type { Assets } from '../storage/Assets.ts';
import type { FileStore } from '../storage/FileStore.ts';
import type { ImageOrder } from './imageOrder.ts';
import type { DrawnFile } from './JobRunner.ts';
import { createOriginFinder, seedOf } from './createOriginFinder.ts';
import type { Job, Jobs } from './Jobs.ts';
import type { VideoOrder } from './videoOrder.ts';

/** Hands a job's order and its inputs to the models. */
export function createJobDrawing(jobs: Jobs, assets: Assets, files: FileStore, renderers: Renderers) {
  const findOrigin = createOriginFinder(jobs, assets, files);
  return async (job: Job, position: number, signal: AbortSignal): Promise<DrawnFile> => {
    const inputs = await Promise.all(
      job.inputIds.map(async (id) => {
        const { role, file } = assets.get(job.userId, id);
        const bytes = await files.read(file);
        // A Refusal, unlike other errors, gives JobRunner the text that it stores with a job whose
        // files are missing.
        if (hasTooManyScans(bytes)) throw new Refusal('图片格式异常，请重新导出后重试。');
        return { role, bytes };
      }),
    );
    // The reads above take no signal, so a cancellation during them is noticed here, before a
    // model is called.
    signal.throwIfAborted();
    const [source, mask] = ['source', 'mask'].map((role) => inputs.find((input) => input.role === role)?.bytes);
    if (job.media === 'video') {
      if (!source) throw new Error('The first frame is missing.');
      return renderers.renderVideo({ ...(job.order as VideoOrder), frame: source }, signal);
    }
    const { pictures, ...order } = job.order as ImageOrder;
    // outputIndex also shifts the variant below: if the job's id draws 0.5, the base is 30 and
    // outputIndex 2 gets variant 32.
    const { prompt = '', presetId, outputIndex = 0 } = pictures[position] ?? {};
    const references = inputs.filter(({ role }) => role === 'reference').map(({ bytes }) => bytes);
    const seed = seedOf(job, position);
    // Whoever orders the same again wants to see something else.
    const variant = outputIndex + Math.floor(randomFrom(job.id)() * 60);
    // Orders with a purpose work on the picture as it is, so the search through earlier jobs is
    // skipped for them.
    const origin = source && !order.purpose ? await findOrigin(job.userId, source) : undefined;
    const wish = { ...order, prompt, presetId, seed, variant };
    const bytes = await renderers.renderImage({ ...wish, source, origin, mask, references }, signal);
    // The bytes decide the type; the ordered format counts only when they are not recognised.
    return { bytes, mimeType: detectImageMimeType(bytes) ?? `image/${order.format}` };
  };
}
