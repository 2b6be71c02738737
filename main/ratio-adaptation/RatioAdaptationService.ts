/*
 * Turns a picture that arrives as a base64 data URL into a stored derivative of an image from the
 * managed folders. The source is resolved and read first, then the target ratio is normalised, the
 * data URL decoded and its pixel size checked. Writing to the folder comes last, so a request that
 * fails a check stores nothing. The results folder is also accepted as a source, which lets an
 * extension be extended again.
 */
import { join } from 'node:path';
import { matchesAspectRatio, parseAspectRatio } from '../../shared/aspectRatio.ts';
import { detectImageMimeType, MAX_GENERATION_IMAGE_BYTES } from '../../shared/imageFileValidation.ts';
import type {
  ImageDimensions,
  ImageMimeType,
  ImportedImage,
  LocalRatioAdaptationRequest,
} from '../../shared/records/images.ts';
import { readValidatedImageFile } from '../images/readValidatedImageFile.ts';
import { type ImageCodec, inspectImage, nativeImageCodec } from '../images/inspectImage.ts';
import { resolveManagedSourcePath, sourceFolders } from '../images/resolveManagedSourcePath.ts';
import { storeByDigest } from '../images/storeByDigest.ts';
import { removeManagedResultFile } from '../library/removeManagedResultFile.ts';

/**
 * Anchored at both ends, so extra parameters or line breaks in the URL do not match. The length of
 * the content is not covered here; decodeImageDataUrl checks that it is a multiple of four.
 */
export const IMAGE_DATA_URL_PATTERN = /^data:(image\/(?:png|jpeg|webp));base64,([A-Za-z0-9+/]+={0,2})$/;
/**
 * Base64 spends 4 characters on 3 bytes, and 128 more leave room for the prefix. A limit of
 * 3,000,000 bytes would allow 4,000,128 characters.
 */
export const MAX_IMAGE_DATA_URL_LENGTH = Math.ceil((MAX_GENERATION_IMAGE_BYTES * 4) / 3) + 128;
export const MAX_DERIVED_IMAGE_EDGE = 8192;
/**
 * Applies together with the edge limit: 8192 x 3906 is 31,997,952 pixels and passes, while 8192 x
 * 8192 is 67,108,864 and fails although both edges are allowed.
 */
export const MAX_DERIVED_IMAGE_PIXELS = 32_000_000;

/** Keeps the background extensions that the page draws for free. The folder is a cache. */
export class RatioAdaptationService {
  readonly #userDataPath: string;
  readonly #folder: string;
  readonly #imageCodec: ImageCodec;

  constructor(userDataPath: string, imageCodec: ImageCodec = nativeImageCodec) {
    this.#userDataPath = userDataPath;
    this.#folder = join(userDataPath, sourceFolders.backgroundExtensions);
    this.#imageCodec = imageCodec;
  }

  async persistLocalBackgroundExtension(request: LocalRatioAdaptationRequest): Promise<ImportedImage> {
    const sourceImagePath = await this.#resolveSource(request.sourceImagePath);
    const source = await readValidatedImageFile(sourceImagePath, '原始图片');
    const targetAspectRatio = normalizeAspectRatio(request.targetAspectRatio);
    const { bytes, mimeType } = decodeImageDataUrl(request.dataUrl);
    const { dimensions, previewDataUrl } = await inspectImage(
      this.#imageCodec,
      bytes,
      '无法读取扩图结果，请重新处理后再试。',
    );
    // Has to stay ahead of storeByDigest below, or a refused picture would already be in the
    // folder.
    validateDerivedDimensions(dimensions, targetAspectRatio);
    return {
      sourceImagePath: await storeByDigest(this.#folder, [source.bytes, targetAspectRatio], bytes, mimeType),
      originalPath: sourceImagePath,
      previewDataUrl,
      mimeType,
      sizeBytes: bytes.length,
      dimensions,
      derivative: {
        kind: 'ratio-background-extension',
        sourceImagePath,
        targetAspectRatio,
        createdAt: new Date().toISOString(),
      },
    };
  }

  /**
   * The folder passed along is the one this service writes to. A removal that does not succeed
   * becomes an error, so the caller sees either true or an exception.
   */
  async discardLocalBackgroundExtension(filePath: string): Promise<true> {
    if (await removeManagedResultFile(filePath, this.#folder)) return true;
    throw new Error('只能清理Tovira创建的比例适配派生图。');
  }

  async #resolveSource(path: string): Promise<string> {
    if (typeof path !== 'string' || !path.trim()) throw new Error('缺少待适配的原始图片。');
    const folders = [sourceFolders.imports, sourceFolders.backgroundExtensions, sourceFolders.cloudCache];
    const source = await resolveManagedSourcePath(this.#userDataPath, folders, path);
    if (!source) throw new Error('只能对已导入Tovira的图片进行比例适配。');
    return source;
  }
}

/**
 * Rebuilds the text from the parsed numbers, so the size check, the digest and the derivative
 * record share one spelling. A part above 8192, as in 9000:1, is refused before any decoding.
 */
function normalizeAspectRatio(value: string): string {
  const ratio = parseAspectRatio(value);
  if (!ratio) throw new Error('目标比例无效。');
  if (Math.max(...ratio) > MAX_DERIVED_IMAGE_EDGE) throw new Error('目标比例过于极端，无法安全处理。');
  return ratio.join(':');
}

export function decodeImageDataUrl(dataUrl: string): { bytes: Uint8Array; mimeType: ImageMimeType } {
  if (typeof dataUrl !== 'string' || !dataUrl) throw new Error('比例适配结果为空。');
  // Measured before the pattern runs and before decoding, so oversized text costs neither.
  if (dataUrl.length > MAX_IMAGE_DATA_URL_LENGTH) throw new Error('比例适配结果超过 20MB。');
  const [, declaredType, content = ''] = IMAGE_DATA_URL_PATTERN.exec(dataUrl) ?? [];
  // Without a match, declaredType is undefined and this throws. Content such as "QUI" fits the
  // pattern but has 3 characters and fails here; "QUJD" has 4 and decodes to 3 bytes.
  if (!declaredType || content.length % 4 !== 0) throw new Error('比例适配结果必须是 PNG、JPEG 或 WebP 图片。');
  const bytes = Buffer.from(content, 'base64');
  // The limit on the text has some slack, so the decoded bytes are measured again, exactly.
  if (bytes.length === 0 || bytes.length > MAX_GENERATION_IMAGE_BYTES) {
    throw new Error('比例适配结果无效或超过 20MB。');
  }
  const mimeType = detectImageMimeType(bytes);
  if (!mimeType || mimeType !== declaredType) throw new Error('比例适配结果的文件类型与内容不一致。');
  return { bytes, mimeType };
}

export function validateDerivedDimensions(dimensions: ImageDimensions, targetAspectRatio: string): void {
  const { width, height } = dimensions;
  // Rejects NaN, fractions, zero and negative edges before the two are multiplied.
  const isEdge = (edge: number): boolean => Number.isSafeInteger(edge) && edge > 0 && edge <= MAX_DERIVED_IMAGE_EDGE;
  if (!isEdge(width) || !isEdge(height) || width * height > MAX_DERIVED_IMAGE_PIXELS) {
    throw new Error('比例适配结果的像素尺寸无效或过大。');
  }
  if (!matchesAspectRatio(dimensions, targetAspectRatio)) {
    throw new Error(`比例适配结果不是严格的 ${targetAspectRatio}，请重新处理。`);
  }
}
