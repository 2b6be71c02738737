import type { Store } from '../../utils/createStore.ts';
import type { EditorState, EditorToastTone } from './EditorState.ts';

const shownMilliseconds = 3200;

/** One notice at a time; a newer one takes its place and gets its full time. */
export function createEditorToast(store: Store<EditorState>) {
  let timer: ReturnType<typeof setTimeout> | undefined;

  function showEditorToast(text: string, tone: EditorToastTone = 'neutral'): void {
    clearTimeout(timer);
    store.set({ editorToast: { text, tone } });
    timer = setTimeout(() => store.set({ editorToast: null }), shownMilliseconds);
  }

  function tellOutcome(text: string, tone: 'success' | 'error'): void {
    const { rasterEngine, props } = store.get();
    if (rasterEngine) showEditorToast(text, tone);
    else props.onLateOutcome?.(text, tone);
  }

  return { showEditorToast, tellOutcome };
}
