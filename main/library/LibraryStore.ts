import type { RecordChanges } from './RecordChanges.ts';
import type { Row, SqlParameters } from '../../shared/node/sqliteEngine.ts';

/** What the modules of the library are built on. */
export interface LibraryStore {
  readonly recordChanges: RecordChanges;
  /** Answers at once, changes that are not in the file yet included. */
  rows(sql: string, parameters?: SqlParameters): Row[];
  /** Runs one statement and answers how many rows it changed. */
  run(sql: string, parameters?: SqlParameters): number;
  /** All changes or, when one fails, none. Nothing in between may wait. */
  transaction<T>(change: () => T): T;
  /** Completes when everything changed so far is in the file; without a change nothing is written. */
  persist(): Promise<void>;
}
