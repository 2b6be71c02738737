import type { AppDatabase } from '../library/AppDatabase.ts';

/** Without it the runner looks at all workflows each time. */
type Extra = 'recordChanges';

/** The works library, as far as workflows need it. */
export type RunnerLibrary = Omit<AppDatabase, Extra> & Partial<Pick<AppDatabase, Extra>>;

/** What stands in for methods that spare the runner work, or let it remember more than its records hold. */
const substitutes = {
  getCanvasProjectHead(this: RunnerLibrary, userId: string, projectId: string) {
    return this.getCanvasProject(userId, projectId);
  },
  hasJobFrom: () => false,
  listAgreedPoints: () => new Map(),
  listJobsByIdempotencyKeys: () => [],
  listPendingImageJobs: () => [],
  listPendingVideoJobs: () => [],
  persist: async () => undefined,
  writeAgreedPoints: () => undefined,
} satisfies Partial<RunnerLibrary>;

export type BasicLibrary = Omit<RunnerLibrary, keyof typeof substitutes> & Partial<RunnerLibrary>;

export function completeLibrary(library: BasicLibrary): RunnerLibrary {
  const missing = Object.entries(substitutes).filter(([method]) => !(method in library));
  if (missing.length === 0) return library as RunnerLibrary;
  return Object.assign(Object.create(library) as RunnerLibrary, Object.fromEntries(missing));
}
