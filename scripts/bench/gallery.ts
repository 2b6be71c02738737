/*
 * Compares four steps in the gallery, opening, ticking, scrolling and choosing all, between a
 * small and a large library. For each size a studio of its own is set up: the works are written to
 * disk, the app starts and signs in, and `useGallery` times the steps inside the page. The results
 * meet by their names.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { AppDatabase } from '../../main/library/AppDatabase.ts';
import { seller, signIn } from '../../tests/doubles/studioSteps.ts';
import type { Measurement } from './compareTimes.ts';
import { inStudio } from './inStudio.ts';

const few = 50;
const many = 5000;

/** What the user does in a gallery of 5,000 works, and in one of 50. */
export async function measure(): Promise<Measurement[]> {
  const small = await measureGallery(few);
  const large = await measureGallery(many);
  // Both runs answer the same four names, so each has its counterpart in `small`.
  return Object.entries(large).map(([name, time]) => ({
    name: `${name} in a gallery of ${many} works`,
    ratio: time / small[name]!,
    note: `${time.toFixed(1)} ms against ${small[name]!.toFixed(1)} ms with ${few}`,
  }));
}

const measureGallery = (count: number): Promise<Record<string, number>> =>
  inStudio(async ({ folder, backend, start }) => {
    const { id: userId } = await backend.signUp(seller);
    // Filled before the app starts, so the app finds the finished library on disk, owned by the
    // user who signs in below.
    await fillGallery(join(folder, 'app'), userId, count);
    const { page } = await start();
    await signIn(page);
    // Gives the work that follows a sign-in time to die down before the steps are timed.
    await page.waitForTimeout(5000);
    return page.evaluate(useGallery);
  });

async function fillGallery(userData: string, userId: string, count: number): Promise<void> {
  const pictures = join(userData, 'generated-images');
  await mkdir(pictures, { recursive: true });
  const database = new AppDatabase(userData);
  await database.init();
  // Three heights at one width, encoded once and then written by turns, so thousands of files need
  // only three encodings.
  const shapes = await Promise.all(
    [600, 800, 1067].map((height) =>
      sharp({ create: { width: 800, height, channels: 3, background: '#b98' } })
        .jpeg()
        .toBuffer(),
    ),
  );
  for (let index = 0; index < count; index += 1) {
    const imagePath = join(pictures, `${index}.jpg`);
    await writeFile(imagePath, shapes[index % shapes.length]!);
    await database.unsaved.addGalleryItem(userId, { imagePath, title: `作品 ${index + 1}` });
  }
  // Once after the loop; writing the database out for each of 5,000 works would make the set-up
  // very slow.
  await database.persist();
}

/** Runs in the page: the median time of each step until its picture stands. */
async function useGallery(): Promise<Record<string, number>> {
  // The timeout set within the animation frame runs after that frame's style, layout and paint
  // work, so the step's cost on the main thread is included. The helpers stand inside this
  // function because only its own source reaches the page.
  const frame = (): Promise<unknown> => new Promise((next) => requestAnimationFrame(() => setTimeout(next)));
  const find = (selector: string): HTMLElement => document.querySelector<HTMLElement>(selector)!;
  const press = (name: string): void =>
    [...document.querySelectorAll('button')].find((button) => button.textContent.trim() === name)!.click();
  // `back` and the pause of 150 ms lie outside the clock, so undoing a step doesn't count. The
  // fifth of nine sorted times is the median.
  const time = async (step: () => unknown, back: () => unknown = () => undefined): Promise<number> => {
    const times: number[] = [];
    for (let run = 0; run < 9; run += 1) {
      const start = performance.now();
      step();
      await frame();
      times.push(performance.now() - start);
      back();
      await new Promise((next) => setTimeout(next, 150));
    }
    return times.toSorted((a, b) => a - b)[4]!;
  };
  const open = (page: string) => () => find(`[data-app-page=${page}]`).click();
  open('gallery')();
  await frame();
  [...document.querySelectorAll<HTMLElement>('[role=tab]')].find((tab) => tab.textContent === '图库作品')!.click();
  await frame();
  const opening = await time(open('gallery'), open('image'));
  // The last `back` of the opening runs left the image page showing.
  open('gallery')();
  await frame();
  const list = find('section[aria-label=个人图库]');
  // No way back is needed, as each click flips the box; the nine runs alternate between ticking
  // and unticking.
  const ticking = await time(() => find('article input').click());
  const scrolling = await time(
    () => list.scrollBy(0, 500),
    () => list.scrollTo(0, 0),
  );
  // Makes sure that a work is ticked before choosing all, whatever state the clicks above left.
  if (!find('article input').matches(':checked')) find('article input').click();
  await frame();
  const choosing = await time(() => press('全选'));
  return { Opening: opening, Ticking: ticking, Scrolling: scrolling, 'Choosing all': choosing };
}
