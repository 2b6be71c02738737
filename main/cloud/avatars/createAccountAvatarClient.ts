/*
 * Reads or changes an avatar through an injected fetch and returns the checked profile, a custom
 * picture included as a data URL. Both calls run the same exchange: capture the session, ask for
 * the profile, validate it, compare revisions, and download the picture unless the held one has
 * the same fingerprint. The newest revision and one picture are shared by all calls of a client,
 * which may overlap, so signal, session and revision are checked again after waiting and before
 * that state is written.
 */
import { createHash } from 'node:crypto';
import {
  createAvatarUpdateRequest,
  encodeImage,
  failAvatarCheck,
  isResultOfUpdate,
  normalizeAvatarProfile,
} from './accountAvatarFormat.ts';
import { detectImageMimeType } from '../../../shared/imageFileValidation.ts';
import { readResponseBytesWithLimit } from '../readResponseBytesWithLimit.ts';
import type { AccountAvatarAsset, AccountAvatarProfile, AccountAvatarUpdate } from '../../../shared/records/account.ts';
import { withTimeLimit } from '../../../shared/withTimeLimit.ts';
import { timeLimits } from '../timeLimits.ts';

/** The session that one call works for. */
export interface AvatarSessionCapture {
  readonly userId: string;
  /** Differs for each sign-in, also of the same user. */
  readonly cacheKey: string;
  /** Throws once another account, or nobody, is signed in. */
  assertCurrent(): void;
}

export interface AvatarRequestInit {
  method: string;
  headers?: Record<string, string>;
  body?: string | FormData;
  signal: AbortSignal;
  redirect: 'error';
  cache: 'no-store';
}

interface AccountAvatarDependencies {
  timeoutMs?: number;
  capture(userId: string): AvatarSessionCapture;
  fetch(path: string, init: AvatarRequestInit, capture: AvatarSessionCapture): Promise<Response>;
}

export interface AccountAvatarClient {
  getAccountAvatar(userId: string): Promise<AccountAvatarProfile>;
  updateAccountAvatar(update: AccountAvatarUpdate): Promise<AccountAvatarProfile>;
  clear: () => void;
}

const profileLimit = 16_384;
const outdated = '头像版本已更新，请刷新后重试。';

/** Reads and changes the account's avatar; an unchanged picture is downloaded once per sign-in. */
export function createAccountAvatarClient(dependencies: AccountAvatarDependencies): AccountAvatarClient {
  // Within one sign-in this revision doesn't fall unless clear is called, since assertNewest runs
  // before each write.
  let newest: { cacheKey: string; revision: number } | null = null;
  let picture: { cacheKey: string; fingerprint: string; dataUrl: string } | null = null;

  const clear = (): void => {
    newest = null;
    picture = null;
  };

  const exchange = async (userId: string, update?: AccountAvatarUpdate): Promise<AccountAvatarProfile> => {
    if (typeof userId !== 'string' || !userId) throw new Error('请先登录账号。');
    const capture = dependencies.capture(userId);
    const { cacheKey } = capture;
    if (capture.userId !== userId) throw new Error('账号已切换，请重新操作。');
    // The first call after another sign-in drops what the former one left, also for the same user,
    // as cacheKey differs.
    if (newest?.cacheKey !== cacheKey) clear();
    capture.assertCurrent();

    // An equal revision passes, since reading an unchanged avatar again is normal. Revisions seen
    // under another cacheKey don't count.
    const assertNewest = (revision: number): void => {
      if (newest?.cacheKey === cacheKey && newest.revision > revision) throw new Error(outdated);
    };
    // A save that runs out of time may still have been stored, so its message asks the user to
    // look before trying again.
    const overdue = update
      ? '头像保存超时，结果暂未确认；请刷新头像后检查，不要重复提交。'
      : '头像读取超时，请稍后重试。';
    return withTimeLimit(dependencies.timeoutMs ?? timeLimits.call, new Error(overdue), async (signal) => {
      const check = (): void => {
        signal.throwIfAborted();
        capture.assertCurrent();
      };
      const send = async (
        path: string,
        request: Pick<AvatarRequestInit, 'method' | 'headers' | 'body'>,
      ): Promise<Response> => {
        // Checked before sending, so that nothing goes out for a session that has ended, and again
        // after the answer, which may have taken long.
        check();
        const response = await dependencies.fetch(
          path,
          { ...request, signal, redirect: 'error', cache: 'no-store' },
          capture,
        );
        check();
        return response;
      };

      // An unfit update throws here, before send is reached.
      const request = update ? createAvatarUpdateRequest(update) : { method: 'GET' };
      const profile = await readProfile(await send('/api/me/avatar', request), userId, signal);
      check();
      if (update && !isResultOfUpdate(profile, update)) failAvatarCheck();
      // If another call has already seen revision 6, a slow answer with revision 5 fails here
      // instead of bringing the old avatar back.
      assertNewest(profile.revision);
      newest = { cacheKey, revision: profile.revision };
      const { asset, contentPath } = profile;
      if (!asset || !contentPath) {
        picture = null;
        return profile;
      }
      // The revision is part of the fingerprint, so a new revision is downloaded even if the
      // picture has the same hash.
      const fingerprint = JSON.stringify([profile.revision, asset.id, asset.mimeType, asset.sizeBytes, asset.sha256]);
      if (picture?.cacheKey !== cacheKey || picture.fingerprint !== fingerprint) {
        const dataUrl = await readPicture(await send(contentPath, { method: 'GET' }), asset, signal);
        check();
        // During the download another call may have seen a higher revision; its picture must not
        // be replaced by this older one.
        assertNewest(profile.revision);
        picture = { cacheKey, fingerprint, dataUrl };
      }
      return { ...profile, imageDataUrl: picture.dataUrl };
    });
  };

  return {
    getAccountAvatar: (userId) => exchange(userId),
    // A missing update gives an undefined userId, which exchange refuses with its sign-in message
    // rather than a TypeError.
    updateAccountAvatar: (update) => exchange(update?.userId, update),
    clear,
  };
}

async function readProfile(response: Response, userId: string, signal: AbortSignal): Promise<AccountAvatarProfile> {
  if (!response.ok) {
    // The unread body is cancelled to release the connection before the error is thrown.
    await response.body?.cancel();
    throw new Error(statusMessages[response.status] ?? '头像同步失败，请稍后重试。');
  }
  const bytes = await readBytes(response, 'application/json', profileLimit, signal);
  let answer: unknown;
  try {
    answer = JSON.parse(new TextDecoder().decode(bytes));
  } catch {
    failAvatarCheck();
  }
  return normalizeAvatarProfile(answer, userId);
}

const statusMessages: Record<number, string> = {
  401: '登录已过期，请重新登录。',
  409: '头像已在其他页面更新，请刷新后重新选择。',
};

async function readPicture(response: Response, asset: AccountAvatarAsset, signal: AbortSignal): Promise<string> {
  const { mimeType, sizeBytes, sha256 } = asset;
  // The size announced in the profile is also the read limit, so a longer body is refused without
  // being hashed.
  const bytes = await readBytes(response, mimeType, sizeBytes, signal);
  const digest = createHash('sha256').update(bytes).digest('hex');
  // Length, hash and the type detected from the bytes must all agree with the profile, so a
  // picture of another revision can't be shown under this one.
  const isSound = bytes.length === sizeBytes && digest === sha256 && detectImageMimeType(bytes) === mimeType;
  return isSound ? encodeImage(bytes, mimeType) : failAvatarCheck();
}

/** The whole body, of the expected type and as long as announced. */
async function readBytes(
  response: Response,
  mimeType: string,
  limit: number,
  signal: AbortSignal,
): Promise<Uint8Array> {
  const { ok, headers, body } = response;
  // Parameters are cut off first: "application/json; charset=utf-8" counts as "application/json".
  if (!ok || headers.get('content-type')?.split(';')[0]?.trim() !== mimeType) {
    await body?.cancel();
    return failAvatarCheck();
  }
  const bytes = await readResponseBytesWithLimit(response, limit, signal, failAvatarCheck);
  // Without a content-length header the actual length stands in, so the comparison below passes.
  const announced = headers.get('content-length') ?? String(bytes.length);
  return /^\d+$/.test(announced) && Number(announced) === bytes.length ? bytes : failAvatarCheck();
}
