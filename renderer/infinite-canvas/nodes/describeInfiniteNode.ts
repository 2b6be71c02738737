/*
 * Turns a node into short lines of text for its card. Video nodes, image generating nodes and the
 * remaining kinds take separate paths: the first two look up their model and list its settings,
 * while the rest give one line about their content or a general description of the kind. The card
 * measurement uses these lines as well, so a change in their number or length can change a card's
 * height.
 */
import type { DomesticImageModelDefinition } from '../../../shared/domesticImageModels.ts';
import { resolveInfiniteVideoExecutionSettings } from '../../../shared/infiniteCanvas/infiniteVideoSettings.ts';
import type { ManagedImageModel, ManagedVideoModel } from '../../../shared/records/models.ts';
import type { WorkflowNode, WorkflowNodeKind } from '../../../shared/records/workflow.ts';
import { providerDisplayName, qualityLabel } from '../../works/displayNames.ts';
import { isInfiniteCanvasGenerationNode } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import { nodeKindDescription } from './nodeKinds.ts';
import { listNodeModelOptions, type NodeModelOption, resolveNodeModelOption } from './nodeModelOptions.ts';

const mostLines = 5;

/** What a node does, in a few short lines. */
export function describeInfiniteNode(
  node: WorkflowNode,
  managedImageModels: readonly ManagedImageModel[] = [],
  managedVideoModels: readonly ManagedVideoModel[] = [],
  domesticImageModels: readonly DomesticImageModelDefinition[] = [],
): string[] {
  const { kind } = node;
  if (kind === 'video') {
    // A video model that cannot be resolved yields one line, the refusal, so the settings are
    // empty and no provider is put before it.
    const [model, ...settings] = describeVideoNodeSettings(node, managedVideoModels);
    const provider = settings.length > 0 ? `${providerDisplayName(node.providerId ?? '')} / ` : '';
    return [`${provider}${model}`, ...settings].slice(0, mostLines);
  }
  if (isInfiniteCanvasGenerationNode(kind)) {
    const options = listNodeModelOptions(kind, managedImageModels, managedVideoModels, domesticImageModels);
    return describeImageNodeSettings(node, options);
  }
  // An empty text falls back too, so a note of nothing but spaces shows the description of its
  // kind.
  return [describeOtherNode(node) || nodeKindDescription(kind)];
}

export function describeVideoNodeSettings(
  node: WorkflowNode,
  managedVideoModels: readonly ManagedVideoModel[],
): string[] {
  // The lines show the settings as resolved for execution, which need not equal the node's stored
  // fields.
  const settings = resolveInfiniteVideoExecutionSettings(node, managedVideoModels);
  if (!settings) return ['所选视频模型已禁用或移除'];
  return [
    settings.model.displayName,
    `比例：${settings.aspectRatio}`,
    `清晰度：${settings.resolution.toUpperCase()}`,
    `时长：${settings.durationSeconds}s`,
    `音频：${settings.enableAudio ? '开启' : '关闭'}`,
  ];
}

function describeImageNodeSettings(node: WorkflowNode, options: readonly NodeModelOption[]): string[] {
  // Provider and label come from the resolved option, not straight from the node's ids.
  const { providerId, label } = resolveNodeModelOption(node, options);
  const { quality = 'standard', aspectRatio, outputCount } = node;
  // Ratio and count are left out when unset, so the list has two to four lines.
  return [
    `${providerDisplayName(providerId)} / ${label}`,
    `质量：${qualityLabel(quality)}`,
    ...(aspectRatio ? [`比例：${aspectRatio}`] : []),
    ...(outputCount ? [`张数：${outputCount}`] : []),
  ];
}

const fixedDescriptions: Partial<Record<WorkflowNodeKind, string>> = {
  imageQueue: '接收手动导入和监听文件夹中的商品图',
  loop: '逐个 SKU 执行，下游节点可并行',
  collection: '保留所有成功输出与部分失败结果',
  export: '连接结果后导出',
};

function describeOtherNode({ kind, sourcePath, resultPath, note, prompt }: WorkflowNode): string | undefined {
  // Without a path this gives an empty value, and the caller falls back to the kind's description.
  if (kind === 'upload') return sourcePath && '已上传图片';
  if (kind === 'result' || kind === 'repairResult') return resultPath || sourcePath ? '已生成图片' : '等待生成结果';
  if (kind === 'note') return (note ?? prompt)?.trim();
  // Spaces around the text do not count, so " ab " has length 2. A fixed description goes before
  // the count, and a length of 0 gives undefined.
  const length = (prompt ?? note)?.trim().length;
  return fixedDescriptions[kind] ?? (length ? `文本：${length} 字` : undefined);
}
