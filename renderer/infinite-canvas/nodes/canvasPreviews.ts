/*
 * Builds the records that the preview shows for pictures and videos, and the source that leads a
 * retouched picture back to its node. buildCanvasImagePreview does the main work: findRepairSource
 * takes only the source from its result, and buildGatheredImagePreview first looks for the node
 * that shows the same file. Where there is nothing to show, the builders give null and
 * findRepairSource gives undefined.
 */
import type { CanvasRepairSource } from '../../../shared/records/canvas.ts';
import { toFileUrl } from '../../utils/toFileUrl.ts';
import { imageModelDisplayName, providerDisplayName, videoModelDisplayName } from '../../works/displayNames.ts';
import { fileNameFromPath } from '../../../shared/fileNames.ts';
import type { ImagePreviewRecord, VideoPreviewRecord } from '../../works/previewRecords.ts';
import type { CanvasState } from '../CanvasState.ts';
import { deriveDisplayedNodes, type DisplayedCanvasNode, findDisplayedNode } from '../runs/displayedNodes.ts';
import { nodeResultMediaType } from './nodeKinds.ts';

/**
 * Promises a repairSource, which the plain record at the end of buildGatheredImagePreview lacks.
 */
type CanvasImagePreview = ImagePreviewRecord & { filePath: string; repairSource: CanvasRepairSource };

/** One picture of a node for the preview, with what the retouch editor needs to bring it back. */
export function buildCanvasImagePreview(
  { project }: Pick<CanvasState, 'project'>,
  node: DisplayedCanvasNode,
  wantedIndex = node.selectedOutputIndex ?? 0,
): CanvasImagePreview | null {
  const { candidates } = node.candidateSet;
  // The wanted output may have been dismissed, and then the first one left is shown. If 0 is
  // wanted and 1 and 2 remain, output 1 is taken, and repairSource names 1 as well, so the
  // retouched picture goes to the output that was really shown.
  const candidate = candidates.find(({ outputIndex }) => outputIndex === wantedIndex) ?? candidates[0];
  if (!candidate || nodeResultMediaType(node) === 'video') return null;
  const { outputIndex, displayPath: imagePath, originalPath } = candidate;
  const { outputStep, title, providerId, modelId, jobId, presetId, sourceDimensions } = node;
  // A draft project gives no projectId, and a node without an output step gives no runId or
  // stepId; the keys are then absent. Unknown dimensions become 0.
  return {
    src: toFileUrl(imagePath),
    filePath: imagePath,
    title: title || '画布图片',
    subtitle:
      providerId && modelId
        ? `${providerDisplayName(providerId)} / ${imageModelDisplayName(providerId, modelId)}`
        : '无限画布素材',
    fileName: fileNameFromPath(imagePath, `${title || 'canvas-image'}.png`),
    repairSource: {
      kind: 'infiniteCanvas',
      ...(!project.draft && { projectId: project.id }),
      nodeId: node.id,
      ...(outputStep && { runId: outputStep.runId, stepId: outputStep.id }),
      outputIndex,
      imagePath,
      originalPath,
      graphRevision: project.graphRevision,
      naturalWidth: sourceDimensions?.width ?? 0,
      naturalHeight: sourceDimensions?.height ?? 0,
      title,
      providerId,
      modelId,
      jobId,
      presetId,
    },
  };
}

/** One output of a node, for the retouch editor and for whatever brings its work back. */
export function findRepairSource(
  state: CanvasState,
  nodeId: string,
  outputIndex?: number,
): CanvasRepairSource | undefined {
  const node = findDisplayedNode(state, nodeId);
  // An undefined outputIndex triggers the default above: the selected output, or else 0.
  return node && buildCanvasImagePreview(state, node, outputIndex)?.repairSource;
}

/** A picture in a collection, as the node that made it would show it. */
export function buildGatheredImagePreview(
  state: CanvasState,
  { title, resultPath }: DisplayedCanvasNode,
): ImagePreviewRecord | null {
  if (!resultPath) return null;
  for (const node of deriveDisplayedNodes(state)) {
    const candidate = node.candidateSet.candidates.find(({ displayPath }) => displayPath === resultPath);
    // Collections are passed over even if they show the same file, so that the search goes on to
    // another node. The first match ends it, whatever buildCanvasImagePreview returns.
    if (candidate && node.kind !== 'collection') return buildCanvasImagePreview(state, node, candidate.outputIndex);
  }
  // No other node shows the file now, so the record is made from the path and title alone.
  const fileName = fileNameFromPath(resultPath, 'canvas-image.png');
  return {
    src: toFileUrl(resultPath),
    filePath: resultPath,
    title: title || '画布图片',
    subtitle: '无限画布素材',
    fileName,
  };
}

/**
 * Gives null unless the result is a video and has a path. A missing provider or model gives a
 * general label, which serves as both subtitle and model label.
 */
export function buildCanvasVideoPreview(node: DisplayedCanvasNode): VideoPreviewRecord | null {
  const { title, resultPath, providerId, modelId, aspectRatio } = node;
  if (nodeResultMediaType(node) !== 'video' || !resultPath) return null;
  const model = providerId && modelId ? videoModelDisplayName(providerId, modelId) : '无限画布视频';
  return {
    src: toFileUrl(resultPath),
    filePath: resultPath,
    title: title || '画布视频',
    subtitle: model,
    modelLabel: model,
    fileName: fileNameFromPath(resultPath, `${title || 'canvas-video'}.mp4`),
    parametersLabel: aspectRatio?.trim() ?? '',
  };
}
