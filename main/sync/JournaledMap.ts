import { appendFile, readFile } from 'node:fs/promises';
import { writeFileAtomically } from '../../shared/node/writeFileAtomically.ts';

/**
 * Entries by their first member, which outlast the process. Each change is a line at the end of a journal, and one that
 * has become long is written anew.
 */
export class JournaledMap<Entry extends [key: string, ...values: unknown[]]> {
  readonly #path: string;
  readonly #entries = new Map<string, Entry>();
  readonly #unsavedKeys = new Set<string>();
  /** In characters. */
  #length = 0;
  /** What it was when each entry stood in it once. */
  #shortLength = 0;
  #loading: Promise<void> | undefined;

  constructor(path: string) {
    this.#path = path;
  }

  /** Must complete before anything else is used. */
  load(): Promise<void> {
    return (this.#loading ??= this.#load());
  }

  get(key: string): Entry | undefined {
    return this.#entries.get(key);
  }

  entries(): Iterable<Entry> {
    return this.#entries.values();
  }

  set(entry: Entry): void {
    this.#entries.set(entry[0], entry);
    this.#unsavedKeys.add(entry[0]);
  }

  /** What could not be written is written the next time. */
  async save(): Promise<void> {
    const changed = [...this.#unsavedKeys];
    if (changed.length === 0) return;
    const isLong = this.#length > 2 * this.#shortLength;
    const entries = isLong ? [...this.entries()] : changed.map((key) => this.get(key));
    const lines = entries.map((entry) => `\n${JSON.stringify(entry)}`).join('');
    this.#unsavedKeys.clear();
    try {
      if (isLong) await writeFileAtomically(this.#path, lines, { mode: 0o600 });
      else await appendFile(this.#path, lines, { mode: 0o600, flush: true });
      this.#length = lines.length + (isLong ? 0 : this.#length);
      if (isLong) this.#shortLength = this.#length;
    } catch (error) {
      for (const key of changed) this.#unsavedKeys.add(key);
      throw error;
    }
  }

  async #load(): Promise<void> {
    const journal = await readFile(this.#path, 'utf8').catch(() => '');
    const lengths = new Map<string, number>();
    for (const line of journal.split('\n')) {
      try {
        const entry = JSON.parse(line) as Entry;
        this.#entries.set(entry[0], entry);
        lengths.set(entry[0], line.length);
      } catch {
        // Nothing, or a line that was cut off.
      }
    }
    this.#length = journal.length;
    this.#shortLength = [...lengths.values()].reduce((sum, length) => sum + length, 0);
  }
}
