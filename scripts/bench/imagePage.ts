import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { type RunningApp, startApp } from '../../tests/doubles/startApp.ts';
import { startStandIn } from '../../tests/doubles/startStandIn.ts';
import { seller, signIn } from '../../tests/doubles/studioSteps.ts';
import type { Measurement } from './compareTimes.ts';
import { readMemory, readProcessorTime } from './readProcesses.ts';

const resultCount = 298;
const keyCount = 20;

/** The image page of a new user, and the same after a start with as many results as it keeps. */
export async function measure(): Promise<Measurement[]> {
  const folder = await mkdtemp(join(tmpdir(), 'page-bench-'));
  const standIn = await startStandIn();
  try {
    const { id: userId } = await standIn.signUp(seller);
    const paths = await createPictures(join(folder, 'app', 'generated-images'));
    const start = () => startApp({ folder, backendUrl: standIn.url });

    const empty = await start();
    await signIn(empty.page);
    await empty.page.getByText('等待生成结果').waitFor();
    const emptyMemory = await readMemory(empty.process);
    const emptyTyping = await measureTyping(empty);
    await empty.page.evaluate(storeResults, { userId, paths });
    await empty.kill(); // an orderly end would store the empty page

    const full = await start();
    await signIn(full.page);
    await full.page.getByText(`${resultCount} 张商拍图已生成`).waitFor();
    const fullTyping = await measureTyping(full);
    for (const result of await full.page.getByRole('article').all()) await result.scrollIntoViewIfNeeded();
    const fullMemory = await readMemory(full.process);
    full.process.kill();
    await full.ended;
    return [
      {
        name: `Memory of the whole app with ${resultCount} results on the page`,
        ratio: fullMemory / emptyMemory,
        note: `${fullMemory.toFixed(0)} MB against ${emptyMemory.toFixed(0)} MB with none`,
      },
      {
        name: `Processor time of a key with ${resultCount} results on the page`,
        ratio: fullTyping / emptyTyping,
        note: `${fullTyping.toFixed(1)} ms against ${emptyTyping.toFixed(1)} ms with none`,
      },
    ];
  } finally {
    await standIn.stop();
    await rm(folder, { recursive: true, force: true });
  }
}

async function createPictures(folder: string): Promise<string[]> {
  await mkdir(folder, { recursive: true });
  const noise = { type: 'gaussian', mean: 128, sigma: 20 } as const;
  const picture = await sharp({ create: { width: 1024, height: 1024, channels: 3, background: '#888', noise } })
    .jpeg()
    .toBuffer();
  const paths = Array.from({ length: resultCount }, (_, index) => join(folder, `${index}.jpg`));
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

async function storeResults({ userId, paths }: { userId: string; paths: string[] }): Promise<void> {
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
    dimensions: { width: 1024, height: 1024 },
    warnings: [],
    createdAt: new Date().toISOString(),
  }));
  await lensmora.saveGenerationWorkspaceSnapshot(userId, JSON.stringify(snapshot));
}
