import { isPlainObject } from '../../shared/isPlainObject.ts';
import type { CloudLibraryItem } from '../cloud/cloudLibraryRecords.ts';
import { hashJson } from './hashJson.ts';
import { describeParts, type RecordParts } from './recordParts.ts';

// A cloud that has got its backup back counts revisions anew: they can't tell any more whether whoever has changed a canvas
// knew its newest state. So a canvas travels with the states that led to it, the newest last: each is the time when it came
// into the cloud, and a short digest.

/** Whoever has missed more changes can't tell whether his own state was among them. */
const mostStates = 40;

const digestParts = ({ content, activity }: RecordParts): string => hashJson([content, activity]).slice(0, 12);
const digestOf = (state = ''): string => state.slice(state.indexOf(' ') + 1);

/** What both sides agree on with the item. */
export function describeAgreed(item: CloudLibraryItem, parts = describeParts(item.kind, item.payload)): RecordParts {
  const { kind, past = [], updatedAt } = item;
  if (kind !== 'canvas_project') return parts;
  const digest = digestParts(parts);
  const isNamed = digestOf(past.at(-1)) === digest;
  return { ...parts, past: isNamed ? past : [...past, `${updatedAt} ${digest}`].slice(-mostStates) };
}

/**
 * How the canvas in the cloud was made if not out of the newest state that is known here: it still is an `earlier` one, or
 * somebody has changed that.
 */
export function findGap(
  known: string[] = [],
  past: string[] = [],
  there: RecordParts,
): 'earlier' | 'changed' | undefined {
  const [oldest, newest, digest] = [past[0], known.at(-1), digestParts(there)];
  if (!oldest || !newest || oldest > newest || digestOf(newest) === digest) return undefined;
  const time = newest.slice(0, -digestOf(newest).length);
  if (past.some((state) => state.startsWith(time) || digestOf(state) === digestOf(newest))) return undefined;
  return known.some((state) => digestOf(state) === digest) ? 'earlier' : 'changed';
}

/** Earlier versions overlook what stands where other kinds have their record. */
export const packPast = (payload: object, past: string[] | undefined): object =>
  past ? { ...payload, job: { past } } : payload;

export function unpackPast(item: CloudLibraryItem): CloudLibraryItem {
  if (item.kind !== 'canvas_project' || !isPlainObject(item.payload)) return item;
  const { job, ...payload } = item.payload;
  const past = isPlainObject(job) && Array.isArray(job.past) ? job.past : [];
  return { ...item, payload, past: past.filter((state) => typeof state === 'string').slice(-mostStates) };
}
