/*
 * Carries a single workflow node through its order: it marks the step as running, gathers images
 * and prompt from the graph, orders a picture, a video or a text, and stores the step as
 * completed. The step field is the state that all methods share; each change replaces the object,
 * so code that resumes after an await has to read it again. This class reads the context's steps
 * map but never writes to it; GraphExecution enters the returned step there. Costs are estimated
 * and checked against the agreed points before a picture or video is ordered.
 */
import { assertAgreedPrice } from '../../shared/assertAgreedPrice.ts';
import { describeJobErrors } from '../../shared/describeJobErrors.ts';
import { isManagedDomesticImageModel } from '../../shared/domesticImageModels.ts';
import { buildNodeImageRequest } from '../../shared/infiniteCanvas/buildNodeImageRequest.ts';
import {
  estimateInfiniteCanvasNodeCost,
  type NodeCostInput,
} from '../../shared/infiniteCanvas/estimateInfiniteCanvasNodeCost.ts';
import { estimateOrderCost } from '../../shared/infiniteCanvas/estimateOrderCost.ts';
import { resolveInfiniteVideoExecutionSettings } from '../../shared/infiniteCanvas/infiniteVideoSettings.ts';
import { applyOrderedModel } from '../../shared/infiniteCanvas/orderedModel.ts';
import { orderDefaults } from '../../shared/infiniteCanvas/workflowNodeFields.ts';
import { type Obstacle, ObstacleError } from '../../shared/obstacles.ts';
import type { CanvasProject } from '../../shared/records/canvas.ts';
import type { GenerationJob, ProductShotRequest, VideoGenerationRequest } from '../../shared/records/generation.ts';
import type { ImageQuality, ManagedImageModel } from '../../shared/records/models.ts';
import type {
  AgreedPoints,
  CanvasQueueItem,
  CanvasRunStep,
  CanvasWorkflowRun,
  WorkflowNode,
} from '../../shared/records/workflow.ts';
import type { CanvasRunnerDependencies } from './CanvasWorkflowRunner.ts';
import { getCanvasGenerationMode } from './canvasGenerationMode.ts';
import { resolveNodeImageInputs, resolveNodePrompt } from './nodeInputs.ts';
import { createStep } from './runSteps.ts';

/** One run of a workflow for one picture, as its nodes see it. */
export interface RunContext {
  dependencies: CanvasRunnerDependencies;
  item: CanvasQueueItem;
  run: CanvasWorkflowRun;
  /**
   * Looked up by node id when a new picture or video order is checked.
   */
  agreedPoints: AgreedPoints | undefined;
  /** The newest step of each node. */
  steps: Map<string, CanvasRunStep>;
  /** Throws when the run must not go on. */
  assertCanContinue: () => void;
  /**
   * Gives the project as it is when called, unlike the snapshot in the run, which stays frozen.
   */
  requireProject: () => CanvasProject;
  report: (step: CanvasRunStep) => void;
  /** For what keeps the cloud from taking an order; without one it is over. */
  noteObstacle: (obstacle?: Obstacle) => void;
  /** After each job that the cloud has taken: the user may have stopped the run meanwhile. */
  stopUnwantedOrders: () => Promise<void>;
}

type RemoteJobCallback = (remoteJobId: string) => Promise<void>;

/** Brings one node to its end. Whatever is ordered is ordered under the key of its step. */
export class NodeExecution {
  /**
   * Public because GraphExecution needs its key and latest state after executeNode has thrown.
   */
  step: CanvasRunStep;
  readonly #context: RunContext;
  readonly #node: WorkflowNode;

  /**
   * Stores nothing, so GraphExecution can also build one just to get the step of a node that it
   * won't run.
   */
  constructor(context: RunContext, node: WorkflowNode) {
    this.#context = context;
    this.#node = applyOrderedModel(node);
    this.step = context.steps.get(node.id) ?? createStep(context.run.id, node);
  }

  async executeNode(): Promise<CanvasRunStep> {
    const { item, run, steps, assertCanContinue } = this.#context;
    const node = this.#node;
    // A node finished in an earlier attempt is neither ordered nor stored again.
    if (this.step.status === 'completed') return this.step;
    const { manualOverrides: _, error: __, ...open } = this.step;
    // Keeps the time of the first start. GraphExecution takes its presence as the sign that
    // something may have been ordered.
    const startedAt = open.startedAt ?? new Date().toISOString();
    // Stored before anything is ordered, so the key and the start are in the library if the run
    // breaks off.
    await this.#store({ ...open, status: 'running', stale: false, startedAt });

    const surroundings = { item, snapshot: run.workflowSnapshot, steps };
    const isTextOnly = node.kind !== 'video' && getCanvasGenerationMode(node) === 'text';
    const images = isTextOnly ? [] : resolveNodeImageInputs(surroundings, node);
    const prompt = resolveNodePrompt(surroundings, node);
    // Prompt nodes make no files, so their outputPaths stay empty; the next line leaves their text
    // on the step instead.
    const outputPaths = node.kind === 'promptExtract' ? [] : await this.#makeFiles(images, prompt);
    if (node.kind === 'promptExtract') await this.#writePrompt(images[0], prompt);

    // Taken from the step only now, since the work above has put the job id, points or prompt on
    // it. The old selections are dropped because they are indices into earlier outputs.
    const { dismissedOutputIndices: ___, selectedOutputIndex: ____, ...made } = this.step;
    // With three files, index 0 is selected and the list is [0]; without files,
    // selectedOutputIndex is absent and the list is empty. A prompt already on the step, such as
    // the one from #writePrompt, goes before the resolved one.
    await this.#store({
      ...made,
      status: 'completed',
      outputPaths,
      ...(outputPaths.length > 0 && { selectedOutputIndex: 0 }),
      selectedOutputIndices: outputPaths.length > 0 ? [0] : [],
      prompt: made.prompt || prompt,
      finishedAt: new Date().toISOString(),
    });
    // Comes after the storing, so that a stop at this point doesn't lose a finished result.
    assertCanContinue();
    return this.step;
  }

  /**
   * No job was made: when the node's turn comes again, the workflow says anew what to order. A text never has a job, and
   * goes on under its key.
   */
  async reset(): Promise<void> {
    // Without startedAt the node counts as not ordered in GraphExecution. The idempotency key
    // stays on the step.
    const { startedAt: _, ...step } = this.step;
    // In vain while the disk is full: the library knows it all the same.
    if (this.#node.kind !== 'promptExtract') await this.#store({ ...step, status: 'pending' }).catch(() => undefined);
  }

  /**
   * The field changes before the write, so the new state holds in memory even if the write fails.
   * The report follows only a successful write.
   */
  async #store(step: CanvasRunStep, { isReported = true } = {}): Promise<void> {
    this.step = { ...step, updatedAt: new Date().toISOString() };
    await this.#context.dependencies.database.upsertCanvasRunStep(this.step);
    if (isReported) this.#context.report(this.step);
  }

  /**
   * Changes the step in memory only; executeNode stores it with the completed status. The node's
   * own provider and model go before those of the workflow settings.
   */
  async #writePrompt(productImagePath: string | undefined, extraRequirements: string): Promise<void> {
    const { dependencies, run } = this.#context;
    const { promptProviderId, promptModelId, referenceImagePath } = this.#node;
    const { settings } = run.workflowSnapshot;
    const { prompt, costPoints } = await dependencies.generatePrompt({
      idempotencyKey: this.step.idempotencyKey,
      mediaType: 'text',
      providerId: promptProviderId ?? settings.promptProviderId ?? '',
      modelId: promptModelId ?? settings.promptModelId ?? '',
      ...(productImagePath && { productImagePath }),
      ...(referenceImagePath && { referenceImagePath }),
      extraRequirements,
    });
    this.step = { ...this.step, prompt, estimatedPoints: costPoints, chargedPoints: costPoints };
  }

  async #makeFiles(images: string[], prompt: string): Promise<string[]> {
    const job =
      this.#node.kind === 'video' ? await this.#makeVideo(images, prompt) : await this.#makeImages(images, prompt);
    const { chargedPoints } = job;
    // An id that the callback has already stored wins, then the job's remote id, then its own id.
    // This happens before the check for results, so a step saved as failed still carries the job
    // id and the charged points.
    this.step = { ...this.step, remoteJobId: this.step.remoteJobId ?? job.remoteJobId ?? job.id, chargedPoints };
    if (job.results.length === 0) {
      // A stopped job can come back empty too; the stop has to show as a stop, not as a failure of
      // the node.
      this.#context.assertCanContinue();
      throw new ObstacleError(undefined, `生成服务没有返回结果。${describeJobErrors(job)}`);
    }
    return job.results.map((result) => ('videoPath' in result ? result.videoPath : result.imagePath));
  }

  /**
   * Uses just the first image. The settings are resolved against the models on offer now, and a
   * model that is gone ends the node before any order.
   */
  async #makeVideo([sourceImagePath = '']: string[], prompt: string): Promise<GenerationJob> {
    const { dependencies, item, assertCanContinue } = this.#context;
    const models = (await dependencies.getManagedVideoModels?.()) ?? [];
    const settings = resolveInfiniteVideoExecutionSettings(this.#node, models);
    if (!settings) throw new Error('所选视频模型已禁用或移除，请重新选择后再运行。');
    await this.#estimate({ managedVideoModels: models });
    const { providerId, modelId, aspectRatio, durationSeconds, resolution, enableAudio } = settings;
    const request: VideoGenerationRequest = {
      sourceImagePath,
      idempotencyKey: this.step.idempotencyKey,
      productName: item.displayName,
      providerId,
      modelId,
      prompt: prompt || '镜头缓慢推进，突出商品细节',
      aspectRatio,
      durationSeconds,
      resolution,
      enableAudio,
      watermark: false,
    };
    this.#assertPrice(settings, { managedVideoModels: models });
    // generateVideo isn't given this check, unlike generateProductShots, so it is made here.
    // Nothing is awaited between it and the order, so no stop can slip in between.
    assertCanContinue();
    return dependencies.generateVideo(request, item.userId, this.#createCallback('video'));
  }

  async #makeImages(images: string[], prompt: string): Promise<GenerationJob> {
    const { dependencies, item, assertCanContinue, noteObstacle } = this.#context;
    const node = this.#node;
    const models = await dependencies.getManagedImageModels();
    await this.#estimate({ managedImageModels: models });
    // The order of the spreads matters: the resolved provider and model replace any that
    // buildNodeImageRequest has set.
    const request: ProductShotRequest = {
      ...buildNodeImageRequest(node, images, prompt),
      ...resolveImageModel(node, models),
      idempotencyKey: this.step.idempotencyKey,
      productName: item.displayName,
      quality: (node.quality as ImageQuality | undefined) ?? orderDefaults.quality,
      sizePresetId: node.sizePresetId,
    };
    const isCloudModel = request.providerId === 'tovira-cloud';
    const domesticImageModels = isCloudModel ? [] : await dependencies.getDomesticImageModels?.();
    // Checks the request rather than the node, as resolveImageModel may have chosen another model
    // than the node names.
    this.#assertPrice(request, { managedImageModels: models, domesticImageModels });
    const onRemoteJobId = this.#createCallback('image');
    return dependencies.generateProductShots(request, item.userId, onRemoteJobId, assertCanContinue, noteObstacle);
  }

  async #estimate(models: Omit<NodeCostInput, 'node'>): Promise<void> {
    const estimate = estimateInfiniteCanvasNodeCost({ node: this.#node, ...models });
    // Without an estimate the step keeps the points it had, and nothing is stored.
    if (estimate) await this.#store({ ...this.step, estimatedPoints: estimate.estimatedPoints });
  }

  /** Only for a new order: what the cloud may have taken on goes on as it was placed. */
  #assertPrice(choices: Partial<WorkflowNode>, catalogues: Omit<NodeCostInput, 'node'>): void {
    const { dependencies, item, agreedPoints } = this.#context;
    if (dependencies.database.listJobsByIdempotencyKeys(item.userId, [this.step.idempotencyKey]).length) return;
    // The choices overlay the node, so the price is worked out for what is really ordered. On the
    // next line, null and missing agreed points both arrive as undefined.
    const order = { ...this.#node, ...choices };
    assertAgreedPrice(agreedPoints?.[this.#node.id] ?? undefined, estimateOrderCost(this.#node, order, catalogues));
  }

  /** Hears of the job as soon as the cloud has taken it. */
  #createCallback(mediaType: 'image' | 'video'): RemoteJobCallback {
    const { dependencies, run, stopUnwantedOrders } = this.#context;
    return async (remoteJobId) => {
      // Read when the cloud answers, not when the callback is made, as the step may have been
      // replaced in between.
      const { id, attempt } = this.step;
      // Read again from the library because a stop changes the stored steps there without touching
      // this object.
      const stored = dependencies.database.listCanvasRunSteps(run.id).find((step) => step.id === id);
      // A stop may have settled the step meanwhile.
      const isSettled = stored?.attempt === attempt && stored.status !== 'running';
      // If the stored step is already canceled while this one still says running, the job id is
      // added and canceled stays. A stored step of another attempt is ignored.
      const { status, finishedAt } = isSettled ? stored : this.step;
      await this.#store({ ...this.step, remoteJobId, status, finishedAt }, { isReported: mediaType === 'image' });
      // Has to follow the storing: OpenOrders reads the stored steps and may find the job only by
      // the id just written.
      await stopUnwantedOrders();
    };
  }
}

/** What the node names, or the first model of the cloud. */
export function resolveImageModel(
  { providerId, modelId }: WorkflowNode,
  models: ManagedImageModel[],
): { providerId: string; modelId: string } {
  // Both ids are needed: a node with a provider but no model falls through to the first cloud
  // model, as does a pair that is neither of the cloud nor a managed domestic one.
  if (providerId && modelId && (providerId === 'tovira-cloud' || isManagedDomesticImageModel(providerId, modelId))) {
    return { providerId, modelId };
  }
  // The order of the list decides the fallback; an empty list ends the node with an error.
  const [first] = models;
  if (!first) throw new Error('当前没有可用的云端图片模型。');
  return { providerId: 'tovira-cloud', modelId: first.modelId };
}
