/*
 * Checks where remembered credentials are kept and in which form they come back, with doubles for
 * the keychain and for string encryption. With a keychain the store keeps them there; without one
 * it falls back to a JSON file in its folder. Reading is also when old data is moved, rewritten or
 * removed, so the tests look at the file after `get` as well as at its result.
 * `state.isEncryptionAvailable` switches encryption on and off in the midst of a test.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { AuthCredentialStore } from '../../../../main/account/AuthCredentialStore.ts';
import { createSecretFacilities } from '../../../doubles/createSecretFacilities.ts';

/**
 * The spaces around the password and its umlaut would reveal trimming or a wrong text encoding.
 */
const remembered = { username: '小满', rememberPassword: true, password: ' päss ' };
const nameOnly = { username: '小满', rememberPassword: false };
/**
 * Base64 over JSON can be undone by anyone who reads the file; it is the older form of the stored
 * value.
 */
const reversible = (credentials: object): string => Buffer.from(JSON.stringify(credentials)).toString('base64');

let folder: string;
let path: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tovira-'));
  path = join(folder, 'auth-credentials.enc.json');
});
afterEach(() => rm(folder, { recursive: true, force: true }));

const readFallback = async (): Promise<unknown> => {
  // A file that can't be read becomes the text 'null' and so the value null, which the tests take
  // as a sign that it is gone.
  const text = await readFile(path, 'utf8').catch(() => 'null');
  return JSON.parse(text);
};

test('the password is never trimmed, an empty one is not remembered, a blank name clears', async () => {
  const { encryption, keychain, items } = createSecretFacilities();
  const store = new AuthCredentialStore(folder, { keychain, encryption });
  // The name does lose its spaces, unlike the password.
  await store.save({ ...remembered, username: ' 小满 ' });
  expect(await store.get()).toEqual(remembered);
  await store.save({ ...remembered, password: '' });
  expect(await store.get()).toEqual(nameOnly);
  // A name of nothing but spaces empties the keychain even though a password comes with it.
  await store.save({ ...remembered, username: '  ' });
  expect([...items]).toEqual([]);
});

test('what the keychain took while strings could not be encrypted stays readable', async () => {
  const { encryption, keychain, state } = createSecretFacilities();
  const store = new AuthCredentialStore(folder, { keychain, encryption });
  // The save happens without encryption, and both reads, before and after it returns, must give
  // the password.
  state.isEncryptionAvailable = false;
  await store.save(remembered);
  expect(await store.get()).toEqual(remembered);
  state.isEncryptionAvailable = true;
  expect(await store.get()).toEqual(remembered);
});

test('a file from a time without a keychain moves into it, but waits while it cannot be decrypted', async () => {
  const { encryption, keychain, state } = createSecretFacilities();
  // With `null` for the keychain this store writes the file that the next one finds.
  await new AuthCredentialStore(folder, { keychain: null, encryption }).save(remembered);
  const file = await readFallback();
  const store = new AuthCredentialStore(folder, { keychain, encryption });
  state.isEncryptionAvailable = false;
  expect(await store.get()).toEqual(nameOnly);
  // The name is known meanwhile, but the file has to stay as it was, or the password would be
  // lost.
  expect(await readFallback()).toEqual(file);
  state.isEncryptionAvailable = true;
  expect(await store.get()).toEqual(remembered);
  // The file goes once its content has moved, so the read after this one is served by the
  // keychain.
  expect(await readFallback()).toBeNull();
  expect(await store.get()).toEqual(remembered);
});

describe('without a keychain', () => {
  // These doubles are shared by the tests of this block, and the flag keeps its value from one to
  // the next; tests that depend on it set it first.
  const { encryption, state } = createSecretFacilities();
  // The older form is expected to turn into exactly this value, so the double has to encrypt equal
  // texts equally.
  const sealed = encryption.encrypt(JSON.stringify(remembered)).toString('base64');
  // The credentials inside are complete; the 100,000 characters of filler are what makes the value
  // too long.
  const tooLong = reversible({ ...remembered, filler: 'x'.repeat(100_000) });

  // Each row gives a title, the file found, the credentials expected from it, and what the
  // rewritten file holds besides version and name. In the second row the sealed name replaces the
  // 'x' outside.
  test.each([
    ['a protected one', { version: 2, username: '小满', value: sealed }, remembered, { value: sealed }],
    ['an extra member', { version: 2, username: 'x', value: sealed, more: 1 }, remembered, { value: sealed }],
    [
      'an older, merely encoded one',
      { username: '小满', value: reversible(remembered) },
      remembered,
      { value: sealed },
    ],
    ['an encoded one beyond any real length', { username: '小满', value: tooLong }, nameOnly, {}],
    ['an encoded one with a line break', { username: '小满', value: `${reversible(remembered)}\n` }, nameOnly, {}],
  ])('%s is brought into the current form', async (_case, file, expected, kept) => {
    state.isEncryptionAvailable = true;
    await writeFile(path, JSON.stringify(file));
    expect(await new AuthCredentialStore(folder, { keychain: null, encryption }).get()).toEqual(expected);
    // `toEqual` also shows that the extra member is gone and that a refused value has not been
    // kept.
    expect(await readFallback()).toEqual({ version: 2, username: '小满', ...kept });
  });

  test('and without encryption no form of the password stays on the disk', async () => {
    state.isEncryptionAvailable = false;
    const store = new AuthCredentialStore(folder, { keychain: null, encryption });
    // Reading alone must take the value out of the file, whether it was encrypted or merely
    // encoded.
    for (const value of [sealed, reversible(remembered)]) {
      await writeFile(path, JSON.stringify({ version: 2, username: '小满', value }));
      expect(await store.get()).toEqual(nameOnly);
      expect(await readFallback()).toEqual({ version: 2, username: '小满' });
    }
    await store.save(remembered);
    expect(await readFallback()).toEqual({ version: 2, username: '小满' });
  });

  test('a damaged file is removed', async () => {
    await writeFile(path, '{"version": 2,');
    expect(await new AuthCredentialStore(folder, { keychain: null, encryption }).get()).toBeNull();
    // Had the broken text stayed, `JSON.parse` would throw here.
    expect(await readFallback()).toBeNull();
  });
});
