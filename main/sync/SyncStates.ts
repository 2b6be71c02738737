import { appendFile, readFile } from 'node:fs/promises';
import { isDeepStrictEqual } from 'node:util';
import { writeFileAtomically } from '../../shared/node/writeFileAtomically.ts';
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
  readonly #journalPath: string;
  readonly #states = new Map<string, RecordStates>();
  readonly #unsavedKeys = new Set<string>();
  #isLong = false;
  #loading: Promise<void> | undefined;

  constructor(journalPath: string) {
    this.#journalPath = journalPath;
  }

  load(): Promise<void> {
    return (this.#loading ??= this.#load());
  }

  /** Undefined when nobody knows it any more. */
  findAgreed(key: string, contentHash: string): RecordParts | undefined {
    const agreed = this.#states.get(key)?.agreed;
    return agreed?.contentHash === contentHash ? agreed.parts : undefined;
  }

  findSent(key: string): SentState[] {
    return this.#states.get(key)?.sent ?? [];
  }

  /** What was sent to replace something older is no longer on its way. */
  agree(key: string, contentHash: string, parts: RecordParts, revision: number): void {
    const sent = this.findSent(key).filter(({ replaces }) => replaces >= revision);
    this.#set(key, { agreed: { contentHash, parts }, sent });
  }

  send(key: string, state: SentState): void {
    const sent = this.findSent(key);
    if (sent.some((known) => isDeepStrictEqual(known, state))) return;
    this.#set(key, { ...this.#states.get(key), sent: [...sent, state].slice(-mostSentStates) });
  }

  async save(): Promise<void> {
    const changed = [...this.#unsavedKeys];
    if (changed.length === 0) return;
    const keys = this.#isLong ? [...this.#states.keys()] : changed;
    const lines = keys.map((key) => `\n${JSON.stringify([key, this.#states.get(key)])}`).join('');
    this.#unsavedKeys.clear();
    try {
      if (this.#isLong) await writeFileAtomically(this.#journalPath, lines, { mode: 0o600, durable: true });
      else await appendFile(this.#journalPath, lines, { mode: 0o600, flush: true });
      this.#isLong = false;
    } catch (error) {
      for (const key of changed) this.#unsavedKeys.add(key);
      throw error;
    }
  }

  #set(key: string, states: RecordStates): void {
    this.#states.set(key, states);
    this.#unsavedKeys.add(key);
  }

  async #load(): Promise<void> {
    const journal = await readFile(this.#journalPath, 'utf8').catch(() => '');
    const lines = journal.split('\n');
    for (const line of lines) {
      try {
        this.#states.set(...(JSON.parse(line) as [string, RecordStates]));
      } catch {
        // Nothing, or a line that was cut off.
      }
    }
    this.#isLong = lines.length > 2 * this.#states.size;
  }
}
