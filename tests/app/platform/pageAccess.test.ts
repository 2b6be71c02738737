/*
 * Checks in a real browser page what the shell lets a page reach: media files through a private
 * scheme, workers, paths of dropped files, shortcuts, other addresses and embedded views. One
 * shell is opened before the tests and shared by them, and its folder holds the files they write.
 * Most checks run code inside the page and compare what it returns; refusals are seen through
 * window events or the view's own callback.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createLocalMediaResponse } from '../../../main/window/createLocalMediaResponse.ts';
import { openTestShell, type TestShell } from './openTestShell.ts';

let app: TestShell;

/** Eight seconds of silence, long enough to seek in. */
function createSound(): Buffer {
  // Eight seconds at 48,000 frames of 4 bytes (two channels of 16 bits) make 1,536,000 bytes.
  const length = 8 * 48_000 * 4;
  const header = Buffer.alloc(44);
  header.write('RIFF', 0);
  // A RIFF size leaves out the first 8 bytes of the file, so the 44-byte header counts as 36 here.
  header.writeUInt32LE(36 + length, 4);
  header.write('WAVEfmt ', 8);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(2, 22);
  header.writeUInt32LE(48_000, 24);
  header.writeUInt32LE(48_000 * 4, 28);
  header.writeUInt16LE(4, 32);
  header.writeUInt16LE(16, 34);
  header.write('data', 36);
  header.writeUInt32LE(length, 40);
  return Buffer.concat([header, Buffer.alloc(length)]);
}

beforeAll(async () => {
  app = await openTestShell((shell) => {
    shell.setApplicationMenu([]);
    // The handler reads `app.folder` only when a request comes; by then `app` has been assigned,
    // which it has not while this callback is being set up.
    shell.registerScheme('vantelo-media', (request) => createLocalMediaResponse(request, app.folder));
  });
});
afterAll(() => app.close());

/**
 * Encoding the whole path turns its slashes into %2F as well, so "/tmp/a.svg" becomes the single
 * part "%2Ftmp%2Fa.svg", and Chinese letters and spaces survive.
 */
const getMediaUrl = (name: string) => `vantelo-media://file/${encodeURIComponent(join(app.folder, name))}`;

test('shows private media whose pixels can be read, and seeks in them', async () => {
  const picture =
    '<svg xmlns="http://www.w3.org/2000/svg" width="4" height="4"><rect width="4" height="4" fill="red"/></svg>';
  await writeFile(join(app.folder, '产品 1.svg'), picture);
  await writeFile(join(app.folder, 'sound.mov'), createSound());

  const pixel = await app.page.evaluate(async (url) => {
    const image = new Image();
    image.src = url;
    await image.decode();
    const context = document.createElement('canvas').getContext('2d');
    context?.drawImage(image, 0, 0);
    // A canvas that has drawn a picture from a foreign origin without permission throws here, so
    // getting red back proves more than that the picture was shown.
    return [...(context?.getImageData(1, 1, 1, 1).data ?? [])];
  }, getMediaUrl('产品 1.svg'));
  expect(pixel).toEqual([255, 0, 0, 255]);

  const time = await app.page.evaluate(async (url) => {
    const video = document.createElement('video');
    // The listeners are added in the same task that sets `src` or `currentTime`, so the event
    // cannot come before anyone listens. A media error rejects instead of leaving the test to
    // wait.
    const next = (name: string) =>
      new Promise((resolve, reject) => {
        video.addEventListener(name, resolve, { once: true });
        video.addEventListener('error', () => reject(new Error(video.error?.message)), { once: true });
      });
    video.src = url;
    await next('loadedmetadata');
    // Second 7 lies within the eight seconds of sound; a source that cannot be sought would not
    // end up there.
    video.currentTime = 7;
    await next('seeked');
    return video.currentTime;
  }, getMediaUrl('sound.mov'));
  expect(time).toBe(7);
});

test('runs module workers of its own origin', async () => {
  const answer = await app.page.evaluate(
    () =>
      new Promise((resolve, reject) => {
        const worker = new Worker('/worker.js', { type: 'module' });
        worker.addEventListener('message', ({ data }) => resolve(data));
        worker.addEventListener('error', () => reject(new Error('The worker failed.')));
        const { buffer } = new Uint8Array(9);
        // The buffer is transferred, not copied, and the worker's answer of 9 shows that it
        // arrived whole.
        worker.postMessage(buffer, [buffer]);
      }),
  );
  expect(answer).toEqual(['from a module', 9]);
});

test('knows the paths of dropped files at once', async () => {
  const files = [join(app.folder, 'a.txt'), join(app.folder, 'b.txt')];
  for (const file of files) await writeFile(file, '');
  const data = { items: [], files, dragOperationsMask: 1 };
  // The drop needs the two steps before it: the page accepts a drop only because it cancels
  // 'dragover'.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await app.devTools.send('Input.dispatchDragEvent', { type, x: 150, y: 150, data });
  }
  // The global stays undefined until the drop handler has run. The handler fills it without
  // awaiting anything, so the paths must be known at that moment.
  await app.page.waitForFunction(() => globalThis.droppedPaths);
  expect(await app.page.evaluate(() => globalThis.droppedPaths)).toEqual(files);
});

test('opens no second window and leaves for no other page', async () => {
  const asked: string[] = [];
  app.window.on('open-request', (url) => asked.push(url));
  // Listening starts before the click, or the refusal could pass unnoticed.
  const refused = new Promise((resolve) => app.window.once('navigate-refused', resolve));
  await app.page.click('#new-window');
  await app.page.click('#new-window', { button: 'middle' });
  expect(await app.page.evaluate(() => window.open('https://example.com/script'))).toBe(null);
  await app.page.click('#away', { noWaitAfter: true });

  expect(await refused).toBe('https://example.com/away');
  // Both addresses are on the app's own origin, yet neither may become the page itself.
  for (const path of ['/.scheme/vantelo-media/file/picture.png', '/.shell/dialog.html']) {
    await expect(app.page.goto(`https://tovira.localhost${path}`)).rejects.toThrow('ERR_ABORTED');
  }
  // The click, the middle click and the script's call each ask once; the link that leads away is
  // refused and does not appear here.
  expect(asked).toEqual(['https://example.com/new', 'https://example.com/new', 'https://example.com/script']);
  expect(app.page.url()).toBe('https://tovira.localhost/index.html');
  expect(app.browser.contexts()[0]?.pages()).toHaveLength(1);
});

test("leaves the menu bar's shortcuts to the browser, and none of its own", async () => {
  const pressed = await app.page.evaluate(() =>
    ['Meta h', 'Meta =', 'Meta Ctrl f', 'Meta n', 'Ctrl w', 'Ctrl =', 'F5'].filter((keys) => {
      // The last word is the key and the others are held: "Meta Ctrl f" is f with both keys down,
      // "F5" has none.
      const [key] = keys.split(' ').slice(-1);
      const held = { metaKey: keys.includes('Meta'), ctrlKey: keys.includes('Ctrl') };
      return document.body.dispatchEvent(
        new KeyboardEvent('keydown', { key, ...held, bubbles: true, cancelable: true }),
      );
    }),
  );
  expect(pressed).toEqual(['Meta h', 'Meta =', 'Meta Ctrl f']);
});

test('an embedded view starts empty and reaches neither the app nor other sites', async () => {
  await writeFile(join(app.folder, 'private.svg'), '<svg xmlns="http://www.w3.org/2000/svg"/>');
  const mediaUrl = getMediaUrl('private.svg');
  // The same file under both of its addresses: the private scheme, and the path below the app's
  // own origin.
  const mediaUrls = [mediaUrl, `https://tovira.localhost/.scheme/${mediaUrl.replace('://', '/')}`];
  const refused: string[] = [];
  // The callback decides on each address: a Response serves as the page itself, so pay.example
  // needs no server, and false refuses.
  const view = app.shell.createView(app.window, (url) => {
    const headers = { 'Content-Type': 'text/html; charset=utf-8' };
    if (url.startsWith('https://pay.example/'))
      return Promise.resolve(new Response('<title>付款</title>', { headers }));
    refused.push(url);
    return false;
  });
  const bounds = { x: 300, y: 200, width: 284, height: 284 };

  // The second visit must find neither the cookie nor the stored item that the first one left, so
  // both visits expect the same result.
  for (let visit = 1; visit <= 2; visit++) {
    await view.load('https://pay.example/order', bounds);
    const frame = await vi.waitUntil(() => app.page.frame({ url: 'https://pay.example/order' }));
    const found = await frame.evaluate(async (urls) => {
      const leftovers = [document.cookie, localStorage.getItem('visited')];
      document.cookie = 'visited=1; Secure; SameSite=None';
      localStorage.setItem('visited', '1');
      const images = urls.map((url) => Object.assign(new Image(), { src: url }));
      // Leaving is tried before the pictures are awaited; if it succeeded, this script would be
      // lost with its page.
      location.href = 'https://elsewhere.example/';
      const media = await Promise.all(
        images.map((image) =>
          image.decode().then(
            () => 'loaded',
            () => 'refused',
          ),
        ),
      );
      return { leftovers, media, bridge: typeof globalThis.shell, popUp: window.open('https://pay.example/') };
    }, mediaUrls);
    const nothing = { leftovers: ['', null], media: ['refused', 'refused'], bridge: 'undefined', popUp: null };
    expect(found).toEqual(nothing);
    // Each visit adds one refused address, so the count equals the number of the visit.
    await vi.waitUntil(() => refused.length === visit);
    expect(await frame.evaluate(() => document.title)).toBe('付款');
    await view.close();
  }
  await vi.waitUntil(() => app.page.frames().length === 1);
  await expect(view.load('https://elsewhere.example/', bounds)).rejects.toThrow('may not be shown');
  // Not awaited, so that the view closes while the page is still loading and the load has to
  // reject.
  const superseded = view.load('https://pay.example/order', bounds);
  await view.close();
  await expect(superseded).rejects.toThrow('closed');
});
