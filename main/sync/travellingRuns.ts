import type { CanvasRunStep, CanvasWorkflowRun, WorkflowSnapshot } from '../../shared/records/workflow.ts';
import { newestRuns } from '../library/createCloudCanvasSnapshots.ts';

/** Of the 64 MiB that the cloud takes of an item, the canvas itself needs some. */
const mostBytes = 32 * 1024 ** 2;
/** A few bytes for each run could ask for as many copies of a large workflow. */
const mostUnpacked = 64 * 1024 ** 2;

/** The runs of a canvas, the newest first, with their steps. */
interface Runs {
  runs?: CanvasWorkflowRun[];
  steps?: CanvasRunStep[];
}

/** Hundreds of products have gone through the same workflow: it travels once, and each run says which one is its own. */
interface EarlierRuns {
  workflows: WorkflowSnapshot[];
  runs: (Omit<CanvasWorkflowRun, 'workflowSnapshot'> & { workflow: number })[];
  steps: CanvasRunStep[];
}

/** The steps of all runs but the newest. */
export function listEarlierSteps({ runs = [], steps = [] }: Runs): CanvasRunStep[] {
  const earlier = new Set(runs.slice(newestRuns).map(({ id }) => id));
  return earlier.size > 0 ? steps.filter(({ runId }) => earlier.has(runId)) : [];
}

/**
 * A canvas's payload as the cloud has it. Versions that know only the newest runs would send it back without the others,
 * time and again. What stands where other kinds have their record they overlook.
 */
export function packRuns(payload: Runs): object {
  const { runs = [], steps = [] } = payload;
  if (runs.length <= newestRuns) return payload;
  const earlierSteps = new Set(listEarlierSteps(payload));
  const stepsByRun = new Map<string, CanvasRunStep[]>();
  for (const step of earlierSteps) stepsByRun.set(step.runId, [...(stepsByRun.get(step.runId) ?? []), step]);
  const earlier: EarlierRuns = { workflows: [], runs: [], steps: [] };
  const workflows = new Map<string, number>();
  let size = 0;
  for (const { workflowSnapshot, ...run } of runs.slice(newestRuns)) {
    const text = JSON.stringify(workflowSnapshot);
    const made = stepsByRun.get(run.id) ?? [];
    size += Buffer.byteLength(JSON.stringify([run, made]) + (workflows.has(text) ? '' : text));
    if (size > mostBytes) break;
    const workflow = workflows.get(text) ?? earlier.workflows.push(workflowSnapshot) - 1;
    workflows.set(text, workflow);
    earlier.runs.push({ ...run, workflow });
    earlier.steps.push(...made);
  }
  const newestSteps = steps.filter((step) => !earlierSteps.has(step));
  return { ...payload, runs: runs.slice(0, newestRuns), steps: newestSteps, item: earlier };
}

/** The payload with all of its runs in one list again, as far as the memory can hold a workflow for each. */
export function unpackRuns(payload: Runs & { item?: EarlierRuns }): object {
  const { item, runs = [], steps = [], ...canvas } = payload;
  if (!item) return payload;
  const sizes = item.workflows.map((workflow) => JSON.stringify(workflow).length);
  let size = 0;
  const held = item.runs.filter(({ workflow }) => (size += sizes[workflow] ?? 0) <= mostUnpacked);
  const earlier = held.map(({ workflow, ...run }) => ({ ...run, workflowSnapshot: item.workflows[workflow] }));
  return { ...canvas, runs: [...runs, ...earlier], steps: [...steps, ...item.steps] };
}
