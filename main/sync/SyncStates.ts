import type { CloudSyncEntity, CloudSyncKind } from '../../shared/records/library.ts';
import { entityKey } from './cloudPayloads.ts';
import { JournaledMap } from './JournaledMap.ts';
import { isSameParts, isSameState, type RecordParts, type RecordState } from './recordParts.ts';

interface SentStates {
  /** What both sides had agreed on when these were sent, or what the cloud has answered. */
  revision: number;
  /** The newest last. */
  states: RecordState[];
  /** Nothing is on its way any more. Copies that the cloud has made of it may still come. */
  isAnswered?: true;
}

/** What the library says that both sides last agreed on. */
type AgreedLink = Pick<CloudSyncEntity, 'revision'>;

/** Under this name the states of a user's record are kept. */
export const nameStates = (userId: string, kind: CloudSyncKind, localId: string): string =>
  `${userId} ${entityKey(kind, localId)}`;

/** So many states of a record can be on their way before one is forgotten: never the first, which others may know. */
const mostSentStates = 8;

/**
 * What was sent to the cloud, in a journal beside the library's file. It only counts for the revision that the library
 * knows: one that has come from a backup has sent nothing of it.
 */
export class SyncStates {
  readonly #sent: JournaledMap<[key: string, sent: SentStates]>;

  constructor(journalPath: string) {
    this.#sent = new JournaledMap(journalPath);
  }

  load(): Promise<void> {
    return this.#sent.load();
  }

  save(): Promise<void> {
    return this.#sent.save();
  }

  /** What may have reached the cloud without an answer. */
  findSent(key: string, link: AgreedLink | null): RecordState[] {
    const { revision, states = [], isAnswered } = this.#find(key);
    return !isAnswered && revision === (link?.revision ?? 0) ? states : [];
  }

  /** Whether the cloud may have made a copy of this. */
  hasSent(key: string, link: AgreedLink | null, parts: RecordParts): boolean {
    const { revision = Infinity, states = [] } = this.#find(key);
    return revision <= (link?.revision ?? 0) && states.some((state) => isSameParts(state.parts, parts));
  }

  hasEverSent(key: string): boolean {
    return this.#sent.get(key) !== undefined;
  }

  agree(key: string, { revision }: AgreedLink): void {
    const { states = [] } = this.#find(key);
    if (states.length > 0) this.#sent.set([key, { revision, states, isAnswered: true }]);
  }

  /** False for a state that is on its way already. */
  send(key: string, state: RecordState, link: AgreedLink | null): boolean {
    const sent = this.findSent(key, link);
    if (sent.some((known) => isSameState(known, state))) return false;
    const kept = sent.length < mostSentStates ? sent : sent.toSpliced(1, 1);
    this.#sent.set([key, { revision: link?.revision ?? 0, states: [...kept, state] }]);
    return true;
  }

  #find(key: string): Partial<SentStates> {
    return this.#sent.get(key)?.[1] ?? {};
  }
}
