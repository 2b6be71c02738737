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
  /** When both sides last agreed. Earlier versions also kept here what the record was then, by its content hash. */
  agreed?: { revision?: number; contentHash?: string; parts?: RecordParts };
  /** The newest last. */
  sent: SentState[];
  /** What both sides agreed on before these were sent is not known any more. */
  isForgotten?: boolean;
}

/** Under this name the states of a user's record are kept. */
export const nameStates = (userId: string, kind: CloudSyncKind, localId: string): string =>
  `${userId} ${entityKey(kind, localId)}`;

/** What the library says that both sides last agreed on. */
export type AgreedLink = Pick<CloudSyncEntity, 'revision'>;

/** So many states of a record can be on their way before one is forgotten: never the first, which others may know. */
const mostSentStates = 8;

/**
 * What was sent to the cloud, in a journal beside the library's file. The journal is written after that file only: after a
 * crash it never knows more, and when it does, the library has come from a backup.
 */
export class SyncStates {
  readonly #states: JournaledMap<[key: string, states: RecordStates, mark?: FeedMark]>;
  /** Whether a state that was sent stands only in the memory. */
  #hasUnsaved = false;

  constructor(journalPath: string) {
    this.#states = new JournaledMap(journalPath);
  }

  get hasUnsaved(): boolean {
    return this.#hasUnsaved;
  }

  load(): Promise<void> {
    return this.#states.load();
  }

  async save(): Promise<void> {
    await this.#states.save();
    this.#hasUnsaved = false;
  }

  /** From journals of earlier versions. */
  findEarlierParts(key: string, contentHash: string): RecordParts | undefined {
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

  /** The library has come from a backup: what was sent since is nothing that its record goes back to. */
  #isOfOtherTime(key: string, link: AgreedLink | null): boolean {
    const { agreed } = this.#find(key) ?? {};
    return agreed !== undefined && (link === null || (agreed.revision ?? 0) > link.revision);
  }

  /**
   * `before` is what the library said until now. What was sent to replace something older is no longer on its way, nor is
   * anything that a cloud has lost that counts anew.
   */
  agree(key: string, { revision }: AgreedLink, before: AgreedLink | null): void {
    const revisionBefore = before?.revision ?? 0;
    const isCountedAnew = revision < revisionBefore;
    const sent = this.findSent(key, before).filter(({ replaces }) => !isCountedAnew && replaces >= revisionBefore);
    this.#states.set([key, { agreed: { revision }, sent }]);
  }

  send(key: string, state: SentState, link: AgreedLink | null): void {
    const sent = this.findSent(key, link);
    if (sent.some((known) => isDeepStrictEqual(known, state))) return;
    const isForgotten = this.hasForgotten(key, link);
    const kept = sent.length < mostSentStates ? sent : sent.toSpliced(1, 1);
    const agreed = isForgotten ? undefined : this.#find(key)?.agreed;
    this.#states.set([key, { agreed, sent: [...kept, state], ...(isForgotten && { isForgotten }) }]);
    this.#hasUnsaved = true;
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
