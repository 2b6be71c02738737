/*
 * Connects the confirmation dialog to the canvas: the pending confirmation in the state opens it,
 * and its buttons call `runs`.
 */
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import { InfiniteRunConfirmDialog } from './InfiniteRunConfirmDialog.tsx';

/** Asks before the whole workflow runs. */
export function RunConfirmation() {
  const { runs } = useCanvas();
  const { state, confirming } = useCanvasState(({ runConfirmation, runConfirming }) => ({
    state: runConfirmation,
    confirming: runConfirming,
  }));
  // Without a pending confirmation there is nothing to ask, so the dialog isn't mounted.
  if (!state) return null;
  return (
    <InfiniteRunConfirmDialog
      state={state}
      confirming={confirming}
      onCancel={runs.cancelWorkflowRun}
      onConfirm={() => void runs.confirmWorkflowRun()}
    />
  );
}
