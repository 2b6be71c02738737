/*
 * Makes new layers of each kind on a common base that supplies a fresh id, full opacity, normal
 * blending and no mask. For text and images, the spread order decides what a caller may override:
 * fields before the overrides are defaults, fields after them are fixed.
 */
import { createPersonalCanvasId } from './createPersonalCanvasId.ts';
import { defaultImageAdjustments } from '../adjustments/defaultImageAdjustments.ts';
import type { AdjustmentLayer, ImageLayer, RasterLayer, RasterLayerRole, TextLayer } from './PersonalCanvasDocument.ts';
import { cloneSelection, type PersonalCanvasSelection } from '../selections/PersonalCanvasSelection.ts';
import { defaultTextStyle } from './textStyles.ts';

const createLayerBase = (prefix: string, name: string, locked = false) => ({
  id: createPersonalCanvasId(prefix),
  name,
  visible: true,
  opacity: 1,
  blendMode: 'normal' as const,
  locked,
  mask: null,
  maskEnabled: true,
  createdAt: Date.now(),
});

export function createRasterLayer(role: RasterLayerRole, name: string, locked = false): RasterLayer {
  return { ...createLayerBase(role, name, locked), kind: 'raster', role };
}

export const createRepairLayer = (name = '修复图层'): RasterLayer => createRasterLayer('repair', name);

export function createTextLayer(overrides: Partial<TextLayer> = {}): TextLayer {
  // The overrides can replace even the id, but not the kind or role.
  return {
    ...createLayerBase('text', '文字'),
    x: 0,
    y: 0,
    width: 720,
    height: 93, // one line of the default style
    rotation: 0,
    ...defaultTextStyle,
    ...overrides,
    kind: 'text',
    role: 'text',
  };
}

export function createImageLayer(
  sourcePath: string,
  width: number,
  height: number,
  overrides: Partial<ImageLayer> = {},
): ImageLayer {
  // Overrides may change the displayed width and height, while the natural size always follows the
  // arguments, rounded and at least 1. A width of 300.6 is displayed as 300.6 and recorded as 301.
  return {
    ...createLayerBase('image', '叠加图片'),
    x: 0,
    y: 0,
    width: Math.max(1, width),
    height: Math.max(1, height),
    rotation: 0,
    flipX: false,
    flipY: false,
    ...overrides,
    kind: 'image',
    role: 'overlay',
    sourcePath,
    naturalWidth: Math.max(1, Math.round(width)),
    naturalHeight: Math.max(1, Math.round(height)),
  };
}

export function createAdjustmentLayer(
  name = '全局调整',
  selection: PersonalCanvasSelection | null = null,
): AdjustmentLayer {
  // The defaults are copied, so that editing this layer's adjustments leaves those of later layers
  // alone.
  return {
    ...createLayerBase('adjustment', name),
    kind: 'adjustment',
    role: selection ? 'local' : 'global',
    adjustments: { ...defaultImageAdjustments },
    selection: cloneSelection(selection),
  };
}
