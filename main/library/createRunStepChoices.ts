/*
 * Records which outputs of a workflow step are chosen or dismissed, and flags the steps further
 * along as stale. A request names an output by its source, which requireStep resolves to a step
 * and an index. Selecting and dismissing work out a new choice and hand it to storeChoice, which
 * writes the step and marks its descendants in one transaction. Restoring goes the other way and
 * sets the stale flags of the whole run from a list the caller kept.
 */
import type { CanvasRepairSource } from '../../shared/records/canvas.ts';
import type { CanvasRunStep, RunStepChoice } from '../../shared/records/workflow.ts';
import { dateStepChange, writeCanvasRunStep } from './canvasWorkflowRows.ts';
import { createCanvasWorkflowRecords } from './createCanvasWorkflowRecords.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { resolveCanvasRepairTarget } from './resolveCanvasRepairTarget.ts';

interface OutputRequest {
  source: CanvasRepairSource;
}

/** Which of a step's outputs go on to the nodes behind it. */
export function createRunStepChoices(store: LibraryStore) {
  const workflows = createCanvasWorkflowRecords(store);

  /** What lies behind the node was made from another choice. The caller writes the file. */
  function markCanvasRunStepDescendantsStale(userId: string, runId: string, nodeId: string, time: string): void {
    // Works on the graph saved with the run. When no run is found for this user, nothing is
    // marked.
    const run = workflows.getCanvasWorkflowRun(userId, runId);
    if (!run) return;
    const { nodes, edges } = run.workflowSnapshot;
    // An id that is no node of the snapshot leads nowhere, even if an edge starts at it.
    const listNext = (id: string): string[] =>
      nodes.some((node) => node.id === id)
        ? edges.filter(({ fromNodeId }) => fromNodeId === id).map(({ toNodeId }) => toNodeId)
        : [];
    // With edges A to B, B to C and C to A, a change at A reaches B, then C, then A. B is in the
    // set already, so the walk ends even in a circle.
    const reached = new Set(listNext(nodeId));
    for (const id of reached) for (const next of listNext(id)) reached.add(next); // A set grows while it is read.
    // In a circle the changed node is reached too, but its own outputs are not outdated by the
    // choice.
    reached.delete(nodeId);
    for (const id of reached) {
      // A node that has no step in this run matches no row, which does no harm.
      store.run('UPDATE canvas_run_steps SET stale = 1, updated_at = ? WHERE run_id = ? AND node_id = ?', [
        time,
        runId,
        id,
      ]);
    }
  }

  function requireStep(userId: string, source: CanvasRepairSource): { step: CanvasRunStep; outputIndex: number } {
    const { step, outputIndex } = resolveCanvasRepairTarget(store, userId, source);
    if (!step) throw new Error('The selected output does not belong to a workflow run.');
    return { step, outputIndex };
  }

  // The step and the marks behind it share one date and one transaction, so a new choice can't be
  // stored while its descendants still count as current.
  async function storeChoice(userId: string, step: CanvasRunStep, failure: string): Promise<{ step: CanvasRunStep }> {
    const updatedAt = dateStepChange(store, step.runId);
    store.transaction(() => {
      writeCanvasRunStep(store, { ...step, updatedAt });
      markCanvasRunStepDescendantsStale(userId, step.runId, step.nodeId, updatedAt);
    });
    await store.persist();
    // Read back from the store, so that the caller gets the step as it is now recorded; `failure`
    // is the message if it is gone.
    const stored = workflows.listCanvasRunSteps(step.runId).find(({ id }) => id === step.id);
    if (!stored) throw new Error(failure);
    return { step: stored };
  }

  return {
    markCanvasRunStepDescendantsStale,

    async selectCanvasRunStepOutput(
      userId: string,
      { source, selectedOutputIndices }: OutputRequest & { selectedOutputIndices?: number[] },
    ): Promise<{ step: CanvasRunStep }> {
      if (source.kind !== 'infiniteCanvas') throw new Error('Only workflow run outputs can be selected.');
      const { step, outputIndex } = requireStep(userId, source);
      const wanted = new Set(selectedOutputIndices ?? [outputIndex]);
      // Filtering the remaining outputs, not the wanted ones, gives ascending order without
      // duplicates, and drops dismissed or unknown indices. Of four outputs with 1 dismissed, a
      // wish for 3, 1, 0 and 3 becomes [0, 3].
      const selection = listRemainingOutputs(step).filter((index) => wanted.has(index));
      // The single index is the first of the list, and undefined when the list is empty.
      const choice = { selectedOutputIndex: selection[0], selectedOutputIndices: selection };
      return storeChoice(userId, { ...step, ...choice }, 'Workflow output selection was not saved.');
    },

    /** The output keeps its place in the list, so that all others keep theirs. */
    async dismissCanvasRunStepOutput(userId: string, { source }: OutputRequest): Promise<{ step: CanvasRunStep }> {
      if (source.kind !== 'infiniteCanvas')
        throw new Error('Only workflow run outputs can be removed from the canvas.');
      const { step, outputIndex } = requireStep(userId, source);
      // The set keeps a second dismissal of the same output from adding it twice. The comparison
      // is needed because the default order is that of text, with 10 before 2.
      const dismissedOutputIndices = [...new Set([...(step.dismissedOutputIndices ?? []), outputIndex])].toSorted(
        (a, b) => a - b,
      );
      const changed = { ...step, dismissedOutputIndices };
      // Must get the changed step: the outputs that remain are worked out from its new list of
      // dismissals.
      const selection = selectAfterDismissal(changed, outputIndex);
      const choice = { selectedOutputIndex: selection?.[0], selectedOutputIndices: selection };
      return storeChoice(userId, { ...changed, ...choice }, 'Workflow output removal was not saved.');
    },

    /** Takes a choice or a removal back, with all that it has outdated. */
    async restoreCanvasRunStepChoice(
      userId: string,
      { source, choice }: OutputRequest & { choice: RunStepChoice },
    ): Promise<{ step: CanvasRunStep }> {
      const { step } = requireStep(userId, source);
      // What nobody had chosen is absent, and must be so again.
      const { staleNodeIds, selectedOutputIndex, selectedOutputIndices, dismissedOutputIndices } = choice;
      // These keys exist even when undefined, so spreading them over the step clears the values it
      // holds now.
      const earlier = { selectedOutputIndex, selectedOutputIndices, dismissedOutputIndices };
      const updatedAt = dateStepChange(store, step.runId);
      const restored = { ...step, ...earlier, stale: staleNodeIds.includes(step.nodeId), updatedAt };
      store.transaction(() => {
        // Written before the run's steps are listed, so the loop meets this one with its flag
        // already right and doesn't write it again.
        writeCanvasRunStep(store, restored);
        for (const other of workflows.listCanvasRunSteps(step.runId)) {
          const stale = staleNodeIds.includes(other.nodeId);
          // Steps whose flag is right already keep their date.
          if (other.stale !== stale) writeCanvasRunStep(store, { ...other, stale, updatedAt });
        }
      });
      await store.persist();
      return { step: restored };
    },
  };
}

function listRemainingOutputs({ outputPaths, dismissedOutputIndices = [] }: CanvasRunStep): number[] {
  // Gives positions in outputPaths, not paths: three outputs with 1 dismissed give [0, 2].
  return [...outputPaths.keys()].filter((index) => !dismissedOutputIndices.includes(index));
}

/** Undefined while nobody has chosen. */
function selectAfterDismissal(step: CanvasRunStep, dismissed: number): number[] | undefined {
  // A list of choices counts before the single index. It only loses what was dismissed and may end
  // up empty: [0, 2] without 2 is [0].
  const { selectedOutputIndex, selectedOutputIndices } = step;
  const remaining = listRemainingOutputs(step);
  if (selectedOutputIndices) return selectedOutputIndices.filter((index) => remaining.includes(index));
  // With only a single index set, the first remaining output takes the place of the dismissed one:
  // of three, losing the chosen 0 gives [1]. When none remains, the list is empty.
  if (selectedOutputIndex === dismissed) return remaining.slice(0, 1);
  return selectedOutputIndex === undefined ? undefined : [selectedOutputIndex];
}
