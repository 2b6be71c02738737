/*
 * Serves input uploads, image jobs and video jobs. A creation first looks for a job with the same
 * idempotency key; only without one does it read the request, build an order, keep the pictures
 * and create the job. Creations and reads then pass through advance, which starts the runner,
 * waits for it to settle and looks the job up again, and the medium's own describe function shapes
 * the answer. Reading, cancelling and fetching artifacts are the same for both media, so they
 * share one set of routes.
 */
import { readImageSize } from '../../main/utils/imageCodec.ts';
import { HttpError, malformed, notFound } from '../http/HttpError.ts';
import { readChoice, readText, readWhole } from '../http/fields.ts';
import { Reply } from '../http/Reply.ts';
import type { Routes } from '../http/routes.ts';
import type { Services } from '../createServices.ts';
import { createImageOrder, type ImageOrder, quoteImages } from './imageOrder.ts';
import type { Job, Media } from './Jobs.ts';
import { checkInput, type JobInput, readJobRequest } from './readJobRequest.ts';
import { createVideoOrder, quoteVideo, type VideoOrder } from './videoOrder.ts';

/**
 * The groups are merged by key, so a later group would silently replace a route of the same method
 * and path in an earlier one.
 */
export const jobRoutes = (services: Services): Routes => ({
  ...inputRoutes(services),
  ...imageRoutes(services),
  ...videoRoutes(services),
});

const inputRoutes = ({ assets, switches }: Services): Routes => ({
  'GET /api/storage/status': () => ({ cosEnabled: switches.cosEnabled }),
  'POST /api/generation/input-assets/uploads': async (call) => {
    const body = await call.readJson();
    const mimeType = readText(body, 'mimeType');
    const sizeBytes = readWhole(body, 'sizeBytes');
    checkInput(mimeType, sizeBytes);
    return assets.announce(call.userId, {
      purpose: 'input',
      role: readChoice(body, 'role', ['source', 'mask', 'reference']),
      mimeType,
      originalName: readText(body, 'originalName'),
      sizeBytes,
      sha256: readText(body, 'sha256'),
    });
  },
  'POST /api/generation/input-assets/*/complete': async (call) => {
    const uploadToken = readText(await call.readJson(), 'uploadToken');
    const { id } = await assets.complete(call.userId, call.parts[0] ?? '', uploadToken);
    return { id };
  },
});

const imageRoutes = (services: Services): Routes => {
  const { assets, catalogue, jobs } = services;
  const describe = (job: Job) => {
    // The cast relies on the job having been created or looked up as 'image' before it gets here.
    const { pictures } = job.order as ImageOrder;
    return {
      id: job.id,
      status: job.status,
      artifacts: job.artifacts.map(({ id, position, mimeType, sizeBytes }) => {
        // An artifact's position is its index in the order's pictures. Without an entry there, an
        // artifact at position 2 is answered with outputIndex 2 and no presetId.
        const { presetId, outputIndex = position } = pictures[position] ?? {};
        return { id, presetId, outputIndex, mimeType, sizeBytes };
      }),
      errorMessage: job.errorMessage ?? undefined,
      chargedPoints: jobs.getCharge(job),
    };
  };
  return {
    'POST /api/generation/image-quotes': async (call) => quoteImages(await call.readJson(), catalogue),
    'POST /api/generation/image-jobs': async (call) => {
      const { idempotencyKey, userId } = call;
      // A repeated request finds its first job here, so its body isn't read, no pictures are kept
      // and no second order is made.
      let job = jobs.findByKey(userId, 'image', idempotencyKey);
      if (!job) {
        const { request, inputs } = await readJobRequest(call, assets);
        const order = createImageOrder(request, catalogue);
        // Has to come before keepAll, so that an order without its needed pictures is refused
        // before those are stored.
        requireInputs(order, inputs);
        const inputIds = await keepAll(inputs);
        job = jobs.create(userId, 'image', idempotencyKey, order, inputIds);
      }
      return describe(await advance(services, job));
    },
    ...sharedRoutes(services, 'image', describe),
  };
};

const videoRoutes = (services: Services): Routes => {
  const { assets, catalogue, files, jobs } = services;
  return {
    'POST /api/generation/video-jobs/quote': async (call) => quoteVideo(await call.readJson(), catalogue),
    'POST /api/generation/video-jobs': async (call) => {
      const { idempotencyKey, userId } = call;
      let job = jobs.findByKey(userId, 'video', idempotencyKey);
      if (!job) {
        const { request, inputs } = await readJobRequest(call, assets);
        // The ids come in the order of the inputs. Exactly one is allowed: with none frameId is
        // undefined, with two the rest isn't empty, and both are refused.
        const [frameId, ...others] = await keepAll(inputs);
        if (!frameId || others.length > 0) throw malformed('请添加一张视频首帧图片。');
        // The order needs the frame's size to count tokens. It is read from the kept asset's file,
        // so keepAll must have finished; a failed read becomes a 422 for the user.
        const frame = await readImageSize(files.path(assets.get(userId, frameId).file)).catch(() => {
          throw new HttpError(422, '视频首帧图片无法读取，请更换后重试。');
        });
        job = jobs.create(userId, 'video', idempotencyKey, createVideoOrder(request, frame, catalogue), [frameId]);
      }
      return describeVideoJob(await advance(services, job));
    },
    ...sharedRoutes(services, 'video', describeVideoJob),
  };
};

function describeVideoJob(job: Job) {
  const { durationSeconds, resolution, completionTokens } = job.order as VideoOrder;
  // Spreading false adds nothing, so duration, resolution and tokens appear in the answer only
  // once there is an artifact.
  const isMade = job.artifacts.length > 0;
  return {
    id: job.id,
    status: job.status,
    artifacts: job.artifacts.map(({ id, mimeType, sizeBytes }) => {
      // Must stay in step with the artifact route that sharedRoutes builds for 'video'.
      const downloadUrl = `/api/generation/video-jobs/${job.id}/artifacts/${id}`;
      return { id, mimeType, sizeBytes, downloadUrl };
    }),
    errorMessage: job.errorMessage ?? undefined,
    ...(isMade && { actualDurationSeconds: durationSeconds, durationSeconds, resolution, completionTokens }),
  };
}

const sharedRoutes = (services: Services, media: Media, describe: (job: Job) => object): Routes => {
  const { jobs, files } = services;
  const path = `/api/generation/${media}-jobs/*`;
  return {
    // Reading drives the job too: each poll calls the runner's start again before it answers.
    [`GET ${path}`]: async ({ userId, parts: [id = ''] }) =>
      describe(await advance(services, jobs.get(userId, media, id))),
    // Finishing takes only the job's id, so the lookup by user and medium has to come first.
    [`POST ${path}/cancel`]: ({ userId, parts: [id = ''] }) =>
      describe(jobs.finish(jobs.get(userId, media, id).id, 'canceled')),
    [`GET ${path}/artifacts/*`]: ({ userId, parts: [id = '', artifactId] }) => {
      // Searches only the artifacts of this job, so an artifact id that belongs to another job is
      // answered as not found.
      const artifact = jobs.get(userId, media, id).artifacts.find((one) => one.id === artifactId);
      if (!artifact) throw notFound();
      return new Reply(files.path(artifact.id), { 'content-type': artifact.mimeType });
    },
  };
};

/** Sees to it that the job is worked on, and answers how it stands. */
async function advance({ jobs, runner }: Services, job: Job): Promise<Job> {
  runner.start(job);
  await runner.settle(job.id);
  // Looks the job up again, so that the answer shows how it stands after the wait, whatever the
  // object passed in still says.
  return jobs.require(job.id);
}

/**
 * Text to image needs no picture, every other capability needs a source, and those starting with
 * 'multi_ref' need a reference as well. A mask alone never satisfies any of them.
 */
function requireInputs({ capability }: ImageOrder, inputs: JobInput[]): void {
  const has = (role: JobInput['role']): boolean => inputs.some((input) => input.role === role);
  if (capability.startsWith('text_to_image')) return;
  if (!has('source')) throw malformed('当前生成模式需要一张商品主图，请先添加商品主图。');
  if (capability.startsWith('multi_ref') && !has('reference')) {
    throw malformed('多参考图模式需要商品主图和至少一张参考图。');
  }
}

/**
 * One failed keep rejects the whole, so no job is created then, though the other keeps have
 * already been started.
 */
const keepAll = (inputs: JobInput[]): Promise<string[]> => Promise.all(inputs.map(({ keep }) => keep()));
