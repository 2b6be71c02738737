import { clamp } from '../../../../shared/clamp.ts';
import { effectiveCropRect } from '../../engine/geometry/cropGeometry.ts';
import { findOutline } from '../../engine/geometry/perspective.ts';
import { findWayInside } from '../../engine/geometry/rects.ts';
import { textLineHeight } from '../../engine/layers/drawTextLayer.ts';
import type { CanvasPoint, TextLayer } from '../../engine/document/PersonalCanvasDocument.ts';
import { createTextLayer } from '../../engine/document/personalCanvasLayers.ts';
import { defaultTextStyle, pickTextStyle } from '../../engine/document/textStyles.ts';
import type { EditorCore } from '../createEditor.ts';
import { measureTextLayerHeight } from './measureTextLayerHeight.ts';

/** What was changed; edits of the same field, one after another, are one undo step. */
type TextLayerField =
  | 'content'
  | 'font'
  | 'font-size'
  | 'color'
  | 'weight'
  | 'align'
  | 'x'
  | 'y'
  | 'width'
  | 'rotation';

const keysThatChangeHeight: (keyof TextLayer)[] = [
  'text',
  'fontFamily',
  'fontSize',
  'fontStyle',
  'width',
  'strokeWidth',
  'shadowBlur',
];

export function createTextLayers({ store, dispatch, elements, layers }: EditorCore) {
  const findActiveTextLayer = (): TextLayer | null => {
    const layer = layers.findActiveLayer();
    return layer?.kind === 'text' ? layer : null;
  };

  /** Lays a text on top, at the point or in the middle, in the look of the active text. */
  function addTextLayer(point?: CanvasPoint): TextLayer {
    const { document, nextTextStyle } = store.get();
    const style = pickTextStyle(findActiveTextLayer() ?? nextTextStyle);
    const { fontSize } = style;
    const shown = effectiveCropRect(document.cropRect, document.width, document.height);
    const width = Math.max(1, Math.min(shown.width, Math.round(clamp(fontSize * 10, 240, 1200))));
    const x = point?.x ?? shown.x + (shown.width - width) / 2;
    const y = point?.y ?? shown.y + (shown.height - fontSize * textLineHeight) / 2;
    const layer = createTextLayer({
      ...style,
      text: style.text || defaultTextStyle.text,
      x: clamp(Math.round(x), shown.x, shown.x + shown.width - width),
      width,
    });
    layer.height = clamp(measureTextLayerHeight(layer), 1, document.height);
    layer.y = clamp(Math.round(y), shown.y, Math.max(shown.y, shown.y + shown.height - layer.height));
    dispatch({ type: 'layer/add', layer });
    store.set({ activeTool: 'text' });
    queueMicrotask(selectLayerText); // the field is drawn first; a timer would let keys through
    return layer;
  }

  /** What is typed next is the new text; without the focus its letters would choose tools. */
  function selectLayerText(): void {
    elements.layerText?.focus();
    elements.layerText?.select();
  }

  /** Changes the active text, or the look of the next one, and keeps the whole text inside the document. */
  function updateTextLayer(changes: Partial<TextLayer>, field: TextLayerField): void {
    const layer = findActiveTextLayer();
    if (!layer) {
      store.set(({ nextTextStyle }) => ({ nextTextStyle: { ...nextTextStyle, ...pickTextStyle(changes) } }));
      return;
    }
    const { document } = store.get();
    const updates = { ...changes };
    if ('width' in changes) updates.width = clamp(pickFinite(changes.width, layer.width), 1, document.width);
    if ('fontSize' in changes) updates.fontSize = clamp(pickFinite(changes.fontSize, layer.fontSize), 12, 400);
    if (keysThatChangeHeight.some((key) => key in changes)) {
      updates.height = clamp(measureTextLayerHeight({ ...layer, ...updates }), 1, document.height);
    }
    const place = { x: pickFinite(changes.x, layer.x), y: pickFinite(changes.y, layer.y) };
    const [right, down] = findWayInside(findOutline({ ...layer, ...updates, ...place }), document);
    if ('x' in changes || 'width' in changes) updates.x = place.x + right;
    if ('y' in changes || 'height' in updates) updates.y = place.y + down;
    const { id: layerId } = layer;
    dispatch({ type: 'layer/update-text', layerId, updates, mergeKey: `text-${layerId}-${field}` });
  }

  return { findActiveTextLayer, addTextLayer, updateTextLayer };
}

const pickFinite = (value: number | undefined, otherwise: number): number =>
  Number.isFinite(value) ? value! : otherwise;
