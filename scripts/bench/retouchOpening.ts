// How long a project of the largest photo takes to open, beside decoding that photo once.
import { join } from 'node:path';
import type { Page } from 'playwright';
import sharp from 'sharp';
import { chooseFiles, signUp } from '../../tests/doubles/studioSteps.ts';
import { compareTimes, measureTime, type Measurement } from './compareTimes.ts';
import { inStudio } from './inStudio.ts';

const photo = { width: 8192, height: 3906 };
const runs = 5;

export const measure = (): Promise<Measurement[]> =>
  inStudio(async ({ folder, start }) => {
    const { page } = await start();
    const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
    const file = join(folder, 'photo.jpg');
    await drawPhoto(file);
    await signUp(page);
    await button('无限画布').click();
    await page.getByRole('tab', { name: 'AI修图' }).click();
    await chooseFiles(page, button('从图片创建'), [file]);
    await button('保存').click();

    // By turns, as both suffer from what else the machine does.
    let [opening, decoding] = [0, 0];
    for (let run = 0; run < runs; run += 1) {
      await button('返回').click();
      await button(/^继续编辑/).waitFor();
      decoding += (await measureTime(() => decodePhoto(page), 1)) / runs;
      opening += (await page.evaluate(openProject)) / runs;
    }
    return [compareTimes('Opening the project of a 32-megapixel photo', opening, decoding, 'decoding the photo')];
  });

/** With about as much detail as a photo has. */
async function drawPhoto(file: string): Promise<void> {
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  await sharp({ create: { ...photo, channels: 3, background: '#888', noise } })
    .blur(1.5)
    .jpeg({ quality: 90 })
    .toFile(file);
}

/** From the click on its card until the editor takes edits and has drawn the picture. */
async function openProject(): Promise<number> {
  const nextFrame = () => new Promise(requestAnimationFrame);
  const start = performance.now();
  document.querySelector<HTMLElement>('[aria-label^="继续编辑"]')!.click();
  while (!document.querySelector('[aria-label="保存"]:enabled, button[title="保存 Ctrl+S"]:enabled')) await nextFrame();
  await nextFrame();
  await nextFrame();
  return performance.now() - start;
}

const decodePhoto = (page: Page): Promise<void> =>
  page.evaluate(async () => {
    const [project] = await window.lensmora.listCanvasProjects();
    const { bytes } = await window.lensmora.readLocalImageForCanvas(project!.repairSource!.imagePath);
    const picture = await createImageBitmap(new Blob([bytes as BlobPart]));
    picture.close();
  });
