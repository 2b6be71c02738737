import { isDeepStrictEqual } from 'node:util';
import type { CanvasRepairSource } from '../../shared/records/canvas.ts';
import type { CloudSyncKind } from '../../shared/records/library.ts';
import { isLocalOnlyPath } from '../../shared/localOnlyPaths.ts';
import type { WorkflowNode } from '../../shared/records/workflow.ts';
import { identifyFile, isPlaceholder } from './filePlaceholders.ts';
import { hashJson } from './hashJson.ts';
import { describeQueues, type QueueParts } from './queueParts.ts';

type Fields = Record<string, unknown>;

/** Where a work's result is: shown, shown without its file, or in the recycle bin. One that is gone has no place. */
export type ResultPlace = 'active' | 'lacking' | 'bin';

/** A record in parts that are compared on their own. All but the places are digests. */
export interface RecordParts {
  /** What a user would miss. */
  content: string;
  /** What a workflow's queue and its runs have done. */
  activity?: string;
  /** All the rest: times, viewport, previews. Of a picture in the gallery, the number of its place. */
  view: string;
  /** Of a work's results, by their ids. */
  results?: Record<string, ResultPlace>;
  /** Of a workflow that has any. They follow from the rest. */
  queues?: QueueParts;
}

export interface RecordState {
  parts: RecordParts;
  /** In the recycle bin. */
  isDeleted: boolean;
}

/** A work's result as it travels. Those of videos have no id. */
export interface TravellingResult {
  resultId?: string;
  imagePath?: string;
  videoPath?: string;
}

/** The parts of a record as it travels. */
export function describeParts(kind: CloudSyncKind, payload: unknown): RecordParts {
  const { job, item, project, queue, runs, steps, ...extensions } = (payload ?? {}) as Record<string, Fields>;
  if (kind === 'canvas_project') {
    const { title, width, height, background, nodes, workflowNodes, workflowEdges, workflowSettings } = project ?? {};
    const { cropRect } = (project?.repairSource ?? {}) as Partial<CanvasRepairSource>;
    const crop = cropRect ? [cropRect] : []; // of a retouch
    const hashCanvas = (ownNodes: unknown): string =>
      hashContent([title, width, height, background, nodes, ownNodes, workflowEdges, workflowSettings, ...crop]);
    const queues = describeQueues(workflowNodes as WorkflowNode[] | undefined, queue, hashCanvas);
    return {
      content: hashCanvas(workflowNodes),
      activity: hashContent([queue, runs, steps].map(sortById)),
      view: hashContent([project, extensions]),
      ...(queues && { queues }),
    };
  }
  if (kind === 'gallery_item') {
    const { sortOrder, ...content } = item ?? {};
    return { content: hashContent(content), view: String(sortOrder) };
  }
  const { results, trashedResults, ...frame } = job ?? {};
  const { updatedAt: _, ...content } = frame;
  return {
    // What it was made from may have been cleaned up on one of the computers.
    content: hashContent(content, (text) => (isPlaceholder(text) ? '' : text)),
    view: hashContent(frame),
    results: Object.fromEntries([...listPlaces(results), ...listPlaces(trashedResults, 'bin')]),
  };
}

/** Leaves out the queues: they follow from the rest, and their order may differ. */
export const isSameParts = (a: RecordParts, b: RecordParts): boolean =>
  isDeepStrictEqual({ ...a, queues: undefined }, { ...b, queues: undefined });

export const isSameState = (a: RecordState, b: RecordState): boolean =>
  a.isDeleted === b.isDeleted && isSameParts(a.parts, b.parts);

export function identifyResult({ resultId, videoPath = '' }: TravellingResult): string {
  return resultId ?? identifyFile(videoPath);
}

export const hasFile = ({ imagePath, videoPath = '' }: TravellingResult): boolean =>
  !isLocalOnlyPath(imagePath ?? videoPath);

/** What was made in the same moment has no order of its own. */
function sortById(list: unknown): unknown {
  return Array.isArray(list) && list.toSorted((a: Fields, b: Fields) => (String(a.id) < String(b.id) ? -1 : 1));
}

function listPlaces(list: unknown, place?: ResultPlace): [id: string, place: ResultPlace][] {
  return ((list ?? []) as TravellingResult[]).map((result) => [
    identifyResult(result),
    place ?? (hasFile(result) ? 'active' : 'lacking'),
  ]);
}

/**
 * Whether the cloud lacks anything that is here. Files that are missing here may still be there, and in the recycle bin
 * none is missed.
 */
export function hasNews(own: RecordState, agreed: RecordParts): boolean {
  const { results = {} } = own.parts;
  const isShown = (place?: ResultPlace): boolean => place === 'active' || place === 'lacking';
  const places = Object.entries(results).map(([id, place]) => {
    const known = agreed.results?.[id];
    const isSame = isShown(known) && isShown(place) && (own.isDeleted || place === 'lacking');
    return [id, isSame ? known : place];
  });
  return !isSameParts({ ...own.parts, ...(own.parts.results && { results: Object.fromEntries(places) }) }, agreed);
}

/** Without revisions, which each computer counts for itself. */
function hashContent(value: unknown, readText = identifyFile): string {
  return hashJson(value, (member, name) => {
    if (name === 'graphRevision') return undefined;
    return typeof member === 'string' ? readText(member) : member;
  });
}
