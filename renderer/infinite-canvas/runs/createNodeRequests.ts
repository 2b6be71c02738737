import { buildNodeImageRequest } from '../../../shared/infiniteCanvas/buildNodeImageRequest.ts';
import { resolveInfiniteVideoExecutionSettings } from '../../../shared/infiniteCanvas/infiniteVideoSettings.ts';
import { nodeInputKind } from '../../../shared/infiniteCanvas/nodeInputKind.ts';
import { createPromptIdempotencyKey } from '../../../shared/promptIdempotencyKey.ts';
import type { WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';
import type { CanvasContext, LocalNodeGeneration } from '../CanvasContext.ts';
import { createId } from '../../utils/createId.ts';
import { listNodeModelOptions, resolveNodeImageChoice } from '../nodes/nodeModelOptions.ts';
import { collectUpstreamImages, queueImagePathsFeedingNode, resolveUpstreamPrompt } from './nodeInputs.ts';
import { listTextNodeModels, resolveTextNodeModel } from './textNodeModels.ts';

/** One run of one node by the page. What it works from was read when it began. */
export interface LocalNodeRun {
  generation: LocalNodeGeneration;
  node: WorkflowNode;
  nodes: readonly WorkflowNode[];
  edges: readonly WorkflowEdge[];
  /** Hears of what was made and paid, each time as soon as it is there. */
  onResults: (patch: Partial<WorkflowNode>) => void;
}

/** Orders what single nodes make. Every request has a key of its own, by which it is paid once and can be cancelled. */
export function createNodeRequests({ store, bridge, showCanvasMessage }: CanvasContext) {
  async function executeTextNode({ generation, node, nodes, edges, onResults }: LocalNodeRun): Promise<void> {
    const { promptServiceConfig, onRefreshStatus } = store.get().props;
    const model = resolveTextNodeModel(node, listTextNodeModels(promptServiceConfig));
    if (!model) throw new Error('提示词提取暂不可用：豆包 2.1 Pro 与千问 3.7 Max 均未开放。');
    const { providerId, modelId } = model;
    const [productImagePath] = collectUpstreamImages(node.id, nodes, edges);
    const idempotencyKey = openRequest(generation, createPromptIdempotencyKey('single'), '提示词生成已取消。');
    try {
      const { prompt } = await bridge.generatePrompt({
        idempotencyKey,
        mediaType: 'text',
        providerId,
        modelId,
        productImagePath,
        extraRequirements: node.prompt?.trim() || '请根据当前输入给出有帮助的中文回答',
      });
      onResults({ promptProviderId: providerId, promptModelId: modelId, generatedPrompt: prompt });
    } finally {
      void onRefreshStatus();
    }
  }

  async function executeGenerationNode(run: LocalNodeRun): Promise<void> {
    const { generation, node, nodes, edges, onResults } = run;
    const prompt = resolveUpstreamPrompt(node.id, nodes, edges);
    const needsImage = node.kind === 'video' || nodeInputKind(node) !== 'text';
    const images = needsImage ? collectUpstreamImages(node.id, nodes, edges) : [];
    if (needsImage && !images[0]) throw new Error(`${node.title} 缺少图片输入。`);
    if (node.kind === 'video') return onResults(await requestNodeVideo(generation, node, images[0]!, prompt));

    const products = needsImage ? queueImagePathsFeedingNode(node.id, nodes, edges) : [];
    if (products.length < 2) return onResults(await requestNodeImages(generation, node, images, prompt));
    const others = images.filter((path) => !products.includes(path));
    for (const [index, product] of products.entries()) {
      showCanvasMessage(`正在运行：${node.title}（${index + 1}/${products.length} 张商品）`);
      onResults(await requestNodeImages(generation, node, [product, ...others], prompt));
    }
  }

  async function requestNodeImages(
    generation: LocalNodeGeneration,
    node: WorkflowNode,
    images: readonly string[],
    prompt: string,
  ): Promise<Partial<WorkflowNode>> {
    const { managedImageModels, managedVideoModels, domesticImageModels } = store.get().props;
    const options = listNodeModelOptions(node.kind, managedImageModels, managedVideoModels, domesticImageModels);
    const choice = resolveNodeImageChoice(node, options);
    const job = await bridge.generateProductShots({
      ...buildNodeImageRequest(node, images, prompt),
      ...choice,
      idempotencyKey: openRequest(generation, createId(), '图片生成已取消。'),
    });
    const results = job.mediaType === 'image' ? job.results : [];
    const [first] = results;
    if (!first) throw new Error(`${node.title} 未返回生成结果。`);
    return {
      resultPath: first.imagePath,
      resultPaths: results.map(({ imagePath }) => imagePath),
      resultMediaType: 'image',
      jobId: job.id,
      providerId: first.providerId,
      modelId: first.modelId,
      presetId: first.presetId,
      quality: choice.quality,
      sizePresetId: choice.sizePresetId,
      exportFormat: 'png',
    };
  }

  async function requestNodeVideo(
    generation: LocalNodeGeneration,
    node: WorkflowNode,
    sourceImagePath: string,
    prompt: string,
  ): Promise<Partial<WorkflowNode>> {
    const settings = resolveInfiniteVideoExecutionSettings(node, store.get().props.managedVideoModels);
    if (!settings) throw new Error('当前没有通过服务端验证并启用的视频模型，请刷新模型目录后重试。');
    const { model: _model, ...choice } = settings;
    const job = await bridge.generateProductVideo({
      ...choice,
      sourceImagePath,
      prompt: prompt || '镜头缓慢推进，商品细节高光流动',
      watermark: false,
      idempotencyKey: openRequest(generation, createId(), '视频生成已取消。'),
    });
    const [first] = job.mediaType === 'video' ? job.results : [];
    if (!first) throw new Error(`${node.title} 未返回生成视频。`);
    const { providerId, modelId, aspectRatio, durationSeconds, videoPath } = first;
    return {
      resultPath: videoPath,
      resultMediaType: 'video',
      jobId: job.id,
      providerId,
      modelId,
      aspectRatio,
      durationSeconds,
    };
  }

  return { executeTextNode, executeGenerationNode };
}

/** From here on a cancel is meant for this request. */
function openRequest(generation: LocalNodeGeneration, requestId: string, canceledMessage: string): string {
  if (generation.cancelRequested) throw new Error(canceledMessage);
  delete generation.jobId;
  delete generation.cancelSentJobId;
  generation.requestId = requestId;
  return requestId;
}
