/*
 * Describes the things users pay for in one common form, so that a test can put the same story to
 * each of them. `prepare` does the free part and returns the click that costs; `stop` and `retry`
 * act on what was ordered, and `read` translates the service's own status into a `WishStatus`. A
 * wish keeps no studio: each method gets one and finds its work again in that studio's database or
 * services, so a story can go on with the studio that a restart returns. The exception is
 * `videoKeys`, which remembers a user's latest video order in this module.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import sharp from 'sharp';
import type { CanvasAiEditTask } from '../../shared/records/canvas.ts';
import type { GenerationJob, ProductShotRequest } from '../../shared/records/generation.ts';
import type { AiRatioAdaptationTask } from '../../shared/records/images.ts';
import type { WorkflowNode } from '../../shared/records/workflow.ts';
import type { Studio } from './openStudio.ts';
import { describeFilm, describePictures } from './paidRequests.ts';

/** What the user sees of a wish: still open, made, ended without (all of) its files, or stopped. */
export type WishStatus = 'open' | 'made' | 'failed' | 'stopped';

/** Something that users pay for, as they order, stop and repeat it. */
export interface PaidWish {
  /** The credits for one file. */
  price: number;
  /**
   * The price is for one file, so a whole order comes to both multiplied: the series costs 4 × 3 =
   * 12.
   */
  fileCount: number;
  /** All that comes before the click that costs. */
  prepare: (at: Studio) => Promise<() => Promise<unknown>>;
  /** Answers whether there was something that the user could stop. Without it the user waits for the end. */
  stop?: (at: Studio) => Promise<boolean>;
  /** The click that follows a failure. */
  retry: (at: Studio) => Promise<unknown>;
  /**
   * Files can be listed without the status 'made', for example when some of a series failed.
   */
  read: (at: Studio) => Promise<{ status: WishStatus; files: string[] }>;
}

const ignore = (): void => undefined;
const cloudModel = { providerId: 'tovira-cloud', modelId: 'gpt-image-2' };
/**
 * Made once, while the module loads. `createEditWish` uses it both as source and as mask.
 */
const png = await sharp({ create: { width: 80, height: 100, channels: 4, background: 'teal' } })
  .png()
  .toBuffer();

/**
 * 'partial' counts as failed: some files are there, but not all that were ordered.
 */
const jobStatuses: Record<GenerationJob['status'], WishStatus> = {
  queued: 'open',
  running: 'open',
  completed: 'made',
  partial: 'failed',
  failed: 'failed',
  canceled: 'stopped',
};
const listFiles = (job: GenerationJob): string[] =>
  job.mediaType === 'video'
    ? job.results.map(({ videoPath }) => videoPath)
    : job.results.map(({ imagePath }) => imagePath);

/**
 * `generate` takes the key from outside, so that `createJobWish` decides which clicks count as a
 * new order.
 */
type JobWish = Pick<PaidWish, 'price' | 'fileCount' | 'stop'> & {
  generate: (at: Studio, idempotencyKey: string) => Promise<unknown>;
};

/** Pictures and videos are jobs of the history. */
function createJobWish({ generate, ...wish }: JobWish): PaidWish {
  return {
    ...wish,
    // Jobs need no quote, so nothing happens before the click. The key is drawn inside the click:
    // calling it twice makes two orders.
    prepare: async (at) => () => generate(at, randomUUID()),
    // A new key makes this an order of its own and not a repetition of the failed one.
    retry: (at) => generate(at, randomUUID()),
    read: async (at) => {
      const jobs = at.database.listJobs(at.userId);
      // One open job keeps the wish open, whatever the others say. Otherwise the first job of the
      // list decides, and no job at all reads as failed. Files are gathered from every job: with a
      // completed job listed before a failed one, the wish is 'made' and shows what both have.
      const isOpen = jobs.some(({ status }) => jobStatuses[status] === 'open');
      return { status: isOpen ? 'open' : jobStatuses[jobs[0]?.status ?? 'failed'], files: jobs.flatMap(listFiles) };
    },
  };
}

const createPictures = (request: Partial<ProductShotRequest>, price: number, fileCount: number): PaidWish =>
  createJobWish({
    price,
    fileCount,
    generate: (at, idempotencyKey) => {
      const single = { generationCapability: 'image_to_image_single', outputCount: 1 } as const;
      // Later spreads win: a single picture is the default, the wish's `request` may turn it into
      // a batch of 3, and the key of this click comes last.
      const content = describePictures(at, { ...single, ...request, idempotencyKey });
      return at.images.generate(content, ignore, at.userId);
    },
    stop: async (at) => {
      const [job] = at.database.listJobs(at.userId);
      // Without a job there is nothing whose id could be cancelled.
      if (!job || jobStatuses[job.status] !== 'open') return false;
      await at.images.cancel(job.id, at.userId);
      return true;
    },
  });

/**
 * The photo reaches a workflow through its queue, so a video node gets the settings without a
 * path.
 */
const { sourceImagePath: _none, ...filmSettings } = describeFilm({ photo: '' });

/** The page stops a video by the key of its order, which may not have a job yet. */
const videoKeys = new Map<string, string>();

/**
 * Builds a queue and two steps. `change` applies to both steps, `first` to the first one alone,
 * where it wins over `change`.
 */
function createWorkflowWish(change: Partial<WorkflowNode>, price: number, first: Partial<WorkflowNode> = {}): PaidWish {
  // These two take the first project and its first queue item, so `prepare` must have run for this
  // user before; otherwise there is nothing to read and they throw.
  const readProject = (at: Studio) => at.database.listCanvasProjects(at.userId)[0]!.id;
  const readItem = (at: Studio) => at.database.listCanvasQueue(at.userId, readProject(at))[0]!;
  const whenResting = async ({ workflows }: Studio): Promise<void> => {
    // Asks every millisecond of real time; the studio's own clock plays no part.
    while (workflows.hasActiveWork()) await pause(1);
  };
  const node = { title: 'node', x: 0, y: 0, width: 300, height: 200, status: 'idle' } as const;
  const edge = { fromPort: 'image', toPort: 'sourceImage', dataType: 'image' } as const;
  const textEdge = { fromPort: 'prompt', toPort: 'prompt', dataType: 'prompt' } as const;
  return {
    price,
    fileCount: 2,
    prepare: async (at) => {
      const shot = { ...node, kind: 'imageToImage', ...cloudModel, prompt: '木桌上' } as const;
      // The second edge depends on the kind of workflow. Pictures form a chain, in which the
      // second step works on the first one's picture. Videos both start from the queue, as a video
      // can't be the source image of the next. When `first` sets a kind, its text goes into the
      // second step's prompt.
      const { id } = await at.database.saveCanvasProject(at.userId, {
        title: '夏季上新',
        canvasKind: 'infinite',
        nodes: [],
        workflowNodes: [
          { ...node, id: 'queue', kind: 'imageQueue' },
          { ...shot, id: 'first', ...change, ...first },
          { ...shot, id: 'second', prompt: '阳光', ...change },
        ],
        workflowEdges: [
          { id: '1', fromNodeId: 'queue', toNodeId: 'first', ...edge },
          {
            id: '2',
            fromNodeId: change.kind === 'video' ? 'queue' : 'first',
            toNodeId: 'second',
            ...(first.kind ? textEdge : edge),
          },
        ],
      });
      await at.workflows.enqueueFiles(at.userId, id, [at.photo]);
      // The accepted cost is given per step: 40 and 40 for videos, 8 and 8 for pictures. With a
      // text step it is 8 for both, not the wish's price of 12.
      const fileCost = first.kind ? 8 : price;
      return async () => {
        await at.workflows.start(at.userId, id, [readItem(at).id], { first: fileCost, second: fileCost });
        // The click ends when the runner has no active work left, whether it succeeded, failed or
        // was paused.
        await whenResting(at);
      };
    },
    stop: async (at) => {
      // Everything short of completed can be paused, also an item that waits or has failed.
      if (readItem(at).status === 'completed') return false;
      await at.workflows.pause(at.userId, readProject(at));
      return true;
    },
    retry: async (at) => {
      // Names no items and no costs, unlike the first click; the item is then repeated by its id.
      await at.workflows.start(at.userId, readProject(at));
      await at.workflows.retryQueueItem(at.userId, readProject(at), readItem(at).id);
      await whenResting(at);
    },
    read: async (at) => {
      const { status, activeRunId } = readItem(at);
      // A pending item looks the same whether it waits its turn or the user has paused. The
      // project's intent tells them apart: 'stopped' when it isn't 'running', 'open' when it is.
      const isPaused =
        at.database.getCanvasProject(at.userId, readProject(at))!.workflowSettings.runnerIntent !== 'running';
      const statuses: Partial<Record<typeof status, WishStatus>> = {
        pending: isPaused ? 'stopped' : 'open',
        running: 'open',
        completed: 'made',
        canceled: 'stopped',
      };
      // Without a run there are no steps, so the files are empty. A status that the table lacks
      // reads as failed.
      const steps = activeRunId ? at.database.listCanvasRunSteps(activeRunId) : [];
      return { status: statuses[status] ?? 'failed', files: steps.flatMap(({ outputPaths }) => outputPaths) };
    },
  };
}

/**
 * `satisfies` checks each wish and still keeps the literal names as keys. The text workflow
 * overrides two fields of the common form: one file in place of two, and no `stop`, so its user
 * waits for the end.
 */
export const paidWishes = {
  picture: createPictures({}, 8, 1),
  series: createPictures(
    {
      providerId: 'volcano',
      modelId: 'doubao-seedream-5-lite',
      generationCapability: 'image_to_image_batch',
      outputCount: 3,
    },
    4,
    3,
  ),
  video: createJobWish({
    price: 40,
    fileCount: 1,
    generate: (at, idempotencyKey) => {
      // Stored before the order is sent, so that `stop` finds the key while no job exists yet. A
      // later order of the same user replaces it.
      videoKeys.set(at.userId, idempotencyKey);
      return at.videos.generate(describeFilm(at, { idempotencyKey }), ignore, at.userId);
    },
    stop: async (at) => {
      const [job] = at.database.listJobs(at.userId);
      // Unlike for pictures, a missing job is no reason to give up: the order may be on its way,
      // and its key is enough to cancel it.
      if (job && jobStatuses[job.status] !== 'open') return false;
      await at.videos.cancelByIdempotencyKey(videoKeys.get(at.userId)!, at.userId);
      return true;
    },
  }),
  edit: createEditWish(),
  extension: createExtensionWish(),
  'workflow of pictures': createWorkflowWish({}, 8),
  'workflow with a text': {
    ...createWorkflowWish({}, 12, {
      kind: 'promptExtract',
      promptProviderId: 'volcano',
      promptModelId: 'doubao-seed-2-1-pro',
    }),
    fileCount: 1,
    stop: undefined,
  },
  'workflow of videos': createWorkflowWish({ ...filmSettings, kind: 'video' }, 40),
} satisfies Record<string, PaidWish>;

/**
 * Runs while `paidWishes` is being built, so `png` must already have its value by then.
 */
function createEditWish(): PaidWish {
  const source = { mimeType: 'image/png', bytes: png } as const;
  const prepare: PaidWish['prepare'] = async (at) => {
    const quote = await at.canvasEdits.quote(at.userId, {
      projectId: 'canvas',
      operation: 'repaint',
      quality: 'standard',
      aspectRatio: '4:5',
      maskMode: 'inside',
      referenceImageCount: 0,
    });
    // The quoted points go back as the expected ones: the user agrees to exactly the price just
    // shown.
    const terms = { ...quote, expectedPoints: quote.estimatedPoints };
    return () => at.canvasEdits.confirm(at.userId, { ...terms, prompt: '去掉划痕', source, mask: source });
  };
  const readTask = async (at: Studio) => (await at.canvasEdits.listTasks(at.userId))[0];
  // A failed task that is recoverable still counts as open, and `stop` can therefore cancel it.
  // 'failed' is left for those that can't be recovered; 'claimed' reads as stopped.
  const getStatus = ({ status, recoverable }: CanvasAiEditTask): WishStatus => {
    const statuses = { running: 'open', completed: 'made', canceled: 'stopped', claimed: 'stopped' } as const;
    return status === 'failed' ? (recoverable ? 'open' : 'failed') : statuses[status];
  };
  return {
    price: 8,
    fileCount: 1,
    prepare,
    stop: async (at) => {
      const task = await readTask(at);
      if (!task || getStatus(task) !== 'open') return false;
      await at.canvasEdits.cancel(at.userId, task.requestId);
      return true;
    },
    retry: async (at) => {
      const task = await readTask(at);
      // The old task is acknowledged first, then a fresh quote is fetched and ordered. With no
      // task left, it is simply a new order.
      if (task) await at.canvasEdits.acknowledgeTask(at.userId, task.requestId);
      const order = await prepare(at);
      await order();
    },
    read: async (at) => {
      const task = await readTask(at);
      if (!task) return { status: 'failed', files: [] };
      return { status: getStatus(task), files: task.result ? [task.result.imagePath] : [] };
    },
  };
}

/**
 * Extends the photo to '16:9'. Quote and order are separate, as for an edit, but here the click
 * also waits until the service has no active work.
 */
function createExtensionWish(): PaidWish {
  const whenResting = async ({ outpaints }: Studio): Promise<void> => {
    while (outpaints.hasActiveWork()) await pause(1);
  };
  const prepare: PaidWish['prepare'] = async (at) => {
    const quote = await at.outpaints.quote(at.userId, {
      sourceImagePath: at.photo,
      targetAspectRatio: '16:9',
      ...cloudModel,
    });
    return async () => {
      await at.outpaints.confirm(at.userId, { ...quote, expectedPoints: quote.estimatedPoints });
      await whenResting(at);
    };
  };
  const readTask = async (at: Studio) => (await at.outpaints.listTasks(at.userId))[0];
  const getStatus = ({ status }: AiRatioAdaptationTask): WishStatus => {
    const statuses = { completed: 'made', failed: 'failed', canceled: 'stopped' } as const;
    // Any status outside the table is a step on the way and counts as open.
    return status in statuses ? statuses[status as keyof typeof statuses] : 'open';
  };
  return {
    price: 8,
    fileCount: 1,
    prepare,
    stop: async (at) => {
      const task = await readTask(at);
      // A failed task can be stopped too, since it may still be recoverable and waiting for a
      // retry.
      if (!task || !['open', 'failed'].includes(getStatus(task))) return false;
      await at.outpaints.cancel(at.userId, task.id);
      return true;
    },
    retry: async (at) => {
      const task = await readTask(at);
      // With no task, or one that can't be recovered, the user pays for a new order with a new
      // quote. A recoverable task goes on under its own id.
      if (!task?.recoverable) return (await prepare(at))();
      await at.outpaints.retry(at.userId, task.id);
      await whenResting(at);
    },
    read: async (at) => {
      const task = await readTask(at);
      if (!task) return { status: 'failed', files: [] };
      // The file is listed as soon as the task has a derivative, whatever its status.
      return { status: getStatus(task), files: task.derivative ? [task.derivative.sourceImagePath] : [] };
    },
  };
}
