/*
 * Kills the app when four of a workflow's ten pictures are there, starts it again in the same
 * folder and checks that the other six follow. At the end the wallet must show exactly the price
 * announced before the run, with nothing left reserved. Pictures are counted on the production
 * board and again in the workflow's summary.
 */
import { join } from 'node:path';
import type { Locator, Page } from 'playwright';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { shareApp } from '../doubles/shareApp.ts';
import { chooseFiles, photo, readWallet, seller, signIn, signUp } from '../doubles/studioSteps.ts';

const shared = shareApp();

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });
const tab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true });
const boardResults = (page: Page) => page.getByRole('table').getByRole('img', { name: /结果/ });

/** The pictures themselves are there, not only their places. */
async function expectPictures(images: Locator, count: number): Promise<void> {
  // A picture that has not loaded, or whose file is broken, has a natural width of 0 and is not
  // counted, although its element exists.
  const countLoaded = () =>
    images.evaluateAll((elements) => elements.filter((image) => (image as HTMLImageElement).naturalWidth > 0).length);
  await expect.poll(countLoaded).toBe(count);
}

test(
  'a workflow goes on after the death of the app, and each of its pictures is paid once',
  { timeout: 300_000 },
  async () => {
    const { backend, folder } = shared;
    const secondPhoto = join(folder, 'thermos-bottle-mirrored.jpg');
    // Mirroring gives the second photo other content than the first, so the app has two different
    // pictures to take in.
    await sharp(photo).flop().toFile(secondPhoto);

    let page = await shared.open();
    await signUp(page);
    await button(page, '无限画布').click();
    await tab(page, '无限画布').click();
    await button(page, /^快速上架/).click();
    await chooseFiles(page, button(page, '添加图片'), [photo, secondPhoto]);
    await page.getByText('加入 2 张有效图片').waitFor();

    await page.getByText('运行范围').click();
    await button(page, '全部运行').click();
    const question = await page.getByRole('dialog', { name: '确认运行工作流' }).innerText();
    // If the question names no price, this becomes NaN and the last comparison fails.
    const cost = Number(/预计 (\d+) 积分/.exec(question)?.[1]);
    // Settles the fate of ten jobs in advance: 0 to 3 run through and 4 to 9 are held. The board
    // therefore stops at four pictures, which is the moment for the kill.
    for (let job = 0; job < 10; job += 1) backend.control.job({ next: { hold: job >= 4 } });
    await button(page, '确认运行').click();
    await tab(page, '生产看板').click();
    await expectPictures(boardResults(page), 4);
    await shared.kill();
    backend.control.reset();
    backend.control.release();

    page = await shared.open();
    await signIn(page);
    await button(page, '无限画布').click();
    await tab(page, '无限画布').click();
    await tab(page, '生产看板').click();
    // `nth(1)` is the second match, so this waits until both photos have their five steps done: 2
    // × 5 gives the ten pictures expected next.
    await page.getByText('5/5 · 已完成').nth(1).waitFor();
    await expectPictures(boardResults(page), 10);
    await tab(page, '工作流').click();
    await expectPictures(page.getByRole('img', { name: /^汇总结果/ }), 5);
    expect(await readWallet(await backend.signIn(seller))).toMatchObject({ totalUsedPoints: cost, reservedPoints: 0 });
  },
);
