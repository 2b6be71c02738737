import type { EditorState } from './EditorState.ts';

/** Whether the editor takes new work: no long operation runs, and no AI edit is being priced, answered or made. */
export const isEditorIdle = (state: EditorState): boolean =>
  state.loadState === 'ready' &&
  !state.processingState &&
  !state.aiQuoting &&
  !state.pendingAiQuote &&
  !state.runningAiEdit;
