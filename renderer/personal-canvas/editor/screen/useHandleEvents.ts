import type { MouseEvent, PointerEvent } from 'react';
import { useEditor } from '../useEditor.ts';

/** What a frame's handle hears. It may lie beside the picture, where the canvas of the tools hears nothing. */
export function useHandleEvents() {
  const { pointerTools, layers } = useEditor();
  return {
    onPointerDown: ({ nativeEvent }: PointerEvent) => pointerTools.handleCanvasPointerDown(nativeEvent),
    onContextMenu: ({ nativeEvent }: MouseEvent) => layers.openLayerContextMenu(nativeEvent),
  };
}
