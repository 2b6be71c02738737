import { basename } from 'node:path';
import { isLocalOnlyPath, LOCAL_ONLY_PREFIX } from '../../shared/localOnlyPaths.ts';

// Records travel without their local paths. Each path becomes the name of a file that travels with them, or of one that
// stays on the computer where the record was made.

export const CLOUD_ASSET_PREFIX = 'cloud-asset://';
/** Stands for a file that the cloud has dropped, but of which the content is known. */
const droppedPrefix = `${LOCAL_ONLY_PREFIX}content-`;

type Container = Record<string | number, unknown>;

export interface PathReference {
  container: Container;
  key: string | number;
  /** The member that holds the path, or the list with it. */
  field: string;
  path: string;
}

export function isPlaceholder(text: string): boolean {
  return text.startsWith(CLOUD_ASSET_PREFIX) || isLocalOnlyPath(text);
}

/** The same text for the same file, wherever it is now. */
export function identifyFile(placeholder: string): string {
  return placeholder.startsWith(droppedPrefix)
    ? CLOUD_ASSET_PREFIX + placeholder.slice(LOCAL_ONLY_PREFIX.length)
    : placeholder;
}

export function toLocalOnlyPlaceholder(path: string): string {
  return LOCAL_ONLY_PREFIX + encodeURIComponent(basename(path).replace(/\p{Surrogate}/gu, '\uFFFD'));
}

/** Where a record names files: the texts under keys that end in "Path", and those in lists under keys in "Paths". */
export function collectPathReferences(value: unknown, key = ''): PathReference[] {
  if (typeof value !== 'object' || value === null) return [];
  const container = value as Container;
  if (Array.isArray(value)) {
    return value.flatMap((element: unknown, index) => {
      if (typeof element !== 'string') return collectPathReferences(element, key);
      return key.endsWith('Paths') ? { container, key: index, field: key, path: element } : [];
    });
  }
  return Object.entries(value).flatMap(([name, member]: [string, unknown]) => {
    if (typeof member !== 'string') return collectPathReferences(member, name);
    return name.endsWith('Path') ? { container, key: name, field: name, path: member } : [];
  });
}

/** Files in a job's recycle bin stay where they are. Changes the payload. */
export function maskTrashedResultPaths(payload: object): void {
  const { job } = payload as { job?: { trashedResults?: { result?: { imagePath?: unknown } }[] } };
  for (const { result } of job?.trashedResults ?? []) {
    if (typeof result?.imagePath !== 'string' || isPlaceholder(result.imagePath)) continue;
    result.imagePath = toLocalOnlyPlaceholder(result.imagePath);
  }
}

/**
 * A copy in which files have their paths on this computer again: `paths` has them by the roles of cloud assets, and by
 * the placeholders of files that stayed where they were made. Those unknown here keep their placeholders.
 */
export function replaceCloudPlaceholders(value: unknown, paths: ReadonlyMap<string, string>): unknown {
  if (typeof value === 'string') {
    if (value === LOCAL_ONLY_PREFIX) return ''; // There was no file, as for works made from a text.
    if (!value.startsWith(CLOUD_ASSET_PREFIX)) return isLocalOnlyPath(value) ? (paths.get(value) ?? value) : value;
    const role = value.slice(CLOUD_ASSET_PREFIX.length);
    const path = paths.get(role);
    if (path === undefined) throw new Error(`Cloud asset is not available in the local cache: ${role}`);
    return path;
  }
  if (Array.isArray(value)) return value.map((element) => replaceCloudPlaceholders(element, paths));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [key, replaceCloudPlaceholders(member, paths)]),
  );
}
