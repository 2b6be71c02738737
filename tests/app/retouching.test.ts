/*
 * Takes a photo through the editor as a user would: erase a spot, add text, export, open it again,
 * and have a model edit it for credits. The photos are drawn here with known colours and places,
 * so results can be judged by reading pixels from the exported file or a screenshot. `find` turns
 * photo coordinates into screen coordinates for the mouse, and `findDark` measures where a dark
 * spot really appears. The steps build on each other, which is why they form one long test.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright';
import sharp, { type Sharp } from 'sharp';
import { expect, test } from 'vitest';
import { shareApp } from '../doubles/shareApp.ts';
import { chooseFiles, readWallet, seller, signUp } from '../doubles/studioSteps.ts';

const shared = shareApp();

type Point = [number, number];

const size = { width: 800, height: 600 };
const spot = { left: 380, top: 290, width: 40, height: 20 };
const title = { left: 100, top: 100, width: 200, height: 80 };

/** So large that the editor shows it smaller. */
const largeSize = { width: 2000, height: 1500 };
/**
 * Its middle is (1000, 750), the middle of the large photo, where the pointer rests while zooming.
 */
const smallSpot = { left: 990, top: 740, width: 20, height: 20 };

/** A light picture with a dark spot. */
async function makePhoto(file: string, photoSize = size, { left, top, width, height } = spot): Promise<string> {
  // As grey values the spot is 34 and the picture around it 221, far enough apart for the limits
  // used below.
  const input = { create: { width, height, channels: 3, background: '#222' } } as const;
  await sharp({ create: { ...photoSize, channels: 3, background: '#ddd' } })
    .composite([{ input, left, top }])
    .toFile(file);
  return file;
}

async function readDarkest(file: string, area: typeof spot): Promise<number> {
  // One channel without a file header leaves one byte per pixel, from 0 for black to 255 for
  // white.
  const cutOut = await sharp(file).extract(area).greyscale().raw().toBuffer();
  return Math.min(...cutOut);
}

/** Where a point of the open photo is on the screen. */
async function find(page: Page, x: number, y: number, { width, height } = size): Promise<Point> {
  const picture = page.getByRole('application', { name: '图片修复画布' }).locator('canvas').last();
  const box = (await picture.boundingBox())!;
  // Scales by the size shown and adds the canvas's corner: if an 800 wide photo is shown 400 wide
  // from x = 100, its point 380 lies at 100 + 190 = 290.
  return [box.x + (x * box.width) / width, box.y + (y * box.height) / height];
}

/** The first dark pixel of a line on the screen, and the first behind the last. */
async function findDark(screen: Sharp, line: typeof spot): Promise<Point> {
  // The line is one pixel wide or high, so an index in the bytes is a distance along it.
  const pixels = await screen.clone().extract(line).raw().toBuffer();
  // Without any dark pixel this gives [-1, 0], which no expected place comes near.
  return [pixels.findIndex((grey) => grey < 128), pixels.findLastIndex((grey) => grey < 128) + 1];
}

test(
  'a retouched photo is exported, opened again with its layers, and edited by a model for its price',
  { timeout: 300_000 },
  async () => {
    const { backend, folder } = shared;
    const page = await shared.open();
    const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
    await signUp(page);
    await button('无限画布').click();
    await page.getByRole('tab', { name: 'AI修图' }).click();
    await chooseFiles(page, button('从图片创建'), [await makePhoto(join(folder, 'cup.png'))]);

    await button('工具').click();
    await button(/^智能橡皮/).click();
    // The stroke runs from x = 370 to 430 at half the spot's height, so it covers the spot's 380
    // to 420 with some to spare.
    await page.mouse.move(...(await find(page, 370, 300)));
    await page.mouse.down();
    await page.mouse.move(...(await find(page, 430, 300)), { steps: 8 });
    await page.mouse.up();
    // Undo becomes available once the erasing has taken effect; going on earlier could export the
    // old picture.
    await expect.poll(() => button(/^撤销/).isEnabled()).toBe(true);

    await button(/^添加文字/).click();
    await page.mouse.click(...(await find(page, title.left, title.top)));
    await page.getByLabel('文字内容').fill('暖到黄昏');
    await button('保存').click();

    await button('导出').click();
    await button('导出文件').click();
    await button('选择此文件夹').click();
    await page.getByRole('dialog', { name: '导出修复图片' }).waitFor({ state: 'hidden' });
    const exports = join(folder, 'home/Documents/Tovira导出');
    const [exportedName] = (await readdir(exports)).filter((name) => name.endsWith('.png'));
    const exported = join(exports, exportedName!);
    expect(await sharp(exported).metadata()).toMatchObject(size);
    // The spot was 34 before; above 200 even its darkest pixel has taken on the light
    // surroundings.
    expect(await readDarkest(exported, spot)).toBeGreaterThan(200);
    expect(await readDarkest(exported, title)).toBeLessThan(100);

    await button('返回').click();
    await button(/^继续编辑/).click();
    await button('工具').click();
    await button(/^添加文字/).click();
    // A click a little inside the text finds it as a layer and offers its words again; had it been
    // merged into the picture, the field would not hold them.
    await page.mouse.click(...(await find(page, title.left + 20, title.top + 20)));
    await expect.poll(() => page.getByLabel('文字内容').inputValue()).toBe('暖到黄昏');

    await page.getByText('整个画布', { exact: true }).click();
    await page.getByLabel('整体修改要求').fill('换成清晨的木桌');
    await button('获取报价并生成').click();
    const question = await page.getByRole('dialog', { name: '确认画布 AI 修图' }).innerText();
    // The price is read from the question itself, so the test holds whatever the model costs.
    const cost = Number(/(\d+) 积分/.exec(question)?.[1]);
    await button('确认并生成').click();
    await button('加入画布').click();
    await page.getByLabel('当前选中元素信息').getByText(/^AI/).waitFor();
    // The seller has paid exactly the price that was shown, and no credits stay reserved.
    expect(await readWallet(await backend.signIn(seller))).toMatchObject({ totalUsedPoints: cost, reservedPoints: 0 });

    // Enlarged, a photo lies to the pixel where the pointer finds it.
    await button('返回').click();
    await chooseFiles(page, button('从图片创建'), [await makePhoto(join(folder, 'large.png'), largeSize, smallSpot)]);
    await page.getByText('2000 × 1500px').waitFor();
    await page.mouse.move(...(await find(page, 1000, 750, largeSize)));
    // The pointer stays on the middle of the spot, so that the spot remains in view while the
    // photo grows.
    for (let turn = 0; turn < 40; turn += 1) await page.mouse.wheel(0, -100);
    await page.getByText('800%').waitFor();
    const [left, top] = (await find(page, smallSpot.left, smallSpot.top, largeSize)).map(Math.round) as Point;
    // The spot's right edge is at 990 + 20 = 1010, so this is its expected length on the screen.
    const length = Math.round((await find(page, 1010, 760, largeSize))[0]) - left;
    const isNear = (edge: number, expected: number): boolean => Math.abs(edge - expected) <= 1;
    // Repeated with a fresh screenshot each time, as the canvas may still be drawing.
    await expect
      .poll(async () => {
        const screen = sharp(await page.screenshot()).greyscale();
        // The line begins 50 pixels before the spot and ends 50 after it. For a length of 160,
        // dark should start at 50 and end at 210, give or take one pixel.
        const across = await findDark(screen, { left: left - 50, top: top + 60, width: length + 100, height: 1 });
        const down = await findDark(screen, { left: left + 60, top: top - 50, width: 1, height: length + 100 });
        return [across, down].every(([start, end]) => isNear(start, 50) && isNear(end, 50 + length));
      })
      .toBe(true);
  },
);
