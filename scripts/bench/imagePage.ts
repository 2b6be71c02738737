import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import type { ImageDimensions } from '../../shared/records/images.ts';
import { type RunningApp, startApp } from '../../tests/doubles/startApp.ts';
import { startStandIn } from '../../tests/doubles/startStandIn.ts';
import { seller, signIn } from '../../tests/doubles/studioSteps.ts';
import { compareTimes, measureTime, type Measurement } from './compareTimes.ts';
import { readMemory, readProcessorTime } from './readProcesses.ts';

const keyCount = 20;
const mostResults = 298;
/** As one session leaves them, from the model with the largest pictures. */
const photos = { count: 11, size: { width: 3664, height: 4580 } };
const smallSize = { width: 256, height: 320 };

interface Results {
  count: number;
  size: ImageDimensions;
}

/** The image page of a new user beside the same page with results, many of them or large ones. */
export async function measure(): Promise<Measurement[]> {
  const folder = await mkdtemp(join(tmpdir(), 'page-bench-'));
  const standIn = await startStandIn();
  const { id: userId } = await standIn.signUp(seller);
  let app: RunningApp | undefined;
  /** The app, started with these results on its page. */
  const start = async (results?: Results): Promise<RunningApp> => {
    if (app && results) {
      const paths = await createPictures(join(folder, 'app', 'generated-images'), results);
      await app.page.evaluate(storeResults, { userId, paths, dimensions: results.size });
      await app.kill(); // an orderly end would store the page as it is
    }
    app = await startApp({ folder, backendUrl: standIn.url });
    await signIn(app.page);
    await app.page.getByText(results ? `${results.count} 张商拍图已生成` : '等待生成结果').waitFor();
    return app;
  };
  try {
    const empty = await start();
    const emptyMemory = await readMemory(empty.process);
    const emptyTyping = await measureTyping(empty);

    const full = await start({ count: mostResults, size: { width: 1024, height: 1024 } });
    const fullTyping = await measureTyping(full);
    for (const result of await full.page.getByRole('article').all()) await result.scrollIntoViewIfNeeded();
    const fullMemory = await readMemory(full.process);

    const small = await measureReturn(await start({ ...photos, size: smallSize }));
    const large = await measureReturn(await start(photos));
    return [
      compareMemory(`${mostResults} results on the page`, fullMemory, emptyMemory, 'none'),
      compareTimes(
        `Processor time of a key with ${mostResults} results on the page`,
        fullTyping,
        emptyTyping,
        'a key with none',
      ),
      compareTimes(`Until ${photos.count} large results stand after a return`, large.time, small.time, 'small ones'),
      compareMemory(`${photos.count} large results on the page`, large.memory, small.memory, 'small ones'),
    ];
  } finally {
    app?.process.kill();
    await app?.ended;
    await standIn.stop();
    await rm(folder, { recursive: true, force: true });
  }
}

const compareMemory = (name: string, taken: number, reference: number, referenceName: string): Measurement => ({
  name: `Memory of the whole app with ${name}`,
  ratio: taken / reference,
  note: `${taken.toFixed(0)} MB against ${reference.toFixed(0)} MB with ${referenceName}`,
});

async function createPictures(folder: string, { count, size }: Results): Promise<string[]> {
  await mkdir(folder, { recursive: true });
  const noise = { type: 'gaussian', mean: 128, sigma: 20 } as const;
  const picture = await sharp({ create: { ...size, channels: 3, background: '#888', noise } })
    .jpeg()
    .toBuffer();
  const paths = Array.from({ length: count }, (_, index) => join(folder, `${size.width}-${index}.jpg`));
  await Promise.all(paths.map((path) => writeFile(path, picture)));
  return paths;
}

/** Slowly enough that each key is saved by itself. */
async function measureTyping({ page, process }: RunningApp): Promise<number> {
  await page.locator('textarea').first().click();
  await page.keyboard.type('杯子', { delay: 300 });
  await page.waitForTimeout(2000);
  const before = await readProcessorTime(process);
  await page.keyboard.type('a'.repeat(keyCount), { delay: 300 });
  return ((await readProcessorTime(process)) - before) / keyCount;
}

async function measureReturn({ page, process }: RunningApp): Promise<{ time: number; memory: number }> {
  await page.evaluate(showResults);
  const open = (name: string) => page.getByRole('button', { name, exact: true }).click();
  let time = 0;
  for (let run = 0; run < 3; run += 1) {
    await open('设置');
    await page.getByRole('article').first().waitFor({ state: 'detached' });
    time +=
      (await measureTime(async () => {
        await open('图片生成');
        await page.evaluate(showResults);
      }, 1)) / 3;
  }
  return { time, memory: await readMemory(process) };
}

/** Resolves when the pictures in sight can be drawn. */
async function showResults(): Promise<void> {
  const nextFrame = () => new Promise(requestAnimationFrame);
  const listPictures = () => [...document.querySelectorAll<HTMLImageElement>('article img')];
  while (!listPictures().length || !listPictures().every(({ complete }) => complete)) await nextFrame();
  await Promise.all(listPictures().map((picture) => picture.decode()));
  await nextFrame();
}

interface StoredResults {
  userId: string;
  paths: string[];
  dimensions: ImageDimensions;
}

async function storeResults({ userId, paths, dimensions }: StoredResults): Promise<void> {
  const { lensmora } = window;
  let stored: string | null = null;
  while (!stored) stored = await lensmora.getGenerationWorkspaceSnapshot(userId);
  const snapshot = JSON.parse(stored);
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
