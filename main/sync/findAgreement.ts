import type { CloudSyncKind } from '../../shared/records/library.ts';
import type { Agreement } from './decideExchange.ts';
import { isSameState, type RecordState } from './recordParts.ts';

// A record here that takes part in the sync is a candidate, and its twin in the cloud an item. The link between them says
// which revision of the item both sides last agreed on. A state is what a record was at some time: in digests, with which
// nobody needs the record itself to see what has changed since.

export interface KnownStates {
  kind: CloudSyncKind;
  /** The candidate's. Undefined when the record isn't here. */
  here?: RecordState;
  /** Whether its deletion is on record. What is absent without one has got lost. */
  isDeletedHere: boolean;
  /** The item's. */
  there: RecordState;
  /** What the link says. */
  linked?: Agreement;
  /** What has left since without an answer, the newest last. */
  sent: RecordState[];
}

/** What both sides last agreed on. Undefined for an item that is new here, and is taken as it is. */
export function findAgreement({ kind, here, isDeletedHere, there, linked, sent }: KnownStates): Agreement | undefined {
  if (!here && !isDeletedHere) return undefined;
  if (sent.some((state) => isSameState(state, there))) return there; // only the answer was lost
  const isBack = !here && linked?.isDeleted && kind !== 'canvas_project';
  if (linked) return isBack ? undefined : linked;
  if (kind === 'history_job') return here && agreeOnOrder(there, sent[0]);
  // Of several, nobody can tell which one the others have seen: the first for sure.
  return sent[0] ?? (here ? { isDeleted: false } : there);
}

/** Another computer may have made the same work, of the same order. What one of them lacks is not deleted. */
function agreeOnOrder(there: RecordState, sent: RecordState | undefined): Agreement {
  const { isDeleted, parts } = sent ?? there;
  const common = Object.entries(sent?.parts.results ?? {}).filter(([id]) => there.parts.results?.[id]);
  return { parts: { ...parts, results: Object.fromEntries(common) }, isDeleted };
}
