/*
 * Guards avatar data in both directions: an answer of the backend becomes a profile with known
 * fields, and a wanted change becomes the PUT request that stores it. Pictures turn from bytes
 * into base64 data URLs for display and back into bytes for the upload. Whatever breaks a rule
 * ends in failAvatarCheck, which throws, so a caller gets a checked value or an exception. Nothing
 * is kept between calls.
 */
import { detectImageMimeType, extensionForImageMimeType } from '../../../shared/imageFileValidation.ts';
import type {
  AccountAvatarAsset,
  AccountAvatarPreset,
  AccountAvatarProfile,
  AccountAvatarUpdate,
} from '../../../shared/records/account.ts';
import type { ImageMimeType } from '../../../shared/records/images.ts';

/**
 * Typed as unknown so that includes takes unchecked input; satisfies still refuses a misspelt
 * entry, but doesn't demand that the list is complete.
 */
const presets: readonly unknown[] = ['robot', 'sun', 'leaf', 'orbit', 'custom'] satisfies AccountAvatarPreset[];
const mimeTypes: readonly unknown[] = ['image/png', 'image/jpeg', 'image/webp'] satisfies ImageMimeType[];
const maxDataUrlLength = 200_000;
const maxUploadBytes = 150_000;
/**
 * 147,456 bytes make 196,608 base64 characters; with a prefix of at most 23 they stay below
 * maxDataUrlLength, so encodeImage accepts the largest stored picture.
 */
const maxImageBytes = 147_456;

export function failAvatarCheck(): never {
  throw new Error('账号头像数据校验失败，请刷新后重试。');
}

/** The profile with exactly its own fields; an answer that breaks any rule is refused. */
export function normalizeAvatarProfile(value: unknown, userId: string): AccountAvatarProfile {
  const answer = (value ?? {}) as Partial<AccountAvatarProfile>;
  const { revision, preset, updatedAt, contentPath } = answer;
  // Only null may stand for "no date"; a missing field is refused.
  const isDated = updatedAt === null || (typeof updatedAt === 'string' && !Number.isNaN(Date.parse(updatedAt)));
  if (answer.userId !== userId || !isRevision(revision) || !isPreset(preset) || !isDated) return failAvatarCheck();
  if (preset !== 'custom') {
    if (answer.asset !== null || contentPath !== null) return failAvatarCheck();
    return { userId, revision, preset, updatedAt, asset: null, contentPath: null };
  }
  // Revision 7 must come with exactly "/api/me/avatar/bytes?revision=7". The client fetches this
  // path as it stands, so no other may pass. Revision 0 can't have a picture.
  const isContentPath = revision > 0 && contentPath === `/api/me/avatar/bytes?revision=${revision}`;
  if (!isContentPath) return failAvatarCheck();
  return { userId, revision, preset, updatedAt, asset: normalizeAsset(answer.asset), contentPath };
}

function normalizeAsset(asset: Partial<AccountAvatarAsset> | null | undefined): AccountAvatarAsset {
  // A missing asset becomes an empty record, whose undefined fields then fail the check below.
  const { id, mimeType, sizeBytes, sha256 } = asset ?? {};
  const isSound =
    typeof id === 'string' &&
    /^[\w-]{1,128}$/.test(id) &&
    mimeType !== undefined &&
    mimeTypes.includes(mimeType) &&
    Number.isInteger(sizeBytes) &&
    sizeBytes! >= 1 &&
    sizeBytes! <= maxImageBytes &&
    typeof sha256 === 'string' &&
    /^[\da-f]{64}$/.test(sha256);
  return isSound ? { id, mimeType, sizeBytes: sizeBytes!, sha256 } : failAvatarCheck();
}

/** The request that stores the change; an unfit one is refused before anything is sent. */
export function createAvatarUpdateRequest(update: AccountAvatarUpdate): {
  method: string;
  headers?: Record<string, string>;
  body: string | FormData;
} {
  const { preset, expectedRevision, imageDataUrl } = update;
  if (!isPreset(preset) || !isRevision(expectedRevision)) return failAvatarCheck();
  if (preset !== 'custom') {
    // An empty string counts as no picture, so it may accompany a preset.
    if (imageDataUrl) return failAvatarCheck();
    const headers = { 'Content-Type': 'application/json' };
    return { method: 'PUT', headers, body: JSON.stringify({ preset, expectedRevision }) };
  }
  const { bytes, mimeType } = decodeImage(imageDataUrl);
  const body = new FormData();
  // No content type is returned with the form, because its boundary is only set when the form is
  // sent.
  body.append('expectedRevision', String(expectedRevision));
  body.append('file', new Blob([bytes], { type: mimeType }), `avatar.${extensionForImageMimeType(mimeType)}`);
  return { method: 'PUT', body };
}

/** A preset that was set already keeps its revision; every other change raises it by one. */
export function isResultOfUpdate(profile: AccountAvatarProfile, update: AccountAvatarUpdate): boolean {
  // With expectedRevision 4, revision 5 fits any preset, 4 only a built-in one, and 6 means that
  // another change came between.
  const step = profile.revision - update.expectedRevision;
  return profile.preset === update.preset && (step === 1 || (step === 0 && update.preset !== 'custom'));
}

export function encodeImage(bytes: Uint8Array, mimeType: string): string {
  const dataUrl = `data:${mimeType};base64,${Buffer.from(bytes).toString('base64')}`;
  return dataUrl.length <= maxDataUrlLength ? dataUrl : failAvatarCheck();
}

function decodeImage(dataUrl: unknown): { bytes: Uint8Array<ArrayBuffer>; mimeType: ImageMimeType } {
  if (typeof dataUrl !== 'string' || dataUrl.length > maxDataUrlLength) return failAvatarCheck();
  const [, mimeType, base64] = /^data:(image\/(?:png|jpeg|webp));base64,([A-Za-z\d+/]+={0,2})$/.exec(dataUrl) ?? [];
  if (!mimeType || !base64 || base64.length % 4 !== 0) return failAvatarCheck();
  const bytes = Buffer.from(base64, 'base64');
  // Buffer.from tolerates sloppy base64, so the bytes are encoded again and compared: "QR=="
  // decodes to the same byte as "QQ==" and is refused.
  const isSound =
    bytes.toString('base64') === base64 && bytes.length <= maxUploadBytes && detectImageMimeType(bytes) === mimeType;
  return isSound ? { bytes, mimeType } : failAvatarCheck();
}

function isPreset(value: unknown): value is AccountAvatarPreset {
  return presets.includes(value);
}

function isRevision(value: unknown): value is number {
  // Beyond the safe integers neighbouring numbers blur, and isResultOfUpdate relies on differences
  // of one.
  return Number.isSafeInteger(value) && (value as number) >= 0;
}
