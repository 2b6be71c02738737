/*
 * Runs an update from end to end on real files: a signed release is published in a feed folder, a
 * local server hands it out, and FileUpdateClient fetches it for AppUpdateService. Checking comes
 * first, then downloading into update/new, and only replaceInstalledFiles touches the installed
 * app. Each test starts with new folders, keys and server, and the list of requests shows what was
 * really fetched.
 */
import { execFileSync } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { AppUpdateService } from '../../../../main/updates/AppUpdateService.ts';
import { FileUpdateClient } from '../../../../main/updates/FileUpdateClient.ts';
import { replaceInstalledFiles } from '../../../../main/updates/replaceInstalledFiles.ts';

let folder: string;
let installFolder: string;
let feedFolder: string;
let publicKey: string;
let server: Server;
let requests: string[];

/**
 * Creating the app folder also creates the folder above it, so names may lie at the top or in app,
 * but no deeper.
 */
async function writeApp(at: string, files: Record<string, string>): Promise<void> {
  await mkdir(join(at, 'app'), { recursive: true });
  for (const [name, text] of Object.entries(files)) await writeFile(join(at, name), text);
}
/**
 * A file that can't be read gives 'missing', so one comparison covers contents and removed files
 * alike.
 */
const readApp = async (...names: string[]): Promise<string[]> =>
  Promise.all(names.map((name) => readFile(join(installFolder, name), 'utf8').catch(() => 'missing')));

/** Version 1.9 is installed, and 1.10 published, which lacks one file, has a new one and a changed one. */
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tovira-update-'));
  installFolder = join(folder, 'installed');
  feedFolder = join(folder, 'feed');
  await writeApp(installFolder, {
    runtime: 'same',
    launcher: '1.9',
    'uninstall.exe': 'u',
    'app/main.js': '1.9',
    'app/old.js': 'old',
  });
  const released = join(folder, 'released');
  await writeApp(released, { runtime: 'same', launcher: '1.10', 'app/main.js': '1.10', 'app/new.js': 'new' });

  const keys = generateKeyPairSync('ed25519');
  publicKey = keys.publicKey.export({ type: 'spki', format: 'pem' }).toString();
  const keyFile = join(folder, 'key.pem');
  await writeFile(keyFile, keys.privateKey.export({ type: 'pkcs8', format: 'pem' }));
  // The feed is written and signed by the release script itself. Its path is relative, so the
  // tests have to run from the project's root.
  execFileSync(process.execPath, ['scripts/writeReleaseFeed.mjs', released, feedFolder, '1.10.0', keyFile]);

  requests = [];
  server = createServer((request, response) => {
    requests.push(request.url ?? '');
    readFile(join(feedFolder, request.url ?? '')).then(
      (bytes) => response.end(bytes),
      () => response.writeHead(404).end(),
    );
  });
  // Port 0 lets the system pick a free one, which openUpdates reads from the server afterwards.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
});
afterEach(async () => {
  // Connections kept open for further requests would otherwise hold the server up after close.
  server.closeAllConnections();
  server.close();
  await rm(folder, { recursive: true, force: true });
});

function openUpdates(currentVersion = '1.9.0') {
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Quitting does nothing here, so the tests call replaceInstalledFiles themselves where the app
  // would have ended.
  const quit = (): void => undefined;
  const updater = new FileUpdateClient({ feed: { url, publicKey }, installFolder, currentVersion, quit });
  return new AppUpdateService({ updater, isPackaged: true, manualMode: false, currentVersion });
}

test('a newer version takes the place of the installed one, and only what has changed is fetched', async () => {
  const updates = openUpdates();
  // As text '1.10.0' sorts before '1.9.0', so the parts have to be compared as numbers.
  expect(await updates.checkForUpdates()).toMatchObject({ phase: 'available', availableVersion: '1.10.0' });
  expect(await updates.downloadUpdate()).toMatchObject({ phase: 'downloaded', downloadMode: 'differential' });
  // Three files differ: launcher, app/main.js and app/new.js. The runtime is the same in both
  // versions and is neither fetched nor placed in update/new.
  expect(requests.filter((path) => path.startsWith('/files/'))).toHaveLength(3);
  expect(await readApp('app/main.js')).toEqual(['1.9']);
  expect(await readdir(join(installFolder, 'update/new'))).not.toContain('runtime');

  await replaceInstalledFiles(installFolder);
  // app/old.js goes because the new version lacks it, but uninstall.exe stays although the release
  // doesn't contain it either.
  expect(await readApp('runtime', 'launcher', 'app/main.js', 'app/new.js', 'app/old.js', 'uninstall.exe')).toEqual([
    'same',
    '1.10',
    '1.10',
    'new',
    'missing',
    'u',
  ]);
  // The check by the new version finds nothing newer, and the update folder is gone after it.
  expect(await openUpdates('1.10.0').checkForUpdates()).toMatchObject({ phase: 'not-available' });
  expect(await readdir(installFolder)).not.toContain('update');
});

test('after a restart only that is fetched again which was damaged', async () => {
  const loadUpdate = async (): Promise<void> => {
    const updates = openUpdates();
    await updates.checkForUpdates();
    // Emptied after the check, so that only the requests of the download are counted.
    requests = [];
    expect(await updates.downloadUpdate()).toMatchObject({ phase: 'downloaded' });
  };
  await loadUpdate();
  // One file is cut short and a foreign one added. The second download fetches just the damaged
  // file and removes the foreign one.
  await writeFile(join(installFolder, 'update/new/app/new.js'), 'ne');
  await writeFile(join(installFolder, 'update/new/app/of-another-version.js'), '');
  await loadUpdate();
  expect(requests).toHaveLength(1);
  expect(await readdir(join(installFolder, 'update/new'), { recursive: true })).toEqual(
    expect.not.arrayContaining(['app/of-another-version.js']),
  );
  await replaceInstalledFiles(installFolder);
  expect(await readApp('launcher', 'app/main.js', 'app/new.js')).toEqual(['1.10', '1.10', 'new']);
});

test('nothing is taken that the vendor has not signed', async () => {
  const list = join(feedFolder, 'release.json');
  const release = await readFile(list, 'utf8');
  // The version is raised without signing the list again, so the check itself fails.
  await writeFile(list, release.replace('1.10.0', '1.11.0'));
  expect(await openUpdates().checkForUpdates()).toMatchObject({ phase: 'error' });

  await writeFile(list, release);
  const updates = openUpdates();
  await updates.checkForUpdates();
  // Now the list is genuine but the files have other contents, which shows only when they are
  // downloaded.
  for (const name of await readdir(join(feedFolder, 'files'))) await writeFile(join(feedFolder, 'files', name), 'evil');
  expect(await updates.downloadUpdate()).toMatchObject({ phase: 'error' });
});

test('a file that goes on behind its end is not written for ever', async () => {
  const updates = openUpdates();
  await updates.checkForUpdates();
  // The check has passed with the real feed; from here each request gets an endless stream. The
  // client has to stop by itself, as the response never ends.
  server.removeAllListeners('request');
  server.on('request', (_request, response) => {
    const timer = setInterval(() => response.write(Buffer.alloc(100_000)), 1);
    response.on('close', () => clearInterval(timer));
  });
  expect(await updates.downloadUpdate()).toMatchObject({ phase: 'error' });
});

test('a version that cannot be put in place leaves the installed one whole', async () => {
  const updates = openUpdates();
  await updates.checkForUpdates();
  await updates.downloadUpdate();
  // A folder that is not empty can't be replaced.
  await mkdir(join(installFolder, 'update/old/app/busy'), { recursive: true });
  // The replacement fails midway, and the files must be back as they were, including app/old.js,
  // which the new version would have removed.
  await expect(replaceInstalledFiles(installFolder, 0)).rejects.toThrow();
  expect(await readApp('launcher', 'app/main.js', 'app/old.js')).toEqual(['1.9', '1.9', 'old']);
});
