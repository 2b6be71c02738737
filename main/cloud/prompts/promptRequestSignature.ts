/*
 * Reduces a prompt request to a hash, and that hash with its user to the id of its registry entry.
 * Texts and picture types are first brought to one spelling, then the whole is written as JSON and
 * hashed. Pictures count by their bytes, not by their file names.
 */
import { createHash } from 'node:crypto';
import type { PromptBatchTarget, PromptGenerationRequest } from '../../../shared/records/prompt.ts';
import type { PreparedCloudImage } from '../prepareCloudImage.ts';

/** The two pictures of a prompt request, as they are sent. */
export interface PromptImages {
  product: PreparedCloudImage | null;
  reference: PreparedCloudImage | null;
}

const sha256 = (content: string | Uint8Array): string => createHash('sha256').update(content).digest('hex');
/**
 * Line breaks and runs of spaces become one space: " red \n shoe " gives "red shoe". Missing text
 * gives an empty string.
 */
const normalizeText = (text: string | undefined): string => (text ?? '').trim().replace(/\s+/g, ' ');

function describeImage(image: PreparedCloudImage | null): { mimeType: string; contentSha256: string } | null {
  if (!image) return null;
  // Both spellings of the type must give one signature: "image/JPG" becomes "image/jpeg".
  const mimeType = image.mimeType.toLowerCase().replace('image/jpg', 'image/jpeg');
  return { mimeType, contentSha256: sha256(image.bytes) };
}

/** Equal for requests that ask the same, whatever their spacing. Stored keys hang on it, so its form never changes. */
export function createClientPromptRequestSignature(
  type: 'single' | 'batch',
  request: Omit<PromptGenerationRequest, 'idempotencyKey'>,
  targets: readonly PromptBatchTarget[],
  images: PromptImages = { product: null, reference: null },
): string {
  const { mediaType, providerId, modelId, productName, scene, style, extraRequirements } = request;
  // JSON keeps the order in which members are written, so moving one here changes every hash. The
  // order of the targets counts too, a blank title equals the default one, and a preset id counts
  // by its first 64 characters.
  const content = {
    schemaVersion: 3,
    type,
    mediaType: mediaType === 'text' || mediaType === 'video' ? mediaType : 'image',
    model: { providerId: String(providerId ?? '').trim(), modelId: String(modelId ?? '').trim() },
    text: {
      productName: normalizeText(productName),
      scene: normalizeText(scene),
      style: normalizeText(style),
      extraRequirements: normalizeText(extraRequirements),
    },
    targets: targets.map(({ nodeId, title, presetId, currentPrompt, requirements }) => ({
      nodeId: nodeId.trim(),
      title: normalizeText(title) || '电商图节点',
      presetId: (presetId ?? '').trim().slice(0, 64),
      currentPrompt: normalizeText(currentPrompt),
      requirements: normalizeText(requirements),
    })),
    images: { product: describeImage(images.product), reference: describeImage(images.reference) },
  };
  return sha256(JSON.stringify(content));
}

/** One user and one exact request. */
export function createPromptRegistryId(userId: string, signature: string): string {
  // The zero character marks where the user id ends. With the user in the hash, two accounts
  // asking the same get separate entries.
  return sha256(`${userId}\0${signature}`);
}
