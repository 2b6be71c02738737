/*
 * Checks what the page sends along with a confirmed edit before it is stored or recorded. One path
 * turns the quote and the request into a list of pictures tagged with their roles, and the quote
 * decides which pictures must be there. The other path checks the attachment and returns a cleaned
 * deep copy of it. Both throw a sentence meant for the user at the first thing that does not fit.
 */
import { detectImageMimeType, MAX_GENERATION_IMAGE_BYTES } from '../../../shared/imageFileValidation.ts';
import type {
  CanvasAiEditAttachment,
  CanvasAiEditConfirmRequest,
  CanvasAiEditQuote,
  CanvasAiMaskMode,
  CanvasAiPicture,
  ManagedCanvasImageRole,
} from '../../../shared/records/canvas.ts';
import type { ImageMimeType } from '../../../shared/records/images.ts';
import { formatOfMimeType } from '../assets/encodedImages.ts';

// What the page hands in with a confirmation.

const pngSignatureLength = 8;
const longestPath = 4096;
/** As JSON, in UTF-16 units. */
const longestAttachment = 2_000_000;

/** As WebP, a photo that is too large for a PNG still has all its pixels. */
const sourceTypes: ImageMimeType[] = ['image/png', 'image/webp'];

interface EditInput extends CanvasAiPicture {
  role: ManagedCanvasImageRole;
}

/** The pictures of an edit, exactly those that its price includes. */
export function requireInputs(
  { referenceImageCount, maskMode }: CanvasAiEditQuote,
  { source, reference, mask }: CanvasAiEditConfirmRequest,
): EditInput[] {
  // The source is needed for any edit and comes first. Only the checked mimeType and bytes are
  // spread in, so other fields of the page's object go no further.
  const inputs: EditInput[] = [{ role: 'ai-input', ...requirePicture(source, '待编辑画布', sourceTypes) }];
  // Count and picture must agree both ways, because the price was made for that count: 1 without a
  // picture fails, and so does 0 with one.
  if (referenceImageCount > 0) {
    if (!reference) throw new Error('当前 AI 修图报价包含参考图，请重新选择参考图后提交。');
    inputs.push({ role: 'ai-reference', ...requirePicture(reference, 'AI 修图参考图') });
  } else if (reference) throw new Error('当前 AI 修图报价未包含参考图，请重新获取报价。');
  // The same two-way rule holds for the mask, with 'none' in the place of a count of 0.
  if (maskMode !== 'none') {
    if (!mask) throw new Error('当前画布 AI 操作需要有效选区蒙版。');
    inputs.push({ role: 'ai-mask', ...requirePicture(mask, '画布 AI 蒙版') });
  } else if (mask) throw new Error('整图编辑不应上传蒙版，请重新获取报价。');
  return inputs;
}

function requirePicture(
  picture: CanvasAiPicture,
  label: string,
  types: readonly ImageMimeType[] = ['image/png'],
): CanvasAiPicture {
  // A missing picture becomes an empty object here, so it fails the next check with its label
  // instead of a TypeError.
  const { mimeType, bytes } = picture ?? {};
  if (!types.includes(mimeType) || !(bytes instanceof Uint8Array)) throw new Error(`${label}必须是 PNG 图片。`);
  if (bytes.length < pngSignatureLength || bytes.length > MAX_GENERATION_IMAGE_BYTES) {
    throw new Error(`${label}必须小于 20MB。`);
  }
  // The type found in the bytes must be the declared one: WebP bytes sent as image/png are
  // refused, although WebP alone would do for a source.
  if (detectImageMimeType(bytes) !== mimeType) {
    throw new Error(`${label}文件内容不是有效 ${formatOfMimeType(mimeType).toUpperCase()}。`);
  }
  return { mimeType, bytes };
}

export function normalizeAttachment(
  attachment: CanvasAiEditAttachment,
  maskMode: CanvasAiMaskMode,
): CanvasAiEditAttachment {
  const { documentRevision, crop } = attachment;
  if (!Number.isSafeInteger(documentRevision) || documentRevision < 0) {
    throw new Error('画布 AI 附着版本无效，请重新获取报价。');
  }
  const sourceImagePath = String(attachment.sourceImagePath ?? '').trim();
  if (!sourceImagePath) throw new Error('画布 AI 缺少源图标识。');
  if (sourceImagePath.length > longestPath || attachment.maskMode !== maskMode) {
    throw new Error('画布 AI 附着信息与报价不一致，请重新获取报价。');
  }
  // A missing crop yields four undefined sides and fails the integer check, so crop.width is read
  // only when a crop exists. x and y may be negative; width and height start at 1.
  const sides = [crop?.x, crop?.y, crop?.width, crop?.height];
  if (!sides.every((side) => Number.isSafeInteger(side)) || crop.width < 1 || crop.height < 1) {
    throw new Error('画布 AI 附着裁剪范围无效，请重新获取报价。');
  }
  // The clone cuts the link to the caller's object, and the trimmed path comes last so that it
  // replaces the raw one.
  const normalized = { ...structuredClone(attachment), sourceImagePath };
  if (JSON.stringify(normalized).length > longestAttachment) {
    throw new Error('画布 AI 选区过于复杂，请简化选区后重试。');
  }
  return normalized;
}
