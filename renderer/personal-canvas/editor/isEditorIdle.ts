import type { EditorState } from './EditorState.ts';

/** Whether the editor takes new work: no long operation runs, and no AI edit is being priced, answered or made. */
export const isEditorIdle = (state: EditorState): boolean =>
  state.loadState === 'ready' &&
  !state.processingState &&
  !state.aiQuoting &&
  !state.pendingAiQuote &&
  !state.runningAiEdit;

/** Instructions for an AI edit can be written while the picture is being opened, too. */
export const canWriteInstructions = (state: EditorState): boolean => isEditorIdle({ ...state, loadState: 'ready' });
