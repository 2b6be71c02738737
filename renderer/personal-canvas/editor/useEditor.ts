import { createContext, use, useState } from 'react';
import { useStoreValue } from '../../utils/useStoreValue.ts';
import type { Editor } from './createEditor.ts';
import type { EditorElements } from './EditorContext.ts';
import type { EditorState } from './EditorState.ts';

export const EditorReference = createContext<Editor | null>(null);

/** The editor's state and controllers, for every component inside it. */
export function useEditor(): Editor {
  const editor = use(EditorReference);
  if (!editor) throw new Error('This component needs the retouch editor above it.');
  return editor;
}

/** A part of the editor's state. The component is drawn again only when this part has changed. */
export const useEditorState = <Value>(select: (state: EditorState) => Value): Value =>
  useStoreValue(useEditor().store, select);

/** A ref that gives the controllers an element to draw into or to measure. */
export function useElementRef<Name extends keyof EditorElements>(name: Name): (element: EditorElements[Name]) => void {
  const { elements } = useEditor();
  const [attach] = useState(() => (element: EditorElements[Name]): void => {
    elements[name] = element;
  });
  return attach;
}
