import type { AppDatabase } from '../library/AppDatabase.ts';

/** Spares the runner work, or lets it remember more than its records hold. It also runs without. */
type Extras =
  | 'getCanvasProjectHead'
  | 'hasJobFrom'
  | 'listAgreedPoints'
  | 'listJobsByIdempotencyKeys'
  | 'listPendingImageJobs'
  | 'listPendingVideoJobs'
  | 'persist'
  | 'recordChanges'
  | 'writeAgreedPoints';

/** The works library, as far as workflows need it. */
export type RunnerLibrary = Omit<AppDatabase, Extras> & Partial<Pick<AppDatabase, Extras>>;
