import { isDeepStrictEqual } from 'node:util';
import type { CloudSyncEntity, CloudSyncKind } from '../../shared/records/library.ts';
import { entityKey } from './cloudPayloads.ts';
import { JournaledMap } from './JournaledMap.ts';
import { isSameParts, type RecordParts, type RecordState } from './recordParts.ts';

/** A state on its way to the cloud, as long as nobody has answered. */
export interface SentState extends RecordState {
  /** The revision that it was to replace, as earlier versions noted it, which kept answered states too. */
  replaces?: number;
}

interface RecordStates {
  /** When both sides last agreed. Earlier versions also kept here what the record was then, by its content hash. */
  agreed?: { revision?: number; contentHash?: string; parts?: RecordParts };
  /** The newest last. */
  sent: SentState[];
  /** What was on its way until the cloud last answered. Copies that it has made of that may still come. */
  answered?: SentState[];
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
  readonly #states: JournaledMap<[key: string, states: RecordStates]>;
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
    const { sent = [] } = this.#findCurrent(key, link) ?? {};
    return sent.filter(({ replaces = Infinity }) => replaces >= (link?.revision ?? 0));
  }

  /** Of what was sent without an answer, the cloud may have made a copy. */
  hasSent(key: string, link: AgreedLink | null, parts: RecordParts): boolean {
    const { sent = [], answered = [] } = this.#findCurrent(key, link) ?? {};
    return [...sent, ...answered].some((state) => isSameParts(state.parts, parts));
  }

  /** Whether this computer has once agreed with the cloud on more than its library knows. */
  hasForgotten(key: string, link: AgreedLink | null): boolean {
    return this.#find(key)?.isForgotten ?? this.#isOfOtherTime(key, link);
  }

  /** `before` is what the library said until now. With the cloud's answer, nothing is on its way any more. */
  agree(key: string, { revision }: AgreedLink, before: AgreedLink | null): void {
    const sent = this.findSent(key, before);
    const isAnswered = revision !== before?.revision;
    const { answered } = this.#findCurrent(key, before) ?? {};
    this.#states.set([
      key,
      { agreed: { revision }, ...(isAnswered ? { sent: [], answered: sent } : { sent, answered }) },
    ]);
  }

  /** What was sent to a cloud that has lost it since is on no way any more. */
  rewind(key: string, { revision }: AgreedLink): void {
    const { sent = [], answered = [] } = this.#find(key) ?? {};
    this.#states.set([key, { agreed: { revision }, sent: [], answered: [...answered, ...sent] }]);
  }

  send(key: string, state: SentState, link: AgreedLink | null): void {
    const sent = this.findSent(key, link);
    if (sent.some((known) => isDeepStrictEqual(known, state))) return;
    const isForgotten = this.hasForgotten(key, link);
    const kept = sent.length < mostSentStates ? sent : sent.toSpliced(1, 1);
    const { agreed, answered } = this.#findCurrent(key, link) ?? {};
    this.#states.set([key, { sent: [...kept, state], ...(isForgotten ? { isForgotten } : { agreed, answered }) }]);
    this.#hasUnsaved = true;
  }

  #find(key: string): RecordStates | undefined {
    return this.#states.get(key)?.[1];
  }

  #findCurrent(key: string, link: AgreedLink | null): RecordStates | undefined {
    return this.#isOfOtherTime(key, link) ? undefined : this.#find(key);
  }

  /** The library has come from a backup: what was sent since is nothing that its record goes back to. */
  #isOfOtherTime(key: string, link: AgreedLink | null): boolean {
    const { agreed } = this.#find(key) ?? {};
    return agreed !== undefined && (link === null || (agreed.revision ?? 0) > link.revision);
  }
}
