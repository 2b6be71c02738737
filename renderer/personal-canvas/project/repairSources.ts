import { sameAssetPath } from '../../../shared/assetPathIdentity.ts';
import type { CanvasProject, CanvasRepairSource } from '../../../shared/records/canvas.ts';
import type { PersonalCanvasDocumentSource } from '../engine/document/PersonalCanvasDocument.ts';
import type { PersonalCanvasNode, RasterNode } from './PersonalCanvasNode.ts';

const listRasterNodes = ({ nodes }: CanvasProject): RasterNode[] =>
  (nodes as (PersonalCanvasNode | null)[]).filter((node) => node?.type === 'rasterLayer');

/** Other personal projects come from the older, free canvas and can only be looked at. */
export const isRepairProject = (project: CanvasProject): boolean =>
  project.canvasKind === 'personal' && listRasterNodes(project).length > 0;

/** The picture that a project retouches. */
export function repairSourceOfProject(project: CanvasProject): CanvasRepairSource | null {
  if (project.repairSource) return project.repairSource;
  const original = listRasterNodes(project).find(({ role, sourcePath }) => role === 'original' && sourcePath);
  if (!original?.sourcePath) return null;
  return {
    kind: 'standalone',
    imagePath: original.sourcePath,
    originalPath: original.sourcePath,
    naturalWidth: original.naturalWidth || project.width,
    naturalHeight: original.naturalHeight || project.height,
    title: project.title,
  };
}

/**
 * The project with the size of its picture. The library keeps no project below 320 pixels a side; the nodes know the
 * size of a smaller picture.
 */
export function withPictureSize(project: CanvasProject): CanvasProject {
  const node = listRasterNodes(project).find(
    ({ naturalWidth, naturalHeight }) => naturalWidth > 0 && naturalHeight > 0,
  );
  return node ? { ...project, width: node.naturalWidth, height: node.naturalHeight } : project;
}

/** What a retouch document remembers of its picture's source. */
export function toDocumentSource(source: CanvasRepairSource | null): PersonalCanvasDocumentSource | null {
  if (!source) return null;
  const { nodeId, runId, stepId, outputIndex, originalPath, graphRevision } = source;
  return {
    infiniteProjectId: source.kind === 'infiniteCanvas' ? source.projectId : undefined,
    nodeId,
    runId,
    stepId,
    outputIndex,
    originalPath,
    provider: source.providerId,
    model: source.modelId,
    graphRevision,
  };
}

/** Tells sources apart; the size is no part of it, so that learning it opens nothing anew. */
export function repairSourceKey(source: CanvasRepairSource | null): string {
  if (!source) return '';
  const { kind, projectId, nodeId, runId, stepId, outputIndex, imagePath, originalPath, graphRevision } = source;
  return [kind, projectId, nodeId, runId, stepId, outputIndex, imagePath, originalPath, graphRevision].join('|');
}

const originalPathOf = ({ originalPath, imagePath }: CanvasRepairSource): string => originalPath || imagePath;

export const hasSameOriginal = (a: CanvasRepairSource, b: CanvasRepairSource): boolean =>
  sameAssetPath(originalPathOf(a), originalPathOf(b));

/** Whether two sources name the same place: the same output of a workflow, or the same picture. */
export function isSamePersonalCanvasRepairSource(
  a: CanvasRepairSource | null | undefined,
  b: CanvasRepairSource | null | undefined,
): boolean {
  if (!a || !b || a.kind !== b.kind) return false;
  if (a.kind !== 'infiniteCanvas') return hasSameOriginal(a, b);
  const ids = ['projectId', 'nodeId', 'runId', 'stepId'] as const;
  return (
    Boolean(a.projectId && a.nodeId) &&
    ids.every((id) => (a[id] ?? '') === (b[id] ?? '')) &&
    (a.outputIndex ?? 0) === (b.outputIndex ?? 0)
  );
}
