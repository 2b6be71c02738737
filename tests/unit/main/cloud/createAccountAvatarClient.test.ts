/*
 * Checks what the avatar client accepts from its server and what it sends there, without a network
 * or a real account. createClient builds the client around two plain objects, server and signIn,
 * which the injected functions read at the time of each call; a test changes them to alter the
 * next answer or to switch the account. A reading goes from the profile to the bytes of a custom
 * picture, an update sends a request and checks the profile that comes back. Faulty data ends in
 * the message checkFailed, while an outdated revision and a changed account have messages of their
 * own.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import {
  type AvatarRequestInit,
  createAccountAvatarClient,
} from '../../../../main/cloud/avatars/createAccountAvatarClient.ts';
import type { AccountAvatarUpdate } from '../../../../shared/records/account.ts';

const picture = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10, 1, 2, 3]);
/**
 * The picture has 11 bytes, so the last base64 group holds only two, 2 and 3, and reads AgM= with
 * two unused bits in the M. The row about loose base64 depends on this ending.
 */
const dataUrl = `data:image/png;base64,${picture.toString('base64')}`;
const preset = { userId: 'u1', revision: 0, preset: 'robot', updatedAt: null, asset: null, contentPath: null };
/**
 * The revision stands both in the record and in the query of contentPath, and size and digest are
 * computed from the bytes that the server sends. Changing one side alone makes the profile
 * contradict itself.
 */
const custom = {
  ...preset,
  revision: 5,
  preset: 'custom',
  asset: {
    id: 'b1f0',
    mimeType: 'image/png',
    sizeBytes: picture.length,
    sha256: createHash('sha256').update(picture).digest('hex'),
  },
  contentPath: '/api/me/avatar/bytes?revision=5',
};
const checkFailed = '账号头像数据校验失败，请刷新后重试。';

/** A client whose server answers with `server.profile` and `server.bytes`. */
function createClient() {
  const server = {
    profile: preset as object | string,
    bytes: picture,
    headers: {} as Record<string, string>,
    requests: [] as (AvatarRequestInit & { path: string })[],
  };
  const signIn = { count: 1, isCurrent: true };
  const client = createAccountAvatarClient({
    capture: (userId) => ({
      userId,
      cacheKey: `${signIn.count}:${userId}`,
      // The flag is read when the check runs, not when the account is captured, so a call already
      // under way notices a later switch.
      assertCurrent: () => {
        if (!signIn.isCurrent) throw new Error('账号已切换，请重新操作。');
      },
    }),
    fetch: async (path, init) => {
      server.requests.push({ path, ...init });
      if (path !== '/api/me/avatar') return new Response(server.bytes, { headers: { 'content-type': 'image/png' } });
      // The headers of the test come last, so they can replace the content type as well as add to
      // it.
      const headers = { 'content-type': 'application/json; charset=utf-8', ...server.headers };
      return new Response(JSON.stringify(server.profile), { headers });
    },
  });
  return { client, server, signIn };
}

test('an unchanged picture is downloaded once for each sign-in', async () => {
  const { client, server, signIn } = createClient();
  expect(await client.getAccountAvatar('u1')).toEqual(preset);
  // The additional member must not reach the caller: toEqual would fail on it.
  server.profile = { ...custom, more: 1 };
  const expected = { ...custom, imageDataUrl: dataUrl };
  expect(await client.getAccountAvatar('u1')).toEqual(expected);
  expect(await client.getAccountAvatar('u1')).toEqual(expected);
  // The cache key turns from 1:u1 into 2:u1, so the same revision is fetched anew: two downloads
  // for three readings of the custom picture.
  signIn.count += 1;
  expect(await client.getAccountAvatar('u1')).toEqual(expected);
  expect(server.requests.filter(({ path }) => path === custom.contentPath)).toHaveLength(2);
});

// JSON.stringify drops a member that is undefined, so the third profile arrives without asset,
// whereas a valid preset says null. In the row with 10 announced bytes the server still sends all
// 11.
test.each<[string, object | string]>([
  ['of another user', { ...preset, userId: 'u2' }],
  ['whose preset carries a picture', { ...preset, asset: custom.asset }],
  ['without the member for the picture', { ...preset, asset: undefined }],
  ['with a custom picture but no change so far', { ...custom, revision: 0 }],
  ['whose picture belongs to another revision', { ...custom, revision: 6 }],
  ['whose picture is too large', { ...custom, asset: { ...custom.asset, sizeBytes: 147_457 } }],
  ['whose picture is longer than announced', { ...custom, asset: { ...custom.asset, sizeBytes: 10 } }],
  ['whose picture has another digest', { ...custom, asset: { ...custom.asset, sha256: '0'.repeat(64) } }],
  ['longer than any profile', { ...preset, more: 'x'.repeat(16_384) }],
  ['that is no record', 'robot'],
])('a profile %s is refused', async (_fault, profile) => {
  const { client, server } = createClient();
  server.profile = profile;
  await expect(client.getAccountAvatar('u1')).rejects.toThrow(checkFailed);
});

// HTTP treats media types as case-insensitive, yet capitals are refused here.
test.each([
  ['another type', { 'content-type': 'text/html' }],
  ['capitals in its type', { 'content-type': 'Application/JSON' }],
  ['an announced length that is not its own', { 'content-length': '5' }],
])('an answer with %s is refused', async (_fault, headers) => {
  const { client, server } = createClient();
  server.headers = headers;
  await expect(client.getAccountAvatar('u1')).rejects.toThrow(checkFailed);
});

test('an older answer never takes the place of a newer one', async () => {
  const { client, server } = createClient();
  // The client has to remember revision 3 between the two calls; the second answer is well formed
  // and fails only because 2 is lower.
  server.profile = { ...preset, revision: 3 };
  await client.getAccountAvatar('u1');
  server.profile = { ...preset, revision: 2 };
  await expect(client.getAccountAvatar('u1')).rejects.toThrow('头像版本已更新，请刷新后重试。');
});

/** The revision after an update to which the server answers with the given one. */
async function change(update: Partial<AccountAvatarUpdate>, revision: number): Promise<number> {
  // A new client for each call keeps a revision seen in one case from deciding the next.
  const { client, server } = createClient();
  server.profile =
    update.preset === 'custom'
      ? { ...custom, revision, contentPath: `/api/me/avatar/bytes?revision=${revision}` }
      : { ...preset, preset: 'sun', revision };
  const request: AccountAvatarUpdate = { userId: 'u1', preset: 'sun', expectedRevision: 4, ...update };
  return (await client.updateAccountAvatar(request)).revision;
}

test('an update accepts only the revision that it leads to', async () => {
  // With 4 expected, a preset may come back at 4 or at 5. A new picture has to raise the revision,
  // so 4 is refused for it below, and leaf is refused because the server answers with sun.
  expect([await change({}, 4), await change({}, 5)]).toEqual([4, 5]);
  expect(await change({ preset: 'custom', imageDataUrl: dataUrl }, 5)).toBe(5);
  for (const refused of [
    change({}, 3),
    change({}, 6),
    change({ preset: 'leaf' }, 5),
    change({ preset: 'custom', imageDataUrl: dataUrl }, 4),
  ]) {
    await expect(refused).rejects.toThrow(checkFailed);
  }
});

test.each([
  ['a preset with a picture', { preset: 'sun', imageDataUrl: dataUrl }],
  ['a custom one without', { preset: 'custom' }],
  ['bytes of another type', { preset: 'custom', imageDataUrl: dataUrl.replace('png', 'jpeg') }],
  [
    'loose base64',
    { preset: 'custom', imageDataUrl: `data:image/png;base64,${picture.toString('base64').replace('M=', 'N=')}` },
  ],
  ['no base64', { preset: 'custom', imageDataUrl: 'data:image/png;base64,ab_d' }],
  ['too many bytes', { preset: 'custom', imageDataUrl: dataUrlOf(150_001) }],
  ['an unknown preset', { preset: 'moon' }],
])('an update with %s is never sent', async (_fault, update) => {
  const { client, server } = createClient();
  const request = { userId: 'u1', expectedRevision: 0, ...update } as AccountAvatarUpdate;
  await expect(client.updateAccountAvatar(request)).rejects.toThrow(checkFailed);
  // The same message could also follow a bad answer; the empty list shows that the update was
  // stopped before any request.
  expect(server.requests).toEqual([]);
});

/**
 * Pads the picture with zeros, which keeps its first bytes intact and changes only the length. The
 * length must be at least 11, since Buffer.alloc throws on a negative size.
 */
function dataUrlOf(length: number): string {
  return `data:image/png;base64,${Buffer.concat([picture, Buffer.alloc(length - picture.length)]).toString('base64')}`;
}

test('a call ends as soon as the account changes', async () => {
  const { client, signIn } = createClient();
  const reading = client.getAccountAvatar('u1');
  // This runs before the reading is awaited, so the account changes while the call is still open.
  signIn.isCurrent = false;
  await expect(reading).rejects.toThrow('账号已切换，请重新操作。');
});
