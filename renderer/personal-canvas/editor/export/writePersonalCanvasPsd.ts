import type { Layer } from 'ag-psd';
import { clamp } from '../../../../shared/clamp.ts';
import type { PersonalCanvasBlendMode } from '../../engine/document/PersonalCanvasDocument.ts';
import { assertPsdLayerSize, psdBlendModeName } from '../../engine/layers/psdLayers.ts';
import type { RasterImage } from '../../engine/pixels/RasterImage.ts';
import { assertPsdLimits } from './assertPsdLimits.ts';
import { fixNarrowPsdImageData } from './fixNarrowPsdImageData.ts';

export interface PsdLayer {
  name: string;
  /** As large as the whole file. */
  raster: RasterImage;
  /** Shows nothing, and takes no memory: all such layers share a raster. */
  isEmpty?: boolean;
  visible: boolean;
  opacity: number;
  blendMode?: PersonalCanvasBlendMode;
}

interface PsdContent {
  width: number;
  height: number;
  /** What programs that know no layers show. */
  composite: RasterImage;
  /** The bottom layer comes first. */
  layers: readonly PsdLayer[];
  /** Shows the composite as a layer too, above the hidden others: they can't carry the effect of adjustments. */
  useCompositePreview?: boolean;
}

export async function writePersonalCanvasPsd(content: PsdContent): Promise<Uint8Array<ArrayBuffer>> {
  const { width, height, composite, layers, useCompositePreview = false } = content;
  assertPsdLimits(width, height, countPsdPictures(layers), useCompositePreview);
  for (const raster of [composite, ...layers.map((layer) => layer.raster)]) assertPsdLayerSize(raster, width, height);

  const { writePsd } = await import('ag-psd');
  const children = layers.map(toFileLayer);
  const preview = { name: '合成预览（含调整效果）', raster: composite, visible: true, opacity: 1 };
  const group: Layer = { name: '原始独立图层（含调整快照）', hidden: true, opened: true, children };
  const bytes = writePsd(
    { width, height, imageData: composite, children: useCompositePreview ? [group, toFileLayer(preview)] : children },
    { noBackground: true, logMissingFeatures: false },
  );
  return fixNarrowPsdImageData(new Uint8Array(bytes), composite);
}

export const countPsdPictures = (layers: readonly Pick<PsdLayer, 'isEmpty'>[]): number =>
  layers.filter(({ isEmpty }) => !isEmpty).length;

const toFileLayer = ({ name, raster, visible, opacity, blendMode = 'normal' }: PsdLayer): Layer => ({
  name: name.slice(0, 255) || '未命名图层',
  top: 0,
  left: 0,
  bottom: raster.height,
  right: raster.width,
  hidden: !visible,
  opacity: clamp(opacity, 0, 1),
  blendMode: psdBlendModeName(blendMode) as NonNullable<Layer['blendMode']>,
  imageData: raster,
});
