/*
 * Adds pictures as image layers and changes the active one. A picked or a dropped file takes the
 * same way: its import is awaited, the picture is loaded and scaled to the shown part, its source
 * goes to the engine and its layer into the document. Later changes, the perspective ones
 * included, pass through one update that refuses a missing or locked layer and names the painted
 * layers that belong to the picture.
 */
import { errorMessage } from '../../../utils/errorMessage.ts';
import type { ImageLayer } from '../../engine/document/PersonalCanvasDocument.ts';
import { createImageLayer } from '../../engine/document/personalCanvasLayers.ts';
import { effectiveCropRect } from '../../engine/geometry/cropGeometry.ts';
import { layerCorners } from '../../engine/geometry/perspective.ts';
import { listOwnStrokes } from '../listStrokeLayers.ts';
import type { EditorCore } from '../createEditor.ts';
import type { PersonalCanvasOverlayImage } from '../editorProps.ts';
import { loadOverlayImage } from '../loadOverlayImage.ts';

/** How much of the shown width and height a new picture may take. */
const largestShare = 0.72;
const smallestSide = 24;

/** Pictures that lie over the one being retouched. */
export function createImageLayers({ store, dispatch, layers, tools, showEditorToast }: EditorCore) {
  const findActiveImageLayer = (): ImageLayer | null => {
    const layer = layers.findActiveLayer();
    return layer?.kind === 'image' ? layer : null;
  };

  async function addOverlayImage({ imagePath, title }: PersonalCanvasOverlayImage): Promise<void> {
    const { rasterEngine } = store.get();
    if (!rasterEngine) return;
    store.set({ processingState: { label: '正在导入图片…', progress: 18 } });
    try {
      const picture = await loadOverlayImage(imagePath);
      if (store.get().rasterEngine !== rasterEngine) return; // another picture was opened meanwhile
      const { document } = store.get();
      const shown = effectiveCropRect(document.cropRect, document.width, document.height);
      const { naturalWidth, naturalHeight } = picture;
      // The 1 keeps small pictures at their own size. In a shown part of 1000 by 800, a picture of
      // 4000 by 1000 gets the smaller of 0.18 and 0.576, so it becomes 720 by 180.
      const scale = Math.min(
        1,
        (shown.width * largestShare) / Math.max(1, naturalWidth),
        (shown.height * largestShare) / Math.max(1, naturalHeight),
      );
      // Each side is raised on its own, so a very thin picture loses its proportions: 4000 by 20
      // at a scale of 0.18 becomes 720 by 24.
      const width = Math.max(smallestSide, Math.round(naturalWidth * scale));
      const height = Math.max(smallestSide, Math.round(naturalHeight * scale));
      const layer = createImageLayer(imagePath, naturalWidth, naturalHeight, {
        name: title || '叠加图片',
        x: Math.round(shown.x + (shown.width - width) / 2),
        y: Math.round(shown.y + (shown.height - height) / 2),
        width,
        height,
      });
      // The source is set before the layer enters the document, since an image layer without one
      // counts as missing in listMissingLayers.
      rasterEngine.setImageSource(layer.id, picture);
      dispatch({ type: 'layer/add', layer });
      store.set({ activeTool: 'image' });
      showEditorToast('图片已添加，可在画布中拖动或拖四角缩放。', 'success');
    } finally {
      // Runs after the early return and after a failure too, so the progress label can't stay; the
      // error itself goes on to importOverlayImage.
      store.set({ processingState: null });
    }
  }

  async function importOverlayImage(
    findImage: () => Promise<PersonalCanvasOverlayImage | null>,
    failure: string,
  ): Promise<void> {
    try {
      const image = await findImage();
      // A null means that no picture was given; it ends the import without a message.
      if (image) await addOverlayImage(image);
    } catch (error) {
      showEditorToast(errorMessage(error, failure), 'error');
    }
  }

  const pickOverlayImage = (): Promise<void> =>
    importOverlayImage(() => store.get().props.onSelectOverlayImage(), '图片导入失败。');

  const importDroppedOverlayImage = (file: File): Promise<void> =>
    importOverlayImage(() => store.get().props.onImportOverlayImage(file), '拖入图片失败。');

  /** Edits of the same field, one after another, are one undo step. */
  function updateActiveImageLayer(updates: Partial<ImageLayer>, field: string): void {
    const layer = findEditableImageLayer();
    if (!layer) return;
    const { document, rasterEngine } = store.get();
    const { id: layerId } = layer;
    // Must be found before the dispatch: the strokes are compared with the picture where it lies
    // now, not where the updates put it.
    const strokeIds = rasterEngine ? listOwnStrokes(document, rasterEngine, layer) : [];
    dispatch({ type: 'layer/update-image', layerId, updates, mergeKey: `image-${layerId}-${field}`, strokeIds });
  }

  /** Says so when there is none. */
  function findEditableImageLayer(): ImageLayer | null {
    const layer = findActiveImageLayer();
    if (layer && !layer.locked) return layer;
    showEditorToast('请先选择一个可编辑的图片图层。', 'warning');
    return null;
  }

  function startPerspective(): void {
    const layer = findEditableImageLayer();
    if (!layer) return;
    // The first start takes the layer's present corners; a perspective that was set before is kept
    // and edited further.
    if (!layer.perspective) updateActiveImageLayer({ perspective: layerCorners(layer) }, 'perspective-start');
    tools.selectEditorTool('perspective', false);
    showEditorToast('拖动四个圆点贴合目标平面；拖动框内可整体移动。');
  }

  function resetPerspective(): void {
    if (!findActiveImageLayer()?.perspective) return;
    updateActiveImageLayer({ perspective: undefined }, 'perspective-reset');
    tools.selectEditorTool('image', false);
    showEditorToast('已恢复普通矩形变换。', 'success');
  }

  return {
    findActiveImageLayer,
    pickOverlayImage,
    importDroppedOverlayImage,
    updateActiveImageLayer,
    startPerspective,
    resetPerspective,
  };
}
