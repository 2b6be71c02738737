import type { AppDatabase } from '../library/AppDatabase.ts';

/** The works library. Without `recordChanges` the runner looks at all workflows each time. */
export type RunnerLibrary = Omit<AppDatabase, 'recordChanges'> & Partial<Pick<AppDatabase, 'recordChanges'>>;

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

/** What a project that has never held a workflow may lack. */
const emptyWorkflow = { workflowNodes: [], workflowEdges: [], graphRevision: 0, workflowSettings: {} };

export type BasicLibrary = Omit<RunnerLibrary, keyof typeof substitutes> & Partial<RunnerLibrary>;

export function completeLibrary(library: BasicLibrary): RunnerLibrary {
  if (Object.keys(substitutes).every((method) => method in library)) return library as RunnerLibrary;
  const getCanvasProject: RunnerLibrary['getCanvasProject'] = (userId, projectId) => {
    const project = library.getCanvasProject(userId, projectId);
    return project && { ...emptyWorkflow, ...project };
  };
  const others = { ...substitutes, getCanvasProject };
  return new Proxy(library as RunnerLibrary, {
    get(_target, name) {
      const isOther = name === 'getCanvasProject' || !(name in library);
      const member: unknown = Reflect.get(isOther ? others : library, name);
      // Its methods may need what only they can reach.
      return typeof member === 'function' && !isOther ? member.bind(library) : member;
    },
  });
}
