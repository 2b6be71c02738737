/*
 * Checks the JSON file that lists the accounts used on this computer: who may read it, the order
 * of its entries and how it copes with damaged content. Each test works on a file in its own
 * temporary folder.
 */
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { RememberedAccountsFile } from '../../../../main/cloud/session/RememberedAccountsFile.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tovira-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

const createAccount = (userId: string, username = userId) => ({
  userId,
  accountId: `tv${userId}`,
  username,
  createdAt: 'x',
});

function failAfterSwitch(): never {
  throw new Error('账号已切换');
}

test.skipIf(process.platform === 'win32')(
  'only their owner reads the accounts, also those of earlier versions',
  async () => {
    const path = join(folder, 'backend-accounts.json');
    await writeFile(path, JSON.stringify([createAccount('a')]), { mode: 0o644 });
    const accounts = new RememberedAccountsFile(path);
    // Reading alone must already narrow the mode 0o644 of the existing file, without waiting for
    // the next write.
    expect(await accounts.readCachedAccounts()).toHaveLength(1);
    expect((await stat(path)).mode & 0o077).toBe(0);
    await accounts.rememberAccount(() => createAccount('b'));
    expect((await stat(path)).mode & 0o077).toBe(0);
  },
);

test('the last used account is first and once, whatever the file held before', async () => {
  const path = join(folder, 'backend-accounts.json');
  const accounts = new RememberedAccountsFile(path);
  // An empty file, an object in place of a list and a text cut short all count as no accounts, and
  // do not hinder the writes below.
  for (const damaged of ['', '{"userId": "a"}', '[{']) {
    await writeFile(path, damaged);
    expect(await accounts.readCachedAccounts()).toEqual([]);
  }
  const written = [createAccount('a'), createAccount('b'), createAccount('a', '新名')];
  // The three calls overlap, so they must take effect in the order of calling: a, b, then a again,
  // which moves to the front with its new name.
  await Promise.all(written.map((account) => accounts.rememberAccount(() => account)));
  expect(await accounts.readCachedAccounts()).toMatchObject([{ userId: 'a', username: '新名' }, { userId: 'b' }]);

  // The account is asked for through a function, which can still refuse. Its error reaches the
  // caller and the list stays as it was.
  await expect(accounts.rememberAccount(failAfterSwitch)).rejects.toThrow('账号已切换');
  await accounts.forgetAccount('a');
  const text = await readFile(path, 'utf8');
  expect(JSON.parse(text)).toMatchObject([{ ...createAccount('b'), remembered: true }]);
});
