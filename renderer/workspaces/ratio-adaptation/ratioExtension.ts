import { decodeImage } from '../../utils/decodeImage.ts';
import { readAsDataUrl } from '../../utils/readAsDataUrl.ts';
import { parseAspectRatio } from '../../../shared/aspectRatio.ts';
import { clamp } from '../../../shared/clamp.ts';
import type { ImageDimensions } from '../../../shared/records/images.ts';

/** The limits within which an extended picture can be kept. */
export const ratioExtensionMaxPixels = 32_000_000;
export const ratioExtensionMaxEdge = 8192;

interface RatioExtensionSize extends ImageDimensions {
  /** How the product picture is drawn; never enlarged. */
  foregroundScale: number;
}

interface RatioExtensionRequest {
  /** An address whose pixels the page may read. */
  sourceUrl: string;
  sourceDimensions: ImageDimensions;
  targetAspectRatio: string;
  maxPixels?: number;
  maxEdge?: number;
  jpegQuality?: number;
}

const smallBlur = 8;

const isPositiveSafeInteger = (value: number): boolean => Number.isSafeInteger(value) && value > 0;

/** The smallest canvas of exactly the ratio that holds the whole picture at full size, as far as the limits allow. */
export function computeRatioExtensionSize(
  source: ImageDimensions,
  targetAspectRatio: string,
  { maxPixels = ratioExtensionMaxPixels, maxEdge = ratioExtensionMaxEdge } = {},
): RatioExtensionSize {
  if (!isPositiveSafeInteger(source.width) || !isPositiveSafeInteger(source.height))
    throw new Error('原始图片尺寸无效。');
  const ratio = parseAspectRatio(targetAspectRatio);
  if (!ratio) throw new Error('目标比例无效。');
  if (!isPositiveSafeInteger(maxPixels) || !isPositiveSafeInteger(maxEdge)) throw new Error('图片处理上限无效。');
  const [ratioWidth, ratioHeight] = ratio;
  const needed = Math.max(Math.ceil(source.width / ratioWidth), Math.ceil(source.height / ratioHeight));
  const allowed = Math.floor(
    Math.min(maxEdge / ratioWidth, maxEdge / ratioHeight, Math.sqrt(maxPixels / (ratioWidth * ratioHeight))),
  );
  if (allowed < 1) throw new Error('目标比例过于极端，无法在安全像素范围内处理。');
  const multiplier = Math.min(needed, allowed);
  const width = ratioWidth * multiplier;
  const height = ratioHeight * multiplier;
  return { width, height, foregroundScale: Math.min(1, width / source.width, height / source.height) };
}

export const loadSourceImageElement = (address: string): Promise<HTMLImageElement> =>
  decodeImage(address, '无法读取原始图片，请重新导入后再试。');

/** Puts the whole picture on a canvas of the wanted ratio, over a blurred copy of itself. Answers a JPEG data URL. */
export async function extendImageToAspectRatio(request: RatioExtensionRequest): Promise<string> {
  const image = await loadSourceImageElement(request.sourceUrl);
  const source = {
    width: image.naturalWidth || request.sourceDimensions.width,
    height: image.naturalHeight || request.sourceDimensions.height,
  };
  const { width, height, foregroundScale } = computeRatioExtensionSize(source, request.targetAspectRatio, request);
  /** Draws the picture in the middle of the canvas, whose pixels are `reduction` times as large. */
  const drawCentred = (context: CanvasRenderingContext2D, scale: number, reduction = 1): void => {
    const [w, h] = [source.width * scale, source.height * scale];
    const [x, y] = [(width - w) / 2, (height - h) / 2];
    context.drawImage(image, x / reduction, y / reduction, w / reduction, h / reduction);
  };

  const blur = Math.max(16, Math.round(Math.min(width, height) * 0.035));
  // Blurred small and then enlarged it looks the same, in a fraction of the time.
  const reduction = blur / smallBlur;
  const background = createContext(Math.ceil(width / reduction), Math.ceil(height / reduction));
  background.filter = `blur(${smallBlur}px) saturate(0.88) brightness(0.9)`;
  drawCentred(background, Math.max((width + 4 * blur) / source.width, (height + 4 * blur) / source.height), reduction);

  const context = createContext(width, height);
  context.drawImage(background.canvas, 0, 0, background.canvas.width * reduction, background.canvas.height * reduction);
  context.fillStyle = 'rgba(250, 247, 242, 0.12)';
  context.fillRect(0, 0, width, height);
  drawCentred(context, foregroundScale);

  const quality = Number.isFinite(request.jpegQuality) ? clamp(request.jpegQuality!, 0.72, 1) : 0.92;
  return encodeCanvas(context.canvas, quality);
}

function createContext(width: number, height: number): CanvasRenderingContext2D {
  const canvas = document.createElement('canvas');
  canvas.width = width;
  canvas.height = height;
  const context = canvas.getContext('2d');
  if (!context) throw new Error('当前设备无法创建图片处理画布。');
  context.fillStyle = '#f3eee6';
  context.fillRect(0, 0, width, height);
  return context;
}

async function encodeCanvas(canvas: HTMLCanvasElement, quality: number): Promise<string> {
  const blob = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/jpeg', quality));
  if (!blob) throw new Error('当前设备无法创建图片处理画布。');
  return readAsDataUrl(blob);
}
