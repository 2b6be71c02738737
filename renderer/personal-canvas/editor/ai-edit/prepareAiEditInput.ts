/*
 * Gathers what an AI edit sends: picture, prompt, notes, selection and mask. The scope picks
 * either the visible layers within the crop or one selected image, and both choices come back as a
 * place with a function that draws it later. The notes are then checked against that place, and
 * the picture is drawn before the prompt and the mask, since both need its raster. Whatever the
 * user can put right ends in an AiEditRefusal.
 */
import type { CanvasAiEditOperation } from '../../../../shared/records/canvas.ts';
import { effectiveCropRect } from '../../engine/geometry/cropGeometry.ts';
import { isOriginalLayer } from '../../engine/document/layerEdits.ts';
import type {
  CanvasRect,
  ImageLayer,
  PersonalCanvasDocument,
  PersonalCanvasLayer,
  RasterLayer,
} from '../../engine/document/PersonalCanvasDocument.ts';
import { assertPersonalCanvasSize } from '../../engine/document/personalCanvasLimits.ts';
import type { DocumentRenderer } from '../../engine/DocumentRenderer.ts';
import { transformSelection, type PersonalCanvasSelection } from '../../engine/selections/PersonalCanvasSelection.ts';
import type { RasterImage } from '../../engine/pixels/RasterImage.ts';
import { rasterizeImageRegion } from '../../engine/layers/rasterizeLayer.ts';
import { wholeRect } from '../../engine/pixels/rasterRegions.ts';
import type { AiEditState } from '../EditorState.ts';
import { drawTiles, joinTiles } from '../drawTiles.ts';
import { imageLayerBounds } from '../imageLayerBounds.ts';
import { listStrokeLayers } from '../listStrokeLayers.ts';
import { renderTiles } from '../renderTiles.ts';
import { opaqueBounds } from './opaqueBounds.ts';
import { annotationsToSelection, clipAnnotationsToRect, selectionToAiMask } from './annotationRegions.ts';
import { buildAiEditPrompt, describeReferenceBoard } from './buildAiEditPrompt.ts';
import { paintStrokesOn } from '../paintStrokesOn.ts';
import type { RegionAnnotation } from './RegionAnnotation.ts';

const maxPromptLength = 4000;

/** Something that the user can put right before anything is ordered. */
export class AiEditRefusal extends Error {
  override name = 'AiEditRefusal';
}

/** What the image model gets. */
export interface AiEditInput extends InputPicture {
  operation: CanvasAiEditOperation;
  maskMode: 'inside' | 'none';
  prompt: string;
  /** The notes with something to do; their regions count from the corner of the picture. */
  annotations: RegionAnnotation[];
  /** The regions in the document. */
  selection: PersonalCanvasSelection | null;
  mask: RasterImage | null;
}

interface InputPicture {
  /** In full size: what comes back takes its place. */
  raster: RasterImage;
  /** The part of the document that the picture shows. */
  rect: CanvasRect;
  /** All that it shows, as far as their files can be read. */
  layers: readonly PersonalCanvasLayer[];
  /**
   * Set when one selected image is sent; a picture of the canvas has no single layer to name.
   */
  targetLayerId?: string;
  sourcePath?: string;
}

export async function prepareAiEditInput(
  document: PersonalCanvasDocument,
  engine: DocumentRenderer,
  { aiInputScope, overallPrompt, regionAnnotations }: AiEditState,
): Promise<AiEditInput> {
  // Notes without text ask for nothing, so they count neither for the check below nor for the
  // choice between repaint and retouch.
  const notes = regionAnnotations
    .map((annotation) => ({ ...annotation, text: annotation.text.trim() }))
    .filter(({ text }) => text);
  // Only the place is settled here. The pixels are drawn when tiles is called, after the notes
  // have passed their check.
  const { tiles, ...place } =
    aiInputScope === 'canvas' ? chooseCanvas(document, engine) : chooseSelectedImage(document, engine);
  // Two lists from here on: notes keep their places in the document and become the selection,
  // while annotations are cut to the picture and serve its prompt and mask.
  const annotations = clipAnnotationsToRect(notes, place.rect);
  // One lost note refuses the whole request: with 3 notes and 2 left after clipping, the third
  // would otherwise vanish unseen.
  if (annotations.length < notes.length) {
    const area = aiInputScope === 'canvas' ? '当前画布裁剪范围内' : '当前选中图片内';
    throw new AiEditRefusal(`有注释不在${area}，请调整注释或切换输入范围。`);
  }
  const picture = { ...place, raster: await joinTiles(place.rect, tiles()) };
  return {
    ...picture,
    ...(annotations.length > 0
      ? { operation: 'repaint', maskMode: 'inside' }
      : { operation: 'retouch', maskMode: 'none' }),
    prompt: composePrompt(overallPrompt, annotations, picture),
    annotations,
    selection: annotationsToSelection(notes, document),
    mask: await drawMask(annotations, picture),
  };
}

/** The layer that "the selected image" means; null when the user has to choose one first. */
export function findSelectedImageInput(document: PersonalCanvasDocument): ImageLayer | RasterLayer | null {
  const shown = document.layers.filter(({ visible }) => visible);
  const images = shown.filter((layer) => layer.kind === 'image');
  // Where image layers are visible, one of them must be the active layer; even a single one is not
  // taken unasked. Only without them does an original raster layer count.
  if (images.length > 0) return images.find(({ id }) => id === document.activeLayerId) ?? null;
  return shown.filter((layer) => layer.kind === 'raster').find(isOriginalLayer) ?? null;
}

/** Where the picture is, before it is drawn. */
interface InputChoice extends Omit<InputPicture, 'raster'> {
  tiles: () => ReturnType<typeof drawTiles>;
}

function chooseSelectedImage(document: PersonalCanvasDocument, engine: DocumentRenderer): InputChoice {
  const layer = findSelectedImageInput(document);
  if (!layer) throw new AiEditRefusal('请先用移动工具选中一张图片；选中图片模式一次只上传这一张图片。');
  const { id: targetLayerId } = layer;
  if (layer.kind === 'raster') {
    const rect = wholeRect(document);
    // The original fills the whole document and is read from the engine's source, without
    // paintStrokesOn, so layers names it alone.
    return { rect, layers: [layer], targetLayerId, tiles: () => drawTiles(rect, (tile) => engine.readSource(tile)) };
  }
  const image = engine.getImageSource(targetLayerId);
  if (!image) throw new AiEditRefusal('选中的图片尚未加载完成。');
  const rect = imageLayerBounds(layer);
  assertPersonalCanvasSize(rect.width, rect.height);
  // The pixels of a tile begin at the tile's own corner, which is why the tile also serves as the
  // point for paintStrokesOn.
  const draw = (tile: CanvasRect): RasterImage => {
    const pixels = rasterizeImageRegion(layer, image, tile);
    paintStrokesOn(pixels, tile, layer, document, engine); // the result will cover them
    return pixels;
  };
  // Must name the same stroke layers that paintStrokesOn draws: those listed for this image that
  // are visible.
  const layers = [layer, ...listStrokeLayers(document, targetLayerId).filter(({ visible }) => visible)];
  return { rect, layers, targetLayerId, sourcePath: layer.sourcePath, tiles: () => drawTiles(rect, draw) };
}

function chooseCanvas(document: PersonalCanvasDocument, engine: DocumentRenderer): InputChoice {
  const rect = effectiveCropRect(document.cropRect, document.width, document.height);
  const layers = document.layers.filter(({ visible }) => visible);
  // The canvas is rendered as a whole, so its layers are all the visible ones, even those that lie
  // outside the crop.
  return { rect, layers, tiles: () => renderTiles(engine, document, rect) };
}

function composePrompt(overallPrompt: string, annotations: RegionAnnotation[], { raster, rect }: InputPicture): string {
  const { width, height } = rect;
  // The bounds are asked for in the size of rect, not of the raster, so they count from the
  // picture's corner in document pixels, as the notes do.
  const request = buildAiEditPrompt(overallPrompt, annotations, width, height, opaqueBounds(raster, width, height));
  if (!request) throw new AiEditRefusal('请输入总体修改要求，或先在图片上添加区域注释。');
  // A number is the note's position in this list, counted from 1: if the first and third notes
  // have pictures, this is [1, 3]. The list must therefore be the one that the request was built
  // from.
  const onBoard = listReferences(annotations).map(({ number }) => number);
  const prompt = onBoard.length > 0 ? `${request}\n\n${describeReferenceBoard(onBoard)}` : request;
  // Measured with the board's description added, so a request below the limit can still be
  // refused; exactly 4000 passes.
  if (prompt.length > maxPromptLength) {
    throw new AiEditRefusal('总体要求和区域注释合计不能超过 4000 个字符。');
  }
  return prompt;
}

/** The reference pictures with the numbers of their notes. */
export const listReferences = (annotations: readonly RegionAnnotation[]) =>
  annotations.flatMap(({ referenceImage }, index) =>
    referenceImage ? [{ number: index + 1, imagePath: referenceImage.imagePath }] : [],
  );

async function drawMask(annotations: RegionAnnotation[], { raster, rect }: InputPicture): Promise<RasterImage | null> {
  const { width, height } = rect;
  // The notes already count from the picture's corner, so the picture stands in for the document,
  // with its proxy in the same size.
  const selection = annotationsToSelection(annotations, { width, height, proxyWidth: width, proxyHeight: height });
  // The mask must match the raster pixel for pixel: a raster 2000 wide for a rect of 1000 doubles
  // the regions across.
  const scaled = transformSelection(selection, raster.width / width, raster.height / height);
  if (!scaled) return null;
  const whole = wholeRect(raster);
  const tiles = drawTiles(whole, (tile) => selectionToAiMask(scaled, tile, whole));
  return joinTiles(whole, tiles);
}
