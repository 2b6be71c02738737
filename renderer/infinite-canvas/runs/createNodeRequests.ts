import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import { assertAgreedPrice } from '../../../shared/assertAgreedPrice.ts';
import { describeJobErrors } from '../../../shared/describeJobErrors.ts';
import { estimateOrderCost } from '../../../shared/infiniteCanvas/estimateOrderCost.ts';
import { isPassing, readObstacle, waitingTexts } from '../../../shared/obstacles.ts';
import { createPromptIdempotencyKey } from '../../../shared/promptIdempotencyKey.ts';
import type { GenerationJob, ProductShotRequest } from '../../../shared/records/generation.ts';
import type { WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';
import { askForPrice } from '../../works/askForPrice.ts';
import { isActiveJob } from '../../works/jobRecords.ts';
import type { CanvasContext, LocalNodeGeneration } from '../CanvasContext.ts';
import { describeWish, isFilled, isVideoOrder, listNodeOrders, type NodeOrder } from './listNodeOrders.ts';
import { collectUpstreamImages } from './nodeInputs.ts';
import { findPictureProduct, nameFile } from './productResults.ts';
import { listTextNodeModels, resolveTextNodeModel } from './textNodeModels.ts';

/** One run of one node by the page. What it works from was read when it began. */
export interface LocalNodeRun {
  generation: LocalNodeGeneration;
  node: WorkflowNode;
  nodes: readonly WorkflowNode[];
  edges: readonly WorkflowEdge[];
  /** What the run has ordered before it was cut off, or before one of its products failed. */
  earlierJobs: readonly GenerationJob[];
  /** False: it only brings in what was ordered. */
  mayOrder: boolean;
  /** What the card has named for each order. */
  agreedPoints?: number | undefined;
  /** Hears of what was made and paid, each time as soon as it is there. */
  onResults: (patch: Partial<WorkflowNode>) => void;
}

/** Until a node asks again for what a cut line has kept from it, in milliseconds. */
const pause = 2000;

const hasResults = ({ results }: GenerationJob): boolean => results.length > 0;
/** Made before, and put into the recycle bin by the user. */
const isThrownAway = (job: GenerationJob): boolean =>
  job.mediaType === 'image' && !hasResults(job) && Boolean(job.trashedResults?.length);

/** Orders what single nodes make. Every order has a key of its own, by which it is paid once and can be cancelled. */
export function createNodeRequests({ store, bridge, localGenerations, showCanvasMessage }: CanvasContext) {
  async function executeTextNode({ generation, node, nodes, edges, onResults }: LocalNodeRun): Promise<void> {
    const { promptServiceConfig, onRefreshStatus } = store.get().props;
    const model = resolveTextNodeModel(node, listTextNodeModels(promptServiceConfig));
    if (!model) throw new Error('提示词提取暂不可用：豆包 2.1 Pro 与千问 3.7 Max 均未开放。');
    const { providerId, modelId } = model;
    const [productImagePath] = collectUpstreamImages(node.id, nodes, edges);
    const idempotencyKey = openRequest(generation, createPromptIdempotencyKey('single'), '提示词生成已取消。');
    try {
      const { prompt, costPoints } = await bridge.generatePrompt({
        idempotencyKey,
        mediaType: 'text',
        providerId,
        modelId,
        productImagePath,
        extraRequirements: node.prompt?.trim() || '请根据当前输入给出有帮助的中文回答',
      });
      onResults({
        promptProviderId: providerId,
        promptModelId: modelId,
        generatedPrompt: prompt,
        resultPoints: { '': costPoints },
      });
    } finally {
      void onRefreshStatus();
    }
  }

  /** Brings in what the run has ordered before, then orders what is missing. */
  async function executeGenerationNode(run: LocalNodeRun): Promise<void> {
    const { node, earlierJobs, mayOrder, onResults } = run;
    const useful = earlierJobs.filter((job) => isActiveJob(job) || hasResults(job));
    const filledOrders: string[] = [];
    const earlierWishes = await recallWishes(node);
    for (const job of useful) {
      const ended = isActiveJob(job) ? await placeOrder(run, job.request, job.id) : job;
      // The settings may have been changed since.
      const { resultPath, resultPaths, resultMediaType, jobId, resultPoints } = readResults(node, ended, job.request);
      filledOrders.push(job.request.idempotencyKey!);
      onResults({
        ...describeResults(run, ended, earlierWishes),
        resultPath,
        resultPaths,
        resultMediaType,
        resultPoints,
        jobId,
        filledOrders: [...filledOrders],
      });
    }
    if (!mayOrder) return tellMissing(node, (node.orderCount ?? 0) - useful.length, earlierJobs);
    const orders = listNodeOrders(run, store.get().props);
    for (const order of orders) {
      if (isFilled(order, filledOrders)) continue;
      if (run.agreedPoints !== undefined) assertAgreedPrice(run.agreedPoints, await readPrice(node, order));
      if (orders.length > 1) {
        showCanvasMessage(`正在运行：${node.title}（${orders.indexOf(order) + 1}/${orders.length} 张商品）`);
      }
      // A new try of what has failed is an order of its own.
      const tries = earlierJobs.filter(({ request }) => isFilled(order, [request.idempotencyKey!])).length;
      const idempotencyKey = tries > 0 ? `${order.idempotencyKey}:${tries}` : order.idempotencyKey;
      const job = await placeOrder(run, { ...order, idempotencyKey });
      if (isThrownAway(job)) continue;
      const results = readResults(node, job, order);
      filledOrders.push(order.idempotencyKey!);
      onResults({ ...results, ...describeResults(run, job, earlierWishes), filledOrders: [...filledOrders] });
    }
  }

  /** The page may have read its price lists hours ago. */
  async function readPrice(node: WorkflowNode, order: NodeOrder): Promise<number | undefined> {
    const read = async <Model>(ask: () => Promise<Model[]>): Promise<Model[]> => (await askForPrice(ask)) ?? [];
    const isCloudModel = order.providerId === 'tovira-cloud';
    const catalogues = isVideoOrder(order)
      ? { managedVideoModels: await read(() => bridge.listManagedVideoModels()) }
      : isCloudModel
        ? { managedImageModels: await read(() => bridge.listManagedImageModels()) }
        : { domesticImageModels: await read(() => bridge.listDomesticImageModels()) };
    return estimateOrderCost(node, order, catalogues);
  }

  /**
   * An order that has been placed before is answered by the job that it has made. While the cloud may be at work on it, the
   * node waits for it, however often the line breaks.
   */
  async function placeOrder({ generation }: LocalNodeRun, order: NodeOrder, jobId?: string): Promise<GenerationJob> {
    const isVideo = isVideoOrder(order);
    openRequest(generation, order.idempotencyKey!, isVideo ? '视频生成已取消。' : '图片生成已取消。');
    generation.jobId = jobId;
    for (;;) {
      try {
        return await (isVideo ? bridge.generateProductVideo(order) : bridge.generateProductShots(order));
      } catch (error) {
        const obstacle = readObstacle(error) ?? 'cloud';
        if (!isPassing(obstacle) || !(await isOpen(order))) throw error;
        showCanvasMessage(waitingTexts[obstacle]);
        await new Promise((resolve) => setTimeout(resolve, pause));
        if (localGenerations.get(generation.nodeId) !== generation) throw error; // another user may have come
      }
    }
  }

  async function isOpen({ idempotencyKey }: NodeOrder): Promise<boolean> {
    const jobs = await listJobs();
    return jobs.some((job) => isActiveJob(job) && job.request.idempotencyKey === idempotencyKey);
  }

  /** What the pictures that earlier versions have made were to show, only the history knows. */
  async function recallWishes(node: WorkflowNode): Promise<Record<string, string>> {
    const { resultPath, resultPaths = [resultPath], resultWishes } = node;
    if (resultWishes || !resultPath) return {};
    const makers = (await listJobs()).filter(({ results }) =>
      results.some((result) => 'imagePath' in result && resultPaths.includes(result.imagePath)),
    );
    return Object.assign({}, ...makers.map(nameWishes)) as Record<string, string>;
  }

  async function listJobs(): Promise<GenerationJob[]> {
    const { listHistory }: Partial<LensmoraApi> = bridge;
    return (await listHistory?.('without-prompts').catch(() => [])) ?? [];
  }

  return { executeTextNode, executeGenerationNode };
}

function tellMissing({ title }: WorkflowNode, count: number, jobs: readonly GenerationJob[]): void {
  if (count <= 0) return;
  const failure = describeJobErrors({ errors: jobs.flatMap((job) => (hasResults(job) ? [] : job.errors)) });
  throw new Error(`${title} 上次运行被中断，还差 ${count} 次生成；再次运行只会补上这些。${failure}`);
}

/** Which product the results of a job were made for, whichever is shown by now, and what they were to show. */
function describeResults(
  { node, nodes }: LocalNodeRun,
  job: GenerationJob,
  earlierWishes: Record<string, string>,
): Partial<WorkflowNode> {
  const product = node.runProduct ?? findPictureProduct(job.request.sourceImagePath, nodes);
  return { resultProducts: nameResults(job, product), resultWishes: { ...earlierWishes, ...nameWishes(job) } };
}

const nameWishes = (job: GenerationJob): Record<string, string> => nameResults(job, describeWish(job.request));

function nameResults({ results }: GenerationJob, fact: string | undefined): Record<string, string> {
  const paths = results.map((result) => ('videoPath' in result ? result.videoPath : result.imagePath));
  return fact ? Object.fromEntries(paths.map((path) => [nameFile(path), fact])) : {};
}

function readResults({ title }: WorkflowNode, job: GenerationJob, order: NodeOrder): Partial<WorkflowNode> {
  const isVideo = isVideoOrder(order);
  const [first] = job.results;
  if (!first) throw new Error(`${title} 未返回生成${isVideo ? '视频' : '结果'}。${describeJobErrors(job)}`);
  const { providerId, modelId } = first;
  const paths = job.results.map((result) => ('videoPath' in result ? result.videoPath : result.imagePath));
  const { chargedPoints } = job;
  const resultPoints =
    chargedPoints === undefined
      ? {}
      : Object.fromEntries(paths.map((path) => [nameFile(path), chargedPoints / paths.length]));
  if ('videoPath' in first) {
    const { aspectRatio, durationSeconds, videoPath: resultPath } = first;
    const facts = { resultPath, resultPoints, jobId: job.id, providerId, modelId };
    return { ...facts, resultMediaType: 'video', aspectRatio, durationSeconds };
  }
  const { quality, sizePresetId }: Partial<ProductShotRequest> = isVideo ? {} : order;
  return {
    resultPath: first.imagePath,
    resultPaths: paths,
    resultPoints,
    resultMediaType: 'image',
    jobId: job.id,
    providerId,
    modelId,
    presetId: first.presetId,
    quality,
    sizePresetId,
    exportFormat: 'png',
  };
}

/** From here on a cancel is meant for this request. */
function openRequest(generation: LocalNodeGeneration, requestId: string, canceledMessage: string): string {
  if (generation.cancelRequested) throw new Error(canceledMessage);
  delete generation.jobId;
  generation.requestId = requestId;
  return requestId;
}
