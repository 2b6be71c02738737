// The whole app with ten years of works beside the app with one.
import { join } from 'node:path';
import { delay } from '../../shared/node/delay.ts';
import type { RunningApp } from '../../tests/doubles/startApp.ts';
import { seller, signIn } from '../../tests/doubles/studioSteps.ts';
import { compareTimes, type Measurement } from './compareTimes.ts';
import { createGrownLibrary } from './grownLibrary.ts';
import { endApp, inStudio, type Studio } from './inStudio.ts';
import { readMemory, readProcessorTime } from './readProcesses.ts';

/**
 * The larger library has ten times as many, 32,000.
 */
const fewWorks = 3200;
const returnCount = 5;

/**
 * Memory in megabytes, the other two in milliseconds of processor time.
 */
interface AppCosts {
  memory: number;
  start: number;
  comeback: number;
}

export async function measure(): Promise<Measurement[]> {
  // The awaits in the list run one after the other, so the two apps don't compete for the
  // processor.
  const [few, many] = [await tryApp(fewWorks), await tryApp(10 * fewWorks)];
  const reference = 'a tenth of the library';
  return [
    {
      name: 'Memory of the whole app at rest',
      ratio: many.memory / few.memory,
      note: `${many.memory.toFixed(0)} MB against ${few.memory.toFixed(0)} MB for ${reference}`,
    },
    compareTimes('Processor time of a start', many.start, few.start, reference),
    compareTimes('Processor time of a return to the window', many.comeback, few.comeback, reference),
  ];
}

const tryApp = (workCount: number): Promise<AppCosts> =>
  inStudio(async (studio) => {
    const { id: userId } = await studio.backend.signUp(seller);
    await createGrownLibrary(join(studio.folder, 'app'), userId, workCount);
    await measureApp(studio); // the first start prepares the whole library for the sync
    // The second start on the same folder is the one that counts.
    return measureApp(studio);
  });

async function measureApp(studio: Studio): Promise<AppCosts> {
  const app = await studio.start();
  await signIn(app.page);
  // The total is counted from the start of the processes, so it covers starting, signing in and
  // the work that follows.
  const start = await awaitRest(app);
  const memory = await readMemory(app.process);
  for (let count = 0; count < returnCount; count += 1) {
    // Stands in for the user's return to the window; the second between two events keeps them
    // apart.
    await app.page.evaluate(() => void window.dispatchEvent(new Event('focus')));
    await delay(1000);
  }
  // Takes off what was used before the events: totals of 4000 and then 5500 ms give 300 ms for
  // each of the five.
  const comeback = ((await awaitRest(app)) - start) / returnCount;
  await endApp(app);
  return { memory, start, comeback };
}

/** Answers the processor time that the app has used until it had nothing left to do. */
async function awaitRest({ process }: RunningApp): Promise<number> {
  for (let before = 0; ;) {
    await delay(3000);
    const used = await readProcessorTime(process);
    // Less than 300 ms in 3 seconds, a tenth of one core, counts as rest. Totals of 5000 and then
    // 5200 end the wait with 5200. As `before` begins at 0, an app that has used more than that
    // needs at least two readings.
    if (used - before < 300) return used;
    before = used;
  }
}
