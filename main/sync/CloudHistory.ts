import type { CloudFeed, Landmark } from './CloudFeed.ts';
import type { JournaledMap } from './JournaledMap.ts';
import { isAsKnown, rewindLinks } from './RewoundCloud.ts';
import type { SyncedLibrary } from './SyncedLibrary.ts';

/** What one run leaves to the next. */
export interface HistoryMemory {
  /** When the cloud still had all that is known here. Unknown after a run that has failed. */
  comparedAt?: number;
  /** When a run last ended well. */
  heardAt?: number;
  /** The cloud has refused a change, as when it has lost what this computer knows of it. */
  isRefused?: boolean;
  /** When everything was read again because of that. */
  rereadAt?: number;
}

/** By users. */
export type Landmarks = JournaledMap<[userId: string, landmark: Landmark]>;

const comparisonPeriod = 3_600_000;
/** Longer than between two runs. Whoever slept or was signed out has not seen the cloud fail. */
const longSilence = 45_000;

/**
 * Whether the cloud still has the past that is known here. It is looked into at the start, after each run that has failed
 * or was missed, and now and then.
 */
export class CloudHistory {
  readonly #library: SyncedLibrary;
  readonly #feed: CloudFeed;
  readonly #landmarks: Landmarks;
  readonly #memory: HistoryMemory;
  readonly #comparedAt: number;
  readonly #isDue: boolean;
  #newLandmark: Landmark | undefined;

  constructor(library: SyncedLibrary, feed: CloudFeed, landmarks: Landmarks, memory: HistoryMemory) {
    this.#library = library;
    this.#feed = feed;
    this.#landmarks = landmarks;
    this.#memory = memory;
    this.#comparedAt = memory.comparedAt ?? 0;
    const isSilent = Date.now() - (memory.heardAt ?? 0) > longSilence;
    this.#isDue = isSilent || Date.now() - this.#comparedAt > comparisonPeriod;
    memory.comparedAt = undefined;
  }

  /** Where to read on, so that nothing is missed of a cloud that counts anew. The links say afterwards what it has. */
  async choosePosition(stored: string | undefined): Promise<string | undefined> {
    if (!this.#isDue) return stored;
    await this.#landmarks.load();
    const landmark = this.#landmark;
    const isSame = !this.#isInDoubt() && (!landmark || (await isAsKnown(this.#library, this.#feed, landmark)));
    if (!isSame) await rewindLinks(this.#library, this.#feed);
    this.#newLandmark = this.#feed.landmark;
    if (!isSame) return undefined;
    return stored && landmark ? landmark.position : stored;
  }

  /** After a run without failures. */
  async confirm(isAllReceived: boolean): Promise<void> {
    this.#memory.heardAt = Date.now();
    if (!this.#library.hasMetOlderItem) this.#memory.comparedAt = this.#isDue ? Date.now() : this.#comparedAt;
    const landmark = this.#newLandmark ?? (this.#landmark ? undefined : this.#feed.landmark);
    if (!isAllReceived || !landmark) return;
    this.#landmarks.set([this.#library.userId, landmark]);
    await this.#landmarks.save();
  }

  get #landmark(): Landmark | undefined {
    return this.#landmarks.get(this.#library.userId)?.[1];
  }

  #isInDoubt(): boolean {
    const { isRefused, rereadAt = 0 } = this.#memory;
    if (!isRefused || Date.now() - rereadAt < comparisonPeriod) return false;
    this.#memory.isRefused = false;
    this.#memory.rereadAt = Date.now();
    return true;
  }
}
