import { isPlainObject } from '../../shared/isPlainObject.ts';
import { CLOUD_ASSET_PREFIX, identifyFile } from './filePlaceholders.ts';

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
