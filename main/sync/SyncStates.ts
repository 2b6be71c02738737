import { isDeepStrictEqual } from 'node:util';
import type { CloudSyncEntity, CloudSyncKind } from '../../shared/records/library.ts';
import { entityKey } from './cloudPayloads.ts';
import { JournaledMap } from './JournaledMap.ts';
import type { RecordParts, RecordState } from './recordParts.ts';
import type { FeedMark } from './RewoundCloud.ts';

/** A state on its way to the cloud, as long as nobody has answered, with the revision that it was to replace. */
export interface SentState extends RecordState {
  replaces: number;
}

interface RecordStates {
  /** What the record was when both sides last agreed. Holds for the link with this content hash. */
  agreed?: { contentHash: string; parts: RecordParts; revision?: number };
  /** The newest last. */
  sent: SentState[];
  /** What both sides agreed on before these were sent is not known any more. */
  isForgotten?: boolean;
}

/** Under this name the states of a user's record are kept. */
export const nameStates = (userId: string, kind: CloudSyncKind, localId: string): string =>
  `${userId} ${entityKey(kind, localId)}`;

/** What the library says that both sides last agreed on. */
export type AgreedLink = Pick<CloudSyncEntity, 'contentHash' | 'revision'>;

/** So many states of a record can be on their way before one is forgotten: never the first, which others may know. */
const mostSentStates = 8;

/**
 * What tells a change that was made here from one that was made elsewhere. The library's file has the links; the states
 * that they name stand in a journal beside it.
 */
export class SyncStates {
  readonly #states: JournaledMap<[key: string, states: RecordStates, mark?: FeedMark]>;

  constructor(journalPath: string) {
    this.#states = new JournaledMap(journalPath);
  }

  load(): Promise<void> {
    return this.#states.load();
  }

  save(): Promise<void> {
    return this.#states.save();
  }

  /** Undefined when nobody knows it any more. */
  findAgreed(key: string, contentHash: string): RecordParts | undefined {
    const agreed = this.#find(key)?.agreed;
    return agreed?.contentHash === contentHash ? agreed.parts : undefined;
  }

  /** `link` is what the library says now. */
  findSent(key: string, link: AgreedLink | null): SentState[] {
    return this.#isOfOtherTime(key, link) ? [] : (this.#find(key)?.sent ?? []);
  }

  /** Whether this computer has once agreed with the cloud on more than its library knows. */
  hasForgotten(key: string, link: AgreedLink | null): boolean {
    return this.#find(key)?.isForgotten ?? this.#isOfOtherTime(key, link);
  }

  /** One of the two files has come from a backup: what was sent since is nothing that the library's record goes back to. */
  #isOfOtherTime(key: string, link: AgreedLink | null): boolean {
    const { agreed } = this.#find(key) ?? {};
    if (!agreed) return false;
    return agreed.contentHash !== link?.contentHash || (agreed.revision ?? 0) > link.revision;
  }

  /**
   * `before` is what the library said until now. What was sent to replace something older is no longer on its way, nor is
   * anything that a cloud has lost that counts anew.
   */
  agree(key: string, { contentHash, revision }: AgreedLink, parts: RecordParts, before: AgreedLink | null): void {
    const revisionBefore = before?.revision ?? 0;
    const isCountedAnew = revision < revisionBefore;
    const sent = this.findSent(key, before).filter(({ replaces }) => !isCountedAnew && replaces >= revisionBefore);
    this.#states.set([key, { agreed: { contentHash, revision, parts }, sent }]);
  }

  send(key: string, state: SentState, link: AgreedLink | null): void {
    const sent = this.findSent(key, link);
    if (sent.some((known) => isDeepStrictEqual(known, state))) return;
    const isForgotten = this.hasForgotten(key, link);
    const kept = sent.length < mostSentStates ? sent : sent.toSpliced(1, 1);
    const agreed = isForgotten ? undefined : this.#find(key)?.agreed;
    this.#states.set([key, { agreed, sent: [...kept, state], ...(isForgotten && { isForgotten }) }]);
  }

  /** What was sent to a cloud that has lost it since is on no way any more. */
  forget(key: string): void {
    this.#states.set([key, { sent: [] }]);
  }

  /** The newest of the user's changes in the cloud that is known here. */
  getFeedMark(userId: string): FeedMark | undefined {
    return this.#states.get(`${userId} feed`)?.[2];
  }

  setFeedMark(userId: string, mark: FeedMark): void {
    this.#states.set([`${userId} feed`, { sent: [] }, mark]);
  }

  #find(key: string): RecordStates | undefined {
    return this.#states.get(key)?.[1];
  }
}
