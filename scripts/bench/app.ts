/*
 * Measures the running app against a bare browser: starting and ending, small and large calls of
 * the bridge, and the drawing of many pictures. Pictures are first written into the app's user
 * data folder, from which the app reads them directly and the bare browser gets them through a
 * small local HTTP server. Starts are measured first, each with its own app; the later comparisons
 * share one app page and one plain page.
 */
import { createReadStream } from 'node:fs';
import { createServer, type Server } from 'node:http';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright';
import sharp from 'sharp';
import { findBrowser } from '../../platform/findBrowser.ts';
import { compareTimes, measureTime, type Measurement } from './compareTimes.ts';
import { endApp, inStudio } from './inStudio.ts';

const thumbnailCount = 200;
/**
 * 50 MiB, that is 52,428,800 bytes.
 */
const largeSize = 50 * 1024 * 1024;

/** The running app beside a bare browser and a plain file server on the same machine. */
export const measure = (): Promise<Measurement[]> =>
  inStudio(async ({ folder, start }) => {
    // The pictures must lie in the folder that the app uses, and the server below has the same
    // folder as its root, so both sides read the same files.
    const userData = join(folder, 'app');
    const pictures = join(userData, 'generated-images');
    await createPictures(pictures);
    const startAndEnd = async () => {
      const app = await start();
      await app.page.getByRole('button', { name: '登录' }).first().waitFor();
      await endApp(app);
    };
    // One round goes unmeasured, so work done only on the first start with this folder stays out
    // of the median.
    await startAndEnd();
    const startTime = await measureTime(startAndEnd, 3);
    const bareStartTime = await measureTime(async () => {
      const browser = await chromium.launch({ executablePath: findBrowser() });
      await browser.newPage();
      await browser.close();
    }, 3);

    const { page } = await start();
    const bare = await chromium.launch({ executablePath: findBrowser() });
    // The root is the user data folder, hence the `/generated-images/` in the addresses of both
    // comparisons.
    const { server, url } = await serveFiles(userData);
    try {
      const plainPage = await openPlainPage(bare, url);
      return [
        compareTimes(
          'Start to the sign-in screen, and end',
          startTime,
          bareStartTime,
          'the bare browser with an empty page',
        ),
        ...(await compareCalls(page, plainPage, url, pictures)),
        await compareThumbnails(page, plainPage, url, pictures),
      ];
    } finally {
      // Also reached when a comparison throws; an open server or browser would keep the process
      // from ending.
      await bare.close();
      server.close();
    }
  });

const listNames = (count: number): string[] => Array.from({ length: count }, (_, index) => `${index}.jpg`);

async function createPictures(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  const noise = { type: 'gaussian', mean: 128, sigma: 20 } as const;
  // The noise keeps the JPEG from shrinking to almost nothing, as an even grey would, so that
  // decoding costs something.
  const picture = await sharp({ create: { width: 1024, height: 1024, channels: 3, background: '#888', noise } })
    .jpeg()
    .toBuffer();
  await Promise.all(listNames(thumbnailCount).map((name) => writeFile(join(folder, name), picture)));
  // A valid picture followed by zeros up to exactly `largeSize`. JPEG decoders stop at the end
  // marker, so the transfer grows to 50 MB while the picture stays 1024 pixels wide.
  await writeFile(join(folder, 'large.jpg'), Buffer.concat([picture, Buffer.alloc(largeSize - picture.length)]));
}

async function serveFiles(root: string): Promise<{ server: Server; url: string }> {
  // `/` answers a tiny page, which also serves as the small reply in `compareCalls`; its empty
  // `data:` icon spares a request for a favicon. Other paths are streamed from the root as JPEG.
  const server = createServer(({ url = '/' }, response) => {
    const headers = { 'Access-Control-Allow-Origin': '*' };
    if (url === '/')
      response
        .writeHead(200, { ...headers, 'Content-Type': 'text/html' })
        .end('<!doctype html><link rel="icon" href="data:,">');
    else createReadStream(join(root, url)).pipe(response.writeHead(200, { ...headers, 'Content-Type': 'image/jpeg' }));
  });
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const address = server.address();
  return { server, url: `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}` };
}

async function openPlainPage(browser: Browser, url: string): Promise<Page> {
  const page = await browser.newPage();
  await page.goto(url);
  return page;
}

async function compareCalls(page: Page, plainPage: Page, url: string, pictures: string): Promise<Measurement[]> {
  // One call is too short to time alone, so 100 run one after the other and the mean is taken. The
  // clock runs inside the page, which leaves Playwright's own round trip out.
  const small = await page.evaluate(async () => {
    const start = performance.now();
    for (let call = 0; call < 100; call += 1) await window.lensmora.getPaths();
    return (performance.now() - start) / 100;
  });
  const plainSmall = await plainPage.evaluate(async (address) => {
    const start = performance.now();
    for (let call = 0; call < 100; call += 1) await (await fetch(address)).text();
    return (performance.now() - start) / 100;
  }, url);
  const large = await measureTime(() =>
    page.evaluate(
      async (path) => {
        // The result is deliberately not returned: Playwright would carry the 50 MB back to this
        // process and the time would include that.
        await window.lensmora.readLocalImageForCanvas(path);
      },
      join(pictures, 'large.jpg'),
    ),
  );
  const plainLarge = await measureTime(() =>
    plainPage.evaluate(async (address) => {
      await (await fetch(address)).arrayBuffer();
    }, `${url}/generated-images/large.jpg`),
  );
  return [
    compareTimes('A call of the bridge', small, plainSmall, 'a plain request'),
    compareTimes('50 MB through the bridge', large, plainLarge, 'a plain request'),
  ];
}

/**
 * Playwright sends the source of this function to the page, so it may use nothing from this
 * module, only its argument and the page's globals.
 */
const showPictures = async (addresses: string[]): Promise<void> => {
  const images = addresses.map((address) => {
    const image = new Image(120, 120);
    image.src = address;
    document.body.append(image);
    return image;
  });
  // `decode` settles when a picture is ready to be drawn, so the time covers loading and decoding
  // of the slowest one.
  await Promise.all(images.map((image) => image.decode()));
  // Removed so that the next run starts from the same page.
  for (const image of images) image.remove();
};

async function compareThumbnails(page: Page, plainPage: Page, url: string, folder: string): Promise<Measurement> {
  const names = listNames(thumbnailCount);
  // Runs in the page because the bridge that makes these addresses exists only there.
  const addresses = await page.evaluate(
    (paths) => paths.map((path) => window.lensmora.toFileUrl(path)),
    names.map((name) => join(folder, name)),
  );
  const plainAddresses = names.map((name) => `${url}/generated-images/${name}`);
  return compareTimes(
    `${thumbnailCount} pictures on the page`,
    await measureTime(() => page.evaluate(showPictures, addresses), 3),
    await measureTime(() => plainPage.evaluate(showPictures, plainAddresses), 3),
    'a plain file server',
  );
}
