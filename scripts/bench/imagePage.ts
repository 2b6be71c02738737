// The image page beside the same page with results: many of them, or large ones.
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import type { ImageDimensions } from '../../shared/records/images.ts';
import type { RunningApp } from '../../tests/doubles/startApp.ts';
import { seller, signIn } from '../../tests/doubles/studioSteps.ts';
import { compareTimes, measureByTurns, measureTime, type Measurement } from './compareTimes.ts';
import { inStudio, type Studio } from './inStudio.ts';
import { readMemory, readProcessorTime } from './readProcesses.ts';

interface Results {
  count: number;
  size: ImageDimensions;
  /** They were made, but have gone from the page: a small library is written in another way. */
  areGone?: boolean;
}

/**
 * At 300 ms a key, the measured typing takes about six seconds.
 */
const keyCount = 20;
const many = { count: 298, size: { width: 1024, height: 1024 } };
/** As one session leaves them, from the model with the largest pictures. */
const large = { count: 11, size: { width: 3664, height: 4580 } };
/**
 * As many results as the large ones and in the same 4:5 shape, but with about 1/205 of the pixels,
 * so only the size of the pictures differs.
 */
const small = { count: 11, size: { width: 256, height: 320 } };

/**
 * The two comparisons run one after the other, and the apps of the first have ended before those
 * of the second start.
 */
export async function measure(): Promise<Measurement[]> {
  return [
    ...(await comparePages({ ...many, areGone: true }, many, async (empty, full) => {
      // Read before anything is typed or scrolled, as the reference for the full page further
      // down.
      const emptyMemory = await readMemory(empty.process);
      const [emptyTyping, fullTyping] = await measureByTurns(
        () => measureTyping(empty),
        () => measureTyping(full),
      );
      // Brings each result into view once before memory is read, so that pictures which load only
      // when seen are counted too. The typing is already measured by then.
      for (const result of await full.page.getByRole('article').all()) await result.scrollIntoViewIfNeeded();
      const name = `with ${many.count} results on the page`;
      return [
        compareMemory(name, await readMemory(full.process), emptyMemory, 'none'),
        compareTimes(`Processor time of a key ${name}`, fullTyping, emptyTyping, 'a key with none'),
      ];
    })),
    ...(await comparePages(small, large, async (smallPage, largePage) => {
      const [smallReturn, largeReturn] = await measureByTurns(
        () => measureReturn(smallPage),
        () => measureReturn(largePage),
      );
      // Memory is read after the returns, when both pages have loaded and decoded all their
      // pictures.
      const [smallMemory, largeMemory] = [await readMemory(smallPage.process), await readMemory(largePage.process)];
      return [
        compareTimes(`Until ${large.count} large results stand after a return`, largeReturn, smallReturn, 'small ones'),
        compareMemory(`with ${large.count} large results on the page`, largeMemory, smallMemory, 'small ones'),
      ];
    })),
  ];
}

/**
 * 600 MB against 400 MB give a ratio of 1.5. The note rounds to whole megabytes, the ratio
 * doesn't.
 */
const compareMemory = (name: string, taken: number, reference: number, referenceName: string): Measurement => ({
  name: `Memory of the whole app ${name}`,
  ratio: taken / reference,
  note: `${taken.toFixed(0)} MB against ${reference.toFixed(0)} MB with ${referenceName}`,
});

/**
 * Both apps run at the same time, each with its own folder and backend, so that they can be
 * measured by turns. The second opens once the first stands.
 */
const comparePages = (
  first: Results,
  second: Results,
  compare: (first: RunningApp, second: RunningApp) => Promise<Measurement[]>,
): Promise<Measurement[]> =>
  inStudio((studio) =>
    inStudio(async (other) => compare(await openImagePage(studio, first), await openImagePage(other, second))),
  );

/** The app of a new user, with these results of an earlier day on its image page. */
async function openImagePage({ folder, backend, start }: Studio, results: Results): Promise<RunningApp> {
  // The app is started twice: the first run creates the workspace snapshot that the results are
  // written into, and the second shows them as a user finds them after a restart.
  const { id: userId } = await backend.signUp(seller);
  const startUntil = async (text: string): Promise<RunningApp> => {
    const app = await start();
    await signIn(app.page);
    await app.page.getByText(text).waitFor();
    return app;
  };
  const first = await startUntil('等待生成结果');
  const paths = await createPictures(join(folder, 'app', 'generated-images'), results);
  const stored = { userId, paths, dimensions: results.size };
  await first.page.evaluate(storeResults, stored);
  // The results are stored first and then taken out again, so the app has had them even though its
  // page is empty.
  if (results.areGone) await first.page.evaluate(storeResults, { ...stored, paths: [] });
  await first.kill(); // an orderly end would store the empty page
  // The text names the number of results, so the page is handed over only once it shows as many as
  // were stored.
  return startUntil(results.areGone ? '等待生成结果' : `${results.count} 张商拍图已生成`);
}

async function createPictures(folder: string, { count, size }: Results): Promise<string[]> {
  await mkdir(folder, { recursive: true });
  const noise = { type: 'gaussian', mean: 128, sigma: 20 } as const;
  // The picture is drawn and encoded once, then written under a name for each result. The page
  // thus has to load 298 files, though their bytes are the same.
  const picture = await sharp({ create: { ...size, channels: 3, background: '#888', noise } })
    .jpeg()
    .toBuffer();
  const paths = Array.from({ length: count }, (_, index) => join(folder, `${index}.jpg`));
  await Promise.all(paths.map((path) => writeFile(path, picture)));
  return paths;
}

/** The processor time of a key, typed slowly enough that each is saved by itself. */
async function measureTyping({ page, process }: RunningApp): Promise<number> {
  await page.locator('textarea').first().click();
  // Two characters go ahead of the measurement, so that the cost of the first input isn't counted.
  await page.keyboard.type('杯子', { delay: 300 });
  const before = await readProcessorTime(process);
  await page.keyboard.type('a'.repeat(keyCount), { delay: 300 });
  // The processor time comes in steps of 10 ms, so spreading it over 20 keys gives steps of half a
  // millisecond. Whatever else the app does meanwhile is counted too.
  return ((await readProcessorTime(process)) - before) / keyCount;
}

/** The time from the click until the page shows its pictures. */
async function measureReturn({ page }: RunningApp): Promise<number> {
  const open = (name: string) => page.getByRole('button', { name, exact: true }).click();
  // Leaving waits until all pictures are loaded and decoded, so each return starts from a page
  // that was fully shown.
  await page.evaluate(showResults);
  await open('设置');
  // Without this wait, showResults could find the old pictures still on the page and end at once.
  await page.getByRole('article').first().waitFor({ state: 'detached' });
  return measureTime(async () => {
    await open('图片生成');
    await page.evaluate(showResults);
  }, 1);
}

/**
 * Runs inside the page, where nothing from this module can be reached, so its helpers are declared
 * within it.
 */
async function showResults(): Promise<void> {
  const nextFrame = () => new Promise(requestAnimationFrame);
  const listPictures = () => [...document.querySelectorAll<HTMLImageElement>('article img')];
  // The length is checked as well, since every() is true for an empty list and the wait would end
  // before the first picture appears.
  while (!listPictures().length || !listPictures().every(({ complete }) => complete)) await nextFrame();
  // A complete picture is loaded but perhaps not decoded. decode() waits for that too, and rejects
  // for a picture that is broken.
  await Promise.all(listPictures().map((picture) => picture.decode()));
  await nextFrame();
}

/**
 * It is handed over to the page by serialization, so it can hold plain data only.
 */
interface StoredResults {
  userId: string;
  paths: string[];
  dimensions: ImageDimensions;
}

async function storeResults({ userId, paths, dimensions }: StoredResults): Promise<void> {
  const { lensmora } = window;
  let stored: string | null = null;
  // Asks again until the app has stored a first snapshot for this user, as there is nothing to put
  // the results into before.
  while (!stored) stored = await lensmora.getGenerationWorkspaceSnapshot(userId);
  const snapshot = JSON.parse(stored);
  // Only the session results are replaced, the rest of the snapshot stays. Empty paths clear the
  // list. Each prompt is 4,500 characters long.
  snapshot.image.sessionResults = paths.map((imagePath, index) => ({
    resultId: `result-${index}`,
    presetId: 'scene',
    providerId: 'tovira-cloud',
    modelId: 'gpt-image-2',
    imagePath,
    promptUsed: '保温杯放在清晨的木桌上，柔和的侧光。'.repeat(250),
    dimensions,
    warnings: [],
    createdAt: new Date().toISOString(),
  }));
  await lensmora.saveGenerationWorkspaceSnapshot(userId, JSON.stringify(snapshot));
}
