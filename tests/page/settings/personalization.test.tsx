/*
 * Runs the personalization hooks and store in a real browser page, so the tests can read the root
 * element's data attributes, computed styles and localStorage. The avatar tests feed the result of
 * usePersonalizationPreferences into useAccountAvatarSync, together with a scripted account that
 * they can take offline, inspect or keep waiting. Local preferences and the account's avatar are
 * therefore two separate states, and the tests follow how one reaches the other. The last test
 * leaves the hooks aside and decodes what the picture preparation returns.
 */
import { afterEach, expect, test } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { defaultPersonalizationPreferences } from '../../../renderer/settings/personalization/PersonalizationPreferences.ts';
import {
  avatarStorageKey,
  loadPersonalizationPreferences,
  savePersonalizationPreferences,
} from '../../../renderer/settings/personalization/personalizationStore.ts';
import { preparePersonalizationImage } from '../../../renderer/settings/personalization/preparePersonalizationImage.ts';
import { useAccountAvatarSync } from '../../../renderer/settings/personalization/useAccountAvatarSync.ts';
import { usePersonalizationPreferences } from '../../../renderer/settings/personalization/usePersonalizationPreferences.ts';
import type { AccountAvatarProfile, AccountAvatarUpdate } from '../../../shared/records/account.ts';
import { createScriptedBridge } from '../../doubles/createScriptedBridge.ts';

const root = document.documentElement;

// Storage and the root element outlive a test, and the hook writes the theme to the root's
// dataset, so leftovers would become the next test's starting state. Object.keys copies the names
// first, which lets the loop delete them as it goes.
afterEach(() => {
  localStorage.clear();
  for (const name of Object.keys(root.dataset)) delete root.dataset[name];
  root.removeAttribute('style');
});

/**
 * The two ids differ on purpose: local preferences are stored under accountId ('a'), while the
 * avatar profile belongs to userId ('user-a').
 */
const userA = { userId: 'user-a', accountId: 'a', username: '甲', createdAt: '' };
const userB = { userId: 'user-b', accountId: 'b', username: '乙', createdAt: '' };

test('a change shows at once; one that finds no room in the storage is taken back', async () => {
  const hook = await renderHook(() => usePersonalizationPreferences('a'));
  expect(root.dataset).toMatchObject({ theme: 'light', skin: 'amber', reduceMotion: 'false' });
  await hook.act(() => hook.result.current.update({ theme: 'dark', skin: 'ocean' }));
  expect(root.dataset).toMatchObject({ theme: 'dark', skin: 'ocean' });
  // The computed colour shows that the style sheet follows the data attributes, which checking the
  // attributes alone would not.
  expect(getComputedStyle(document.body).backgroundColor).toBe('rgb(24, 25, 28)');

  // The browser's storage holds about five million characters.
  localStorage.setItem('other', 'x'.repeat(5_200_000));
  // Three bytes encode to four base64 characters without padding, so the million letters can
  // follow directly and the whole remains valid base64.
  const picture = `data:image/jpeg;base64,${btoa('\xff\xd8\xff')}${'A'.repeat(1_000_000)}`;
  await hook.act(() => hook.result.current.update({ background: 'custom', backgroundImage: picture }));
  // Only the failed change is undone: the dark theme saved by the first update stays, while the
  // background returns to 'none'.
  expect(hook.result.current.error).toContain('设置未保存');
  expect(hook.result.current.preferences).toMatchObject({ theme: 'dark', background: 'none' });
});

/** An account that keeps its avatar like the server does. */
function createAccount(userId: string, avatar: Partial<AccountAvatarProfile> = {}) {
  // The test and the scripted bridge share this object, so setting isOnline or reading profile
  // takes effect without another call. By default the profile has revision 0 and the robot, which
  // the tests below use for an account that never had an avatar.
  const account = {
    isOnline: true,
    profile: { userId, revision: 0, preset: 'robot', updatedAt: null, asset: null, contentPath: null, ...avatar },
  } as { isOnline: boolean; profile: AccountAvatarProfile };
  // The value comes from a callback that runs only while online, so a call that fails offline
  // leaves the profile unchanged. The comma after Value keeps the type parameter from being read
  // as a JSX tag.
  const answer = <Value,>(value: () => Value) =>
    account.isOnline ? Promise.resolve(value()) : Promise.reject(new Error('网络连接失败，请检查网络。'));
  const { api, calls } = createScriptedBridge({
    getAccountAvatar: () => answer(() => account.profile),
    updateAccountAvatar: ({ preset, expectedRevision }: AccountAvatarUpdate) =>
      answer(() => {
        // The revision counts from the one the caller expects and rises only for a different
        // preset: with 'sun' at 3, sending 'leaf' gives 4 and sending 'sun' again gives 3.
        const revision = expectedRevision + (preset === account.profile.preset ? 0 : 1);
        return (account.profile = { ...account.profile, preset, revision });
      }),
  });
  return { account, api, calls };
}

test('an avatar chosen offline waits, and goes to the account when the user asks again', async () => {
  const { account, api } = createAccount('user-a', { revision: 3, preset: 'sun' });
  const hook = await renderHook(() => useAccountAvatarSync(userA, usePersonalizationPreferences('a'), api));
  await expect.poll(() => hook.result.current.message).toBe('头像已同步到账号 · 当前界面已更新');
  // The account has a saved avatar at revision 3, so its 'sun' replaces the local default.
  expect(loadPersonalizationPreferences('a').avatar).toBe('sun');

  account.isOnline = false;
  // One update carries both kinds of setting: the theme is stored despite the failure, while the
  // stored avatar stays at 'sun' until the account has taken 'leaf'.
  await hook.act(() => hook.result.current.update({ avatar: 'leaf', theme: 'dark' }));
  await expect.poll(() => hook.result.current.message).toBe('网络连接失败，请检查网络。');
  expect(loadPersonalizationPreferences('a')).toMatchObject({ avatar: 'sun', theme: 'dark' });

  account.isOnline = true;
  // Nothing tells the hook that the account is online again, so the waiting choice is sent by this
  // call.
  await hook.act(() => hook.result.current.sync());
  await expect.poll(() => hook.result.current.needsSync).toBe(false);
  // Revision 4 also proves that the hook sent the 3 it had loaded as the expected revision.
  expect(account.profile).toMatchObject({ preset: 'leaf', revision: 4 });
  expect(loadPersonalizationPreferences('a').avatar).toBe('leaf');
});

test('an avatar from before the account had one stays, and is sent on request', async () => {
  // Saved before the hook mounts, this avatar meets an account at revision 0 and must not be
  // overwritten by the account's robot.
  savePersonalizationPreferences({ ...defaultPersonalizationPreferences, avatar: 'sun' }, 'a');
  const { account, api } = createAccount('user-a');
  const hook = await renderHook(() => useAccountAvatarSync(userA, usePersonalizationPreferences('a'), api));
  await expect.poll(() => hook.result.current.message).toContain('此头像尚未同步');
  await hook.act(() => hook.result.current.sync());
  await expect.poll(() => account.profile.preset).toBe('sun');
});

test('the robot can be chosen in place of an avatar that the account never had', async () => {
  savePersonalizationPreferences({ ...defaultPersonalizationPreferences, avatar: 'sun' }, 'a');
  const { api } = createAccount('user-a');
  const hook = await renderHook(() => useAccountAvatarSync(userA, usePersonalizationPreferences('a'), api));
  await expect.poll(() => hook.result.current.message).toContain('此头像尚未同步');
  // The account's profile already says 'robot', so its revision would stay 0 even if this were
  // sent. The choice must still settle the sync state and replace the stored 'sun'.
  await hook.act(() => hook.result.current.update({ avatar: 'robot' }));
  await expect.poll(() => hook.result.current.needsSync).toBe(false);
  expect(loadPersonalizationPreferences('a').avatar).toBe('robot');
});

test('what is saved for one user does not reach the next', async () => {
  // Holds the resolver of the pending update, so the test decides when the account answers.
  const save: { finish?: (profile: AccountAvatarProfile) => void } = {};
  const profile = { revision: 1, preset: 'sun', updatedAt: null, asset: null, contentPath: null } as const;
  const { api } = createScriptedBridge({
    getAccountAvatar: (userId) => Promise.resolve({ ...profile, userId }),
    updateAccountAvatar: () => new Promise((resolve) => (save.finish = resolve)),
  });
  // The session is a prop, so a rerender changes the user while the same hook instance and its
  // pending request live on.
  const hook = await renderHook(
    (session = userA) => useAccountAvatarSync(session, usePersonalizationPreferences(session.accountId), api),
    { initialProps: userA },
  );
  // The first load has to be over, or its answer could mix with the update below.
  await expect.poll(() => hook.result.current.syncing).toBe(false);
  await hook.act(() => hook.result.current.update({ avatar: 'orbit' }));
  await hook.rerender(userB);
  // The answer for user-a arrives only after user-b has taken over. If it were applied to the
  // current session, 'orbit' would end up in the storage of b.
  save.finish?.({ ...profile, userId: 'user-a', preset: 'orbit', revision: 2 });
  await expect.poll(() => hook.result.current.message).toBe('头像已同步到账号 · 当前界面已更新');
  expect(localStorage.getItem(avatarStorageKey('a'))).toContain('"sun"');
  expect(localStorage.getItem(avatarStorageKey('b'))).toContain('"sun"');
});

test('a picked picture becomes a small JPEG', async () => {
  const canvas = new OffscreenCanvas(1000, 3000);
  canvas.getContext('2d')?.fillRect(0, 0, 1, 1);
  const file = new File([await canvas.convertToBlob()], 'a.png', { type: 'image/png' });
  const measure = async (kind: 'avatar' | 'background') => {
    const image = new Image();
    image.src = await preparePersonalizationImage(file, kind);
    // An image has no size until it is loaded, so width and height are read after decoding.
    await image.decode();
    return [image.width, image.height];
  };
  expect(await measure('avatar')).toEqual([256, 256]);
  // The background keeps its proportions and its longer side shrinks to 1600: 1000 × 1600 / 3000
  // is about 533. The avatar becomes a square whatever the shape of the source.
  expect(await measure('background')).toEqual([533, 1600]);
  await expect(
    preparePersonalizationImage(new File(['GIF89a'], 'a.gif', { type: 'image/gif' }), 'avatar'),
  ).rejects.toThrow('请选择 JPG、PNG 或 WebP 图片。');
});
