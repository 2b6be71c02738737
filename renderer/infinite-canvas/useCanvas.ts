import { createContext, use } from 'react';
import { useStoreValue } from '../utils/useStoreValue.ts';
import type { CanvasState } from './CanvasState.ts';
import type { CanvasWorkspace } from './createCanvasWorkspace.ts';

export const CanvasReference = createContext<CanvasWorkspace | null>(null);

/** The canvas's state and controllers, for every component inside it. */
export function useCanvas(): CanvasWorkspace {
  const canvas = use(CanvasReference);
  if (!canvas) throw new Error('This component needs the infinite canvas above it.');
  return canvas;
}

/** A part of the canvas's state. The component is drawn again only when this part has changed. */
export const useCanvasState = <Value>(select: (state: CanvasState) => Value): Value =>
  useStoreValue(useCanvas().drawing, select);
