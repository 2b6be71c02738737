/*
 * Folds reported step states into a list that holds one entry per node of a run. Stored steps come
 * first and live ones are laid over them, each passing the same test of which state is newer, so
 * the order of arrival matters little. The input lists are left unchanged.
 */
import type { CanvasQueueStatus, CanvasRunStep } from '../../../shared/records/workflow.ts';

// The steps of a run are both read and reported live; whichever comes later, the newest state stays.

const terminalStatuses: readonly CanvasQueueStatus[] = ['completed', 'partial', 'failed', 'blocked', 'canceled'];

export const isTerminalRunStep = ({ status }: Pick<CanvasRunStep, 'status'>): boolean =>
  terminalStatuses.includes(status);

export function mergeCanvasRunStep(steps: readonly CanvasRunStep[], incoming: CanvasRunStep): CanvasRunStep[] {
  const { id, runId, nodeId } = incoming;
  // A step reported under another id still replaces the entry of its run and node instead of
  // standing beside it.
  const index = steps.findIndex((step) => step.id === id || (step.runId === runId && step.nodeId === nodeId));
  const known = steps[index];
  if (!known) return [...steps, incoming];
  return isNewerStep(known, incoming) ? [...steps] : steps.with(index, incoming);
}

export const mergeRunSteps = (steps: readonly CanvasRunStep[], incoming: readonly CanvasRunStep[]): CanvasRunStep[] =>
  incoming.reduce(mergeCanvasRunStep, [...steps]);

function isNewerStep(known: CanvasRunStep, incoming: CanvasRunStep): boolean {
  // The attempt outranks the status: a pending attempt 2 replaces a failed attempt 1.
  if (known.attempt !== incoming.attempt) return known.attempt > incoming.attempt;
  // Within one attempt an ended step isn't reopened, whatever its time; at equal times the
  // incoming one wins.
  return (
    (isTerminalRunStep(known) && !isTerminalRunStep(incoming)) ||
    (known.status === 'running' && incoming.status === 'pending') ||
    known.updatedAt > incoming.updatedAt
  );
}

interface KnownRunSteps {
  selectedRunId: string | undefined;
  persistedSteps: readonly CanvasRunStep[];
  liveSteps: readonly CanvasRunStep[];
}

/** What is known of the run that the stage shows. */
export function selectedRunSteps({ selectedRunId, persistedSteps, liveSteps }: KnownRunSteps): CanvasRunStep[] {
  const isOfRun = ({ runId }: CanvasRunStep): boolean => runId === selectedRunId;
  return selectedRunId ? mergeRunSteps(persistedSteps.filter(isOfRun), liveSteps.filter(isOfRun)) : [];
}
