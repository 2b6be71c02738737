import { applyMaskToAlpha, compositeLayers, type CompositeInput } from '../pixels/compositeLayers.ts';
import type { CoverageMask } from '../pixels/CoverageMask.ts';
import type {
  AdjustmentLayer,
  ImageAdjustments,
  ImageLayer,
  PersonalCanvasLayer,
  RasterLayer,
  TextLayer,
} from '../document/PersonalCanvasDocument.ts';
import type { PersonalCanvasSelection } from '../selections/PersonalCanvasSelection.ts';
import { hasCustomAdjustments } from './psdLayers.ts';
import { cloneRaster, type RasterImage } from '../pixels/RasterImage.ts';
import { roundHalfUp } from '../pixels/roundHalfUp.ts';

/** What a document is drawn into: its whole proxy, or one region at full size. */
export interface LayerView {
  width: number;
  height: number;
  /** The layer's pixels without its mask; null when it has none here. */
  draw(layer: RasterLayer | TextLayer | ImageLayer): RasterImage | null;
  cover(selection: PersonalCanvasSelection): CoverageMask;
  adjust(picture: RasterImage, adjustments: ImageAdjustments, mask?: CoverageMask): RasterImage;
}

/** The layers that show in a picture; those above `stopAtLayerId` stay out of it. */
export function listShownLayers(layers: readonly PersonalCanvasLayer[], stopAtLayerId?: string): PersonalCanvasLayer[] {
  const last = layers.findIndex((layer) => layer.id === stopAtLayerId);
  return layers
    .slice(0, last < 0 ? undefined : last + 1)
    .filter(
      (layer) =>
        layer.visible && layer.opacity > 0 && (layer.kind !== 'adjustment' || hasCustomAdjustments(layer.adjustments)),
    );
}

/** Stacks the layers from the bottom up, over the picture of those below them. */
export function composeLayers(
  layers: readonly PersonalCanvasLayer[],
  view: LayerView,
  below: RasterImage | null = null,
): RasterImage {
  let waiting: CompositeInput[] = [];
  let adjusted = below;
  const flatten = (): RasterImage => {
    if (adjusted && waiting.length === 0) return adjusted;
    return compositeLayers(adjusted ? [{ image: adjusted }, ...waiting] : waiting, view.width, view.height);
  };
  for (const layer of layers) {
    if (layer.kind === 'adjustment') {
      adjusted = adjustPicture(flatten(), layer, view);
      waiting = [];
    } else {
      const image = drawMaskedLayer(layer, view);
      if (image) waiting.push({ image, opacity: layer.opacity, blendMode: layer.blendMode });
    }
  }
  return flatten();
}

/** The layer's own pixels within its mask; null when it has none here. */
export function drawMaskedLayer(layer: RasterLayer | TextLayer | ImageLayer, view: LayerView): RasterImage | null {
  const pixels = view.draw(layer);
  const mask = layer.maskEnabled === false ? null : layer.mask;
  return pixels && mask ? applyMaskToAlpha(pixels, view.cover(mask)) : pixels;
}

function adjustPicture(picture: RasterImage, layer: AdjustmentLayer, view: LayerView): RasterImage {
  const mask = layer.selection ? view.cover(layer.selection) : undefined;
  const image = view.adjust(picture, layer.adjustments, mask);
  if (layer.opacity >= 1) return image;
  const mixed = cloneRaster(picture);
  for (let offset = 0; offset < mixed.data.length; offset += 1) {
    if (offset % 4 === 3) continue;
    const colour = picture.data[offset]! * (1 - layer.opacity) + image.data[offset]! * layer.opacity;
    mixed.data[offset] = roundHalfUp(colour);
  }
  return mixed;
}
