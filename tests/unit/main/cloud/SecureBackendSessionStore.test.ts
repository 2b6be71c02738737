/*
 * Checks where a signed-in session is kept: as an item in the keychain if there is one, otherwise
 * in an encrypted file. createSecretFacilities supplies both facilities together with a state
 * object, through which a test switches encryption off or breaks the keychain midway. Listing the
 * folder afterwards shows which files were left or removed.
 */
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { SecureBackendSessionStore } from '../../../../main/cloud/session/SecureBackendSessionStore.ts';
import { createSecretFacilities } from '../../../doubles/createSecretFacilities.ts';

const session = {
  token: 'access-token',
  refreshToken: 'refresh-token',
  accessTokenExpiresAt: '2026-12-22T14:15:00.000Z',
  refreshTokenExpiresAt: '2027-03-22T02:15:00.000Z',
  session: { userId: 'u1', accountId: 'tv1', username: '小满商拍', createdAt: '2026-12-22T02:15:00.000Z', plan: 'x' },
};
const encryptedFile = 'backend-session.enc.json';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tovira-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test('without a keychain the session lies encrypted in a file that only its owner reads', async () => {
  const { encryption, state } = createSecretFacilities();
  const store = new SecureBackendSessionStore(folder, { keychain: null, encryption });
  await store.save(session);
  expect(await store.get()).toEqual(session);
  const path = join(folder, encryptedFile);
  const text = await readFile(path, 'utf8');
  // Comparing entries fixes the order of the keys too. The second encrypt call can be compared
  // because this encryption gives the same bytes for the same text.
  expect(Object.entries(JSON.parse(text) as object)).toEqual([
    ['version', 1],
    ['value', encryption.encrypt(JSON.stringify(session)).toString('base64')],
  ]);
  expect((await stat(path)).mode & 0o777).toBe(0o600);

  // The first "1" in the text is the version, so the replacements make it 2 and then a string.
  // Each damaged form reads as no session and throws nothing.
  for (const damaged of [text.replace('1', '2'), text.replace('1', '"1"'), '{"version": 1, "value": 7}', 'null', '{']) {
    await writeFile(path, damaged);
    expect(await store.get()).toBeNull();
  }

  state.isEncryptionAvailable = false;
  // Without encryption nothing is written in plain text, and the older file goes as well, so that
  // no outdated session stays behind.
  await store.save(session);
  expect(await readdir(folder)).toEqual([]);
});

test('with a keychain the file is never read, and goes once the item is good', async () => {
  const { encryption, keychain, items, state } = createSecretFacilities();
  await new SecureBackendSessionStore(folder, { keychain: null, encryption }).save(session);
  const store = new SecureBackendSessionStore(folder, { keychain, encryption });
  expect(await store.get()).toBeNull();
  // The keychain has no item yet, so the file is ignored but left in place.
  expect(await readdir(folder)).toEqual([encryptedFile]);

  items.set(
    'Lensmora/auth.backendSession',
    encryption.encrypt(JSON.stringify({ ...session, token: 'newer' })).toString('base64'),
  );
  state.isEncryptionAvailable = false;
  // The item cannot be decrypted for the moment. It must not be deleted for that, since it is read
  // again two steps later.
  expect(await store.get()).toBeNull();
  state.isEncryptionAvailable = true;
  expect(await store.get()).toMatchObject({ token: 'newer' });
  expect(await readdir(folder)).toEqual([]);
});

test.each([
  ['no account id', { ...session, session: { ...session.session, accountId: '' } }],
  ['an unreadable expiry', { ...session, accessTokenExpiresAt: 'soon' }],
])('a session with %s is not kept and removes the old one', async (_fault, unfit) => {
  const { encryption, keychain, items } = createSecretFacilities();
  const store = new SecureBackendSessionStore(folder, { keychain, encryption });
  await store.save(session);
  // Skipping the unfit session would not be enough: the earlier one would stay and be resumed in
  // its place.
  await store.save(unfit);
  expect([...items]).toEqual([]);
});

test('the plain-text file of earlier versions goes unread; files go even when the keychain fails', async () => {
  const { encryption, keychain, state } = createSecretFacilities();
  const store = new SecureBackendSessionStore(folder, { keychain, encryption });
  const legacyPath = join(folder, 'backend-session.json');
  await writeFile(legacyPath, JSON.stringify(session));
  state.isEncryptionAvailable = false;
  // The file holds a complete session, but it is removed instead of being taken over.
  expect(await store.get()).toBeNull();
  expect(await readdir(folder)).toEqual([]);

  await writeFile(legacyPath, JSON.stringify(session));
  await writeFile(join(folder, encryptedFile), '{}');
  state.isKeychainBroken = true;
  // The caller still learns of the keychain's error, but both files are gone by then: their
  // removal does not depend on the keychain.
  await expect(store.clear()).rejects.toThrow('keychain locked');
  expect(await readdir(folder)).toEqual([]);
});
