/*
 * Shows the toast held in the editor state, if there is one, and sets it back to null when it is
 * closed.
 */
import { NotificationViewport } from '../../../ui/NotificationViewport.tsx';
import { StatusToast } from '../../../ui/StatusToast.tsx';
import { useEditor, useEditorState } from '../useEditor.ts';

/**
 * Translates the editor's tones into those of StatusToast, which calls two of them 'normal' and
 * 'warn'.
 */
const tones = { neutral: 'normal', success: 'success', warning: 'warn', error: 'error' } as const;

export function EditorToast() {
  const { store } = useEditor();
  const toast = useEditorState((state) => state.editorToast);
  if (!toast) return null;
  return (
    <NotificationViewport>
      <StatusToast
        message={toast.text}
        tone={tones[toast.tone]}
        loading={false}
        onClose={() => store.set({ editorToast: null })}
      />
    </NotificationViewport>
  );
}
