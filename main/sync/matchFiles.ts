import { readQueuePhotos } from '../../shared/infiniteCanvas/uniteQueuePhotos.ts';
import { isPlainObject } from '../../shared/isPlainObject.ts';
import type { CanvasProject } from '../../shared/records/canvas.ts';
import type { PreparedCandidate } from './CloudSyncCandidates.ts';
import { CLOUD_ASSET_PREFIX, identifyFile } from './filePlaceholders.ts';
import { namePhoto } from './queueParts.ts';
import type { RecordParts } from './recordParts.ts';

const contentPrefix = `${CLOUD_ASSET_PREFIX}content-`;

/** The digests of files that a record names, by its paths, as the same record tells them that travels. */
export function matchFiles(own: unknown, travelling: unknown): Map<string, string> {
  const digests = new Map<string, string>();
  const match = (mine: unknown, theirs: unknown, name = ''): void => {
    if (typeof mine === 'string' && typeof theirs === 'string') {
      const content = identifyFile(theirs);
      const isFile = /Paths?$/.test(name) && content.startsWith(contentPrefix);
      if (isFile) digests.set(mine, content.slice(contentPrefix.length));
    } else if (Array.isArray(mine) && Array.isArray(theirs)) {
      mine.forEach((member: unknown, index) => match(member, findTwin(member, theirs, mine.length, index), name));
    } else if (isPlainObject(mine) && isPlainObject(theirs)) {
      for (const [key, member] of Object.entries(mine)) match(member, theirs[key], key);
    }
  };
  match(own, travelling);
  return digests;
}

/** What has no id is only known by its place, as long as the list is as it was. */
function findTwin(member: unknown, others: unknown[], length: number, index: number): unknown {
  const id = readId(member);
  if (id !== undefined) return others.find((other) => readId(other) === id);
  return others.length === length ? others[index] : undefined;
}

const readId = (member: unknown): unknown => (isPlainObject(member) ? (member.id ?? member.resultId) : undefined);

/**
 * The same for the photos in the queues of a workflow, which have no ids, when somebody else has filled them meanwhile:
 * those that both sides agreed on and that are not known here are the missing ones, in their order.
 */
export function matchQueuePhotos(
  { payload, canonicalPayload, unknownFiles }: PreparedCandidate,
  agreed: RecordParts | undefined,
  agreedDigests: readonly string[],
): Map<string, string> {
  const listNodes = (canvas: object) => (canvas as { project?: CanvasProject }).project?.workflowNodes ?? [];
  const travelling = listNodes(canonicalPayload);
  const matches = listNodes(payload).flatMap((node, index) => {
    const known = new Set(readQueuePhotos(travelling[index]!).held);
    const missing = readQueuePhotos(node).held.filter((path) => unknownFiles.includes(path));
    const names = new Map(agreedDigests.map((digest) => [namePhoto(node, 'held', contentPrefix + digest), digest]));
    const lost = (agreed?.queues?.entries ?? [])
      .flatMap((entry) => names.get(entry) ?? [])
      .filter((digest) => !known.has(contentPrefix + digest));
    return lost.length === missing.length ? missing.map((path, place) => [path, lost[place]!] as const) : [];
  });
  return new Map(matches);
}
