/*
 * Draws the adjustments with WebGL 2 and reads the result back as a raster. The first call builds
 * a surface that later calls reuse; a drawing uploads picture and mask as textures, passes the
 * adjustments as uniforms, draws once and deletes the textures again. Sharpness is not among the
 * uniforms and is applied to the drawn pixels on the processor. Null means that nothing usable was
 * drawn, so a caller needs another way to compute the picture.
 */
import { fragmentShader, vertexShader } from './adjustmentShaders.ts';
import { applyAdjustments, normalizeAdjustments } from './applyAdjustments.ts';
import type { CoverageMask } from '../pixels/CoverageMask.ts';
import { defaultImageAdjustments } from './defaultImageAdjustments.ts';
import type { ImageAdjustments } from '../document/PersonalCanvasDocument.ts';
import { createRaster, type RasterImage } from '../pixels/RasterImage.ts';

interface Surface {
  context: WebGL2RenderingContext;
  program: WebGLProgram;
}

/** Browsers end the oldest of many contexts, so all calls share one; null where there is none to be had. */
let shared: Surface | null | undefined;

/** The adjusted picture, or null when the page has no graphics card for it. */
export function runWebglAdjustments(
  raster: RasterImage,
  adjustments: Partial<ImageAdjustments>,
  mask?: CoverageMask | null,
): RasterImage | null {
  assertAdjustable(raster, mask);
  const { width, height } = raster;
  // Undefined means not tried yet; a failed attempt stores null, so later calls give up here at
  // once instead of compiling the shaders again.
  if (shared === undefined) shared = createSurface();
  if (!shared) return null;
  const { context, program } = shared;
  // The picture has to fit into a single texture, so one side over the limit is enough to leave it
  // to the caller.
  if (Math.max(width, height) > Number(context.getParameter(context.MAX_TEXTURE_SIZE))) return null;

  const normal = normalizeAdjustments(adjustments);
  // Without a mask, full coverage is uploaded, so the shader has a mask texture to read in either
  // case.
  const pixels = drawAdjusted(context, program, raster, normal, mask ?? new Uint8Array(width * height).fill(255));
  // A lost context reads as a transparent picture, without an error.
  if (context.isContextLost()) {
    // Back to undefined, not null, so that the next call builds a new context and program.
    shared = undefined;
    return null;
  }
  // The other values are reset to neutral for this second pass, or they would be applied twice.
  // The mask goes along again, since sharpening has to respect it too.
  if (!pixels || normal.sharpness <= 0) return pixels;
  return applyAdjustments(pixels, { ...defaultImageAdjustments, sharpness: normal.sharpness }, mask);
}

/**
 * Four bytes belong to a pixel and one to its coverage: a raster of 10 by 5 needs 200 bytes and a
 * mask of 50.
 */
export function assertAdjustable({ width, height, data }: RasterImage, mask?: CoverageMask | null): void {
  if (data.length !== width * height * 4) throw new RangeError('Invalid raster data.');
  if (mask && mask.length !== width * height) {
    throw new RangeError('Adjustment mask dimensions do not match the raster.');
  }
}

function createSurface(): Surface | null {
  const canvas = createCanvas();
  const context = canvas?.getContext('webgl2', {
    alpha: true,
    antialias: false,
    depth: false,
    stencil: false,
    premultipliedAlpha: false,
    preserveDrawingBuffer: true,
  });
  const program = context && createAdjustmentProgram(context);
  return program ? { context, program } : null;
}

function createCanvas(): OffscreenCanvas | HTMLCanvasElement | null {
  if (typeof OffscreenCanvas !== 'undefined') return new OffscreenCanvas(1, 1);
  return typeof document === 'undefined' ? null : document.createElement('canvas');
}

export function createAdjustmentProgram(context: WebGL2RenderingContext): WebGLProgram | null {
  // A shader that failed is filtered out, so the count tells whether both are there, and the one
  // that did compile is still deleted below.
  const shaders = [
    compileShader(context, context.VERTEX_SHADER, vertexShader),
    compileShader(context, context.FRAGMENT_SHADER, fragmentShader),
  ].filter((shader) => shader !== null);
  const program = shaders.length === 2 ? context.createProgram() : null;
  if (program) {
    for (const shader of shaders) context.attachShader(program, shader);
    context.linkProgram(program);
  }
  // Once attached, a shader is only marked here and lives as long as the program needs it, so this
  // is right after success and failure alike.
  for (const shader of shaders) context.deleteShader(shader);
  if (!program || context.getProgramParameter(program, context.LINK_STATUS)) return program;
  context.deleteProgram(program);
  return null;
}

function compileShader(context: WebGL2RenderingContext, type: number, source: string): WebGLShader | null {
  const shader = context.createShader(type);
  if (!shader) return null;
  context.shaderSource(shader, source);
  context.compileShader(shader);
  if (context.getShaderParameter(shader, context.COMPILE_STATUS)) return shader;
  context.deleteShader(shader);
  return null;
}

function drawAdjusted(
  context: WebGL2RenderingContext,
  program: WebGLProgram,
  { width, height, data }: RasterImage,
  adjustments: ImageAdjustments,
  mask: CoverageMask,
): RasterImage | null {
  const { RGBA8, RGBA, R8, RED, UNSIGNED_BYTE, TRIANGLES } = context;
  // A view of the same memory, not a copy; offset and length matter where the raster is a part of
  // a larger buffer.
  const bytes = new Uint8Array(data.buffer, data.byteOffset, data.length);
  const image = uploadTexture(context, 0, width, height, RGBA8, RGBA, bytes);
  const coverage = uploadTexture(context, 1, width, height, R8, RED, mask);
  // The textures are freed on every way out, also when only one could be created; deleting null
  // does nothing.
  try {
    if (!image || !coverage) return null;
    // The shared canvas still has the size of the last picture. Resizing it does not move the
    // viewport, which is therefore set as well.
    context.canvas.width = width;
    context.canvas.height = height;
    context.viewport(0, 0, width, height);
    context.useProgram(program);
    const set = (name: string, ...values: [number, number, number?, number?]): void => {
      context.uniform4f(
        context.getUniformLocation(program, name),
        values[0],
        values[1],
        values[2] ?? 0,
        values[3] ?? 0,
      );
    };
    const { brightness, contrast, saturation, exposure, temperature, shadows, highlights } = adjustments;
    context.uniform1i(context.getUniformLocation(program, 'image'), 0);
    context.uniform1i(context.getUniformLocation(program, 'mask'), 1);
    // Saturation and the values below that are divided by 100 reach the shader as fractions, 50 as
    // 0.5; brightness, contrast and exposure go in as they are.
    set('primary', brightness, contrast, saturation / 100, exposure);
    set('tonal', temperature / 100, shadows / 100, highlights / 100);
    set('secondary', adjustments.tint / 100, adjustments.vibrance / 100);
    // The points become fractions of 255, so the neutral 0 and 255 arrive as 0 and 1.
    set('levels', adjustments.blackPoint / 255, adjustments.gamma, adjustments.whitePoint / 255);
    context.drawArrays(TRIANGLES, 0, 3);
    const pixels = new Uint8Array(data.length);
    // Reading starts at the bottom row of the drawing buffer, and the first uploaded row lies at
    // texture coordinate 0. The rows keep their order only while the vertex shader maps one to the
    // other.
    context.readPixels(0, 0, width, height, RGBA, UNSIGNED_BYTE, pixels);
    return createRaster(width, height, new Uint8ClampedArray(pixels.buffer));
  } finally {
    context.deleteTexture(image);
    context.deleteTexture(coverage);
  }
}

export function uploadTexture(
  context: WebGL2RenderingContext,
  unit: number,
  width: number,
  height: number,
  internalFormat: number,
  format: number,
  bytes: Uint8Array,
): WebGLTexture | null {
  const texture = context.createTexture();
  if (!texture) return null;
  const { TEXTURE_2D } = context;
  context.activeTexture(context.TEXTURE0 + unit);
  context.bindTexture(TEXTURE_2D, texture);
  // Only level 0 is uploaded. With the default filter, which expects mipmaps, the texture would be
  // incomplete and read as black.
  context.texParameteri(TEXTURE_2D, context.TEXTURE_MIN_FILTER, context.LINEAR);
  context.texParameteri(TEXTURE_2D, context.TEXTURE_MAG_FILTER, context.LINEAR);
  context.texParameteri(TEXTURE_2D, context.TEXTURE_WRAP_S, context.CLAMP_TO_EDGE);
  context.texParameteri(TEXTURE_2D, context.TEXTURE_WRAP_T, context.CLAMP_TO_EDGE);
  // Mask rows are one byte per pixel and unpadded. At the default alignment of 4, a row of 5 bytes
  // would be taken for 8.
  context.pixelStorei(context.UNPACK_ALIGNMENT, 1);
  context.texImage2D(TEXTURE_2D, 0, internalFormat, width, height, 0, format, context.UNSIGNED_BYTE, bytes);
  return texture;
}
