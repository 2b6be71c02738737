import { effectiveCropRect } from '../engine/geometry/cropGeometry.ts';
import type { EditorContext } from './EditorContext.ts';

/** While the crop tool is chosen and nobody drags its frame, the frame lies on the crop that holds. */
export function keepCropFrame({ store }: EditorContext): () => void {
  return store.watch(
    ({ activeTool, document: { width, height, cropRect } }) => [
      activeTool,
      width,
      height,
      cropRect?.x,
      cropRect?.y,
      cropRect?.width,
      cropRect?.height,
    ],
    () => {
      const { activeTool, pointerOperation, document } = store.get();
      if (pointerOperation?.mode.startsWith('crop-')) return;
      const { cropRect, width, height } = document;
      store.set({ cropDraft: activeTool === 'crop' ? effectiveCropRect(cropRect, width, height) : null });
    },
  );
}
