import { isDeepStrictEqual } from 'node:util';
import { JournaledMap } from './JournaledMap.ts';
import type { RecordParts, RecordState } from './recordParts.ts';

/** A state on its way to the cloud, as long as nobody has answered, with the revision that it was to replace. */
export interface SentState extends RecordState {
  replaces: number;
}

interface RecordStates {
  /** What the record was when both sides last agreed. Holds for the link with this content hash. */
  agreed?: { contentHash: string; parts: RecordParts };
  /** The newest last. */
  sent: SentState[];
}

/** So many states of a record can be on their way before the oldest is forgotten. */
const mostSentStates = 8;

/**
 * What tells a change that was made here from one that was made elsewhere. The library's file has the links; the states
 * that they name stand in a journal beside it.
 */
export class SyncStates {
  readonly #states: JournaledMap<[key: string, states: RecordStates]>;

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

  findSent(key: string): SentState[] {
    return this.#find(key)?.sent ?? [];
  }

  /** What was sent to replace something older is no longer on its way. */
  agree(key: string, contentHash: string, parts: RecordParts, revision: number): void {
    const sent = this.findSent(key).filter(({ replaces }) => replaces >= revision);
    this.#states.set([key, { agreed: { contentHash, parts }, sent }]);
  }

  send(key: string, state: SentState): void {
    const sent = this.findSent(key);
    if (sent.some((known) => isDeepStrictEqual(known, state))) return;
    this.#states.set([key, { ...this.#find(key), sent: [...sent, state].slice(-mostSentStates) }]);
  }

  #find(key: string): RecordStates | undefined {
    return this.#states.get(key)?.[1];
  }
}
