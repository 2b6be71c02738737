/*
 * Builds the Windows packages once, then installs, runs, updates and removes them on a computer
 * made anew for each test. The first hook also starts a local update feed and puts a later version
 * there, signed with the key that the package was built with. Before each test come a backend, a
 * computer and the computer's way out, in that order. The tests steer the app through its page and
 * check files, shortcuts and registry entries.
 */
import { execFile } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { createReadStream, existsSync } from 'node:fs';
import { cp, copyFile, mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Page } from 'playwright';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { pageHost } from '../../main/window/navigationPolicy.ts';
import { getAppId } from '../../platform/prepareProfile.ts';
import { findPage, forgetPage } from '../doubles/startApp.ts';
import { startStandIn, type StandIn } from '../doubles/startStandIn.ts';
import { chooseFiles, confirmQuit, photo, signIn, signUp } from '../doubles/studioSteps.ts';
import { guardInternet } from './guardInternet.ts';
import { openWindows, type WindowsComputer } from './openWindows.ts';

const run = promisify(execFile);
/**
 * The path is relative, as others below are, so the tests have to run from the root of the
 * repository.
 */
const { version } = JSON.parse(await readFile('package.json', 'utf8')) as { version: string };
const nextVersion = '99.0.0';

let releases: string;
let feedServer: Server;

/** Makes the package, and publishes a later version of it. */
beforeAll(async () => {
  releases = await mkdtemp(join(tmpdir(), 'tovira-releases-'));
  const feed = join(releases, 'feed');
  feedServer = createServer((request, response) => {
    const file = createReadStream(join(feed, request.url ?? ''));
    file.on('error', () => response.writeHead(404).end()).pipe(response);
  });
  // The feed's address is given to the packaging, so the server has to listen before that begins.
  await new Promise<void>((resolve) => feedServer.listen(0, '127.0.0.1', resolve));
  const keyFile = join(releases, 'key.pem');
  // One key serves both the package and the feed; with two, the signature would not match.
  const { privateKey } = generateKeyPairSync('ed25519');
  await writeFile(keyFile, privateKey.export({ type: 'pkcs8', format: 'pem' }));
  const url = `http://127.0.0.1:${(feedServer.address() as AddressInfo).port}`;
  const env = { ...process.env, TOVIRA_UPDATE_URL: url, TOVIRA_UPDATE_KEY: keyFile };
  await run('npm', ['run', 'package:windows'], { env });

  const next = join(releases, 'next');
  await cp('dist/windows/stage', next, { recursive: true });
  const program = join(next, 'app/main/main.js');
  // The later version is the program just packaged with another version string. The quotes limit
  // the replacement to whole strings, so a longer one that contains the version stays.
  await writeFile(program, (await readFile(program, 'utf8')).replaceAll(`"${version}"`, `"${nextVersion}"`));
  await run(process.execPath, ['scripts/writeReleaseFeed.mjs', next, feed, nextVersion, keyFile]);
}, 600_000);
afterAll(async () => {
  feedServer.closeAllConnections();
  feedServer.close();
  await rm(releases, { recursive: true, force: true });
});

let backend: StandIn;
let windows: WindowsComputer;
let internet: { close: () => void };
beforeEach(async () => {
  backend = await startStandIn();
  windows = await openWindows({ LENSMORA_BACKEND_URL: '' });
  // Comes last, as it writes to the computer's registry and needs the backend's address.
  internet = await guardInternet(windows, backend.url);
}, 300_000);
afterEach(async () => {
  // Programs that still run may be using the proxy and the backend, so the computer goes first.
  await windows.close();
  internet.close();
  await backend.stop();
}, 60_000);

/** What is removed while the folders are read makes the reading fail: then it begins again. */
const findFiles = async (folder: string, pattern: RegExp): Promise<string[]> =>
  readdir(folder, { recursive: true }).then(
    (paths) => paths.filter((path) => pattern.test(path)),
    () => findFiles(folder, pattern),
  );
const getVersion = (page: Page): Promise<string> =>
  page.evaluate(async () => (await window.lensmora.getAppUpdateStatus()).currentVersion);
/**
 * The check comes before the download. False means not yet, and the caller asks again.
 */
const downloadUpdate = (page: Page): Promise<boolean> =>
  page.evaluate(async () => {
    await window.lensmora.checkForAppUpdate();
    return (await window.lensmora.downloadAppUpdate()).phase === 'downloaded';
  });

test('the notices of what the package contains lie beside it', async () => {
  const notices = await readFile('dist/windows/stage/licenses.txt', 'utf8');
  for (const name of ['react', '@fontsource-variable/noto-sans-sc', 'sql.js', 'sharp', '@img/sharp-win32-x64']) {
    expect(notices).toContain(`\n${name} `);
  }
  expect(notices).toContain('\nNode.js\n');
  expect(notices).toMatch(/^\| libvips +\| LGPLv3/m);
});

test('a seller installs the app, exports a picture, updates and uninstalls', { timeout: 600_000 }, async () => {
  const { drive } = windows;
  const photos = join(drive, 'Photos');
  const documents = join(drive, 'Cloud/文档');
  const users = join(drive, 'users');
  await mkdir(photos);
  await mkdir(documents, { recursive: true });
  await copyFile(photo, join(photos, 'bottle.jpg'));
  const formerFiles = join(photos, 'Tovira/app/main'); // of a version that kept no list of them
  await mkdir(formerFiles, { recursive: true });
  for (const name of ['start.js', 'former.js']) await writeFile(join(formerFiles, name), '');
  const shellFolders = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders';
  // Moves the documents folder to a path with Chinese characters. The export further down has to
  // land there and not in the default place.
  await windows.run('reg', 'add', shellFolders, '/v', 'Personal', '/t', 'REG_EXPAND_SZ', '/d', 'C:\\Cloud\\文档', '/f');

  const pageEntry = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall\\page'; // as browsers list their apps
  const pageUninstaller = `msedge.exe --uninstall-app-id=${getAppId(`https://${pageHost}`)}`;
  await windows.run('reg', 'add', pageEntry, '/v', 'UninstallString', '/d', pageUninstaller, '/f');

  await copyFile(`dist/windows/Tovira-${version}-setup.exe`, join(drive, 'setup.exe'));
  // The chosen folder already holds a file of the user, so the program goes into a Tovira folder
  // of its own, which can later be removed whole.
  expect(await windows.run('C:\\setup.exe', '/S', '/D=C:\\Photos')).toBe(0);
  expect(await readdir(photos)).toEqual(expect.arrayContaining(['bottle.jpg', 'Tovira']));
  // The path starts with the folder of the Windows user, and that first part leads to the app's
  // data.
  const [shortcut] = await findFiles(users, /Start Menu.*Tovira\.lnk$/);
  const appData = join(users, shortcut!.split('/')[0]!, 'AppData/Roaming/Lensmora');

  await windows.open('C:\\Photos\\Tovira\\Tovira.exe');
  let page = await findPage(appData);
  await signUp(page);
  await chooseFiles(page, page.getByRole('button', { name: '添加图片' }).last(), [join(photos, 'bottle.jpg')]);
  await page.getByText('已上传 1 个独立商品').waitFor();
  await page.getByRole('button', { name: /^场景图/ }).click();
  await page.getByRole('button', { name: /^生成（/ }).click();
  await page.getByRole('button', { name: /^确认生成/ }).click();
  await page.getByText(/张商拍图已生成/).waitFor();
  await page.getByRole('article').first().hover();
  await page.getByRole('article').first().getByRole('button', { name: '导出' }).click();
  await vi.waitUntil(() => existsSync(join(documents, 'Tovira导出')), 60_000);
  // The folder can be there before its file is, so the file is awaited separately.
  await vi.waitUntil(async () => (await readdir(join(documents, 'Tovira导出'))).length === 1, 60_000);

  await vi.waitUntil(() => downloadUpdate(page), 120_000); // the page may be looking for updates as well
  // Before each restart in these tests comes forgetPage, and after it findPage with the same data
  // folder. Keep that order when adding a restart.
  await forgetPage(appData);
  // Not awaited, because the button below has to be clicked while the call is open. The restart
  // can take the page away before it answers, hence the catch.
  void page.evaluate(() => window.lensmora.installAppUpdate()).catch(() => undefined);
  await page.getByRole('button', { name: '重启并安装' }).click();
  page = await findPage(appData);
  expect(await getVersion(page)).toBe(nextVersion);

  // A power cut in the middle of an update: the old pieces are away, and the new ones not there yet.
  const end = ['C:\\Photos\\Tovira\\app\\main\\start.js', '--end'];
  // The app has to end before its files are moved; exit code 0 confirms it.
  expect(await windows.run('C:\\Photos\\Tovira\\runtime.exe', ...end)).toBe(0);
  const pending = join(photos, 'Tovira/update/new');
  await mkdir(pending, { recursive: true });
  // Tovira.exe stays in place and has to finish the update from these two pieces at its next
  // start.
  for (const piece of ['runtime.exe', 'app']) await rename(join(photos, 'Tovira', piece), join(pending, piece));
  await forgetPage(appData);
  await windows.open('C:\\Photos\\Tovira\\Tovira.exe');
  page = await findPage(appData);

  await signIn(page);
  // The picture made before the update is still there, so the data outlived both restarts.
  await page.getByText(/张商拍图已生成/).waitFor();
  // reg ends with 1 when a key is missing: the entry of the page once installed through the
  // browser is gone by now.
  expect(await windows.run('reg', 'query', pageEntry)).toBe(1);
  // Awaited only after the quit is confirmed, since the app is still open and asks first. Awaiting
  // it here could block the test.
  const uninstalled = windows.run('C:\\Photos\\Tovira\\uninstall.exe', '/S');
  await confirmQuit(page);
  await uninstalled;
  // The folder may outlast the uninstaller for a moment, so this polls.
  await vi.waitUntil(() => !existsSync(join(photos, 'Tovira')), 60_000);
  // The user's picture stays, while the files of the former version went too, though no list named
  // them.
  expect(await readdir(photos)).toEqual(['bottle.jpg']);
  expect(await findFiles(users, /Tovira\.lnk$/)).toEqual([]);
});

test('the portable program removes its files, after a shutdown at its next start', { timeout: 600_000 }, async () => {
  const { drive } = windows;
  await copyFile(`dist/windows/Tovira-${version}-portable.exe`, join(drive, 'portable.exe'));
  const users = join(drive, 'users');
  const listUnpacked = (): Promise<string[]> => findFiles(users, /Tovira.runtime\.exe$/);

  await Promise.all([windows.open('C:\\portable.exe'), windows.open('C:\\portable.exe')]); // nothing shows while it unpacks
  // Each start unpacks a copy of its own. Then one of the two gives way and its copy goes, so the
  // count falls from two to one.
  await vi.waitUntil(async () => (await listUnpacked()).length === 2, 60_000);
  await vi.waitUntil(async () => (await listUnpacked()).length === 1, 60_000);
  const [left = ''] = await listUnpacked();
  const appData = join(users, left.split('/')[0]!, 'AppData/Roaming/Lensmora');
  await findPage(appData);
  // Killed by force, neither program gets to clean up, as in a sudden shutdown; the copy is still
  // there afterwards.
  for (const program of ['portable.exe', 'runtime.exe']) await windows.run('taskkill', '/f', '/im', program);
  expect(await listUnpacked()).toEqual([left]);

  await forgetPage(appData);
  await windows.open('C:\\portable.exe');
  const page = await findPage(appData);
  // The new start has removed what the killed one left and runs from another copy.
  expect(await listUnpacked()).not.toContain(left);
  // Not awaited, as closing may end the app before it answers. That its copy disappears is the
  // proof.
  page.close({ runBeforeUnload: true }).catch(() => undefined);
  await vi.waitUntil(async () => (await listUnpacked()).length === 0, 60_000);
});
