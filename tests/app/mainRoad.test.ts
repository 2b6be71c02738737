/*
 * Goes through the app as a user would: sign up, import a photo, generate two pictures, look at
 * one, export it, quit and come back. Both starts use the same folder, so the second one can show
 * only what the first has stored there. `app` holds the latest start, which the last hook ends if
 * the test broke off.
 */
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startApp, type RunningApp } from '../doubles/startApp.ts';
import { confirmQuit, importPhoto, signIn, signUp } from '../doubles/studioSteps.ts';

let folder: string;
let app: RunningApp;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tovira-road-'));
});
afterAll(async () => {
  // The type promises an app, but nothing is assigned when the first start fails, hence the `?.`.
  app?.process.kill('SIGTERM');
  await app?.ended;
  await rm(folder, { recursive: true, force: true });
});

const open = (): Promise<RunningApp> => startApp({ folder, env: { STANDIN_PACE: '0.5' } });
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name });
const results = (page: Page) => page.getByRole('article');

/**
 * Orders the close, answers the question that follows and waits for the exit. The next start must
 * not come before `ended`, or two apps would work in the same folder.
 */
async function quit({ page, ended }: RunningApp): Promise<void> {
  void page.close({ runBeforeUnload: true }).catch(() => undefined); // what the window's own button does
  await confirmQuit(page);
  expect(await ended).toBe(0);
}

test('from a product photo to an exported picture, and back the next day', { timeout: 300_000 }, async () => {
  app = await open();
  const { page } = app;
  await signUp(page);
  await importPhoto(page);

  await button(page, /^场景图/).click();
  await button(page, /^模型/).click();
  await page.getByRole('option', { name: /GPT Image 2/ }).click();
  await button(page, /^比例/).click();
  await page.getByRole('option', { name: /4:5/ }).click();
  await button(page, /^张数/).click();
  await page.getByRole('option', { name: '2张' }).click();
  await button(page, /^生成（2张）/).click();
  // Read before the click, while the button still shows the price. The amount is compared later
  // with what the page says was used.
  const cost = Number(/(\d+)/.exec(await button(page, /^确认生成/).innerText())?.[1]);
  await button(page, /^确认生成/).click();
  await page.getByText('正在生成队列第 1 项').waitFor();
  await page.getByText('2 张商拍图已生成').waitFor();
  expect(await results(page).count()).toBe(2);
  await page.getByText(`已用 ${cost}积分`).waitFor();

  await results(page).first().getByRole('button').first().click();
  await page.getByRole('dialog', { name: /图片预览/ }).waitFor();
  await page.keyboard.press('Escape');

  await results(page).first().hover();
  await results(page).first().getByRole('button', { name: '导出' }).click();
  await page
    .getByText(/已保存|已导出/)
    .first()
    .waitFor();
  const exportFolder = join(folder, 'home', 'Documents', 'Tovira导出');
  // Exactly one file may lie there: the first name is taken out and the rest has to be empty. With
  // no file at all, `exported` is undefined and `join` throws, so the test fails then too.
  const [exported, ...others] = await readdir(exportFolder);
  expect(others).toEqual([]);
  const { width, height } = await sharp(await readFile(join(exportFolder, exported!))).metadata();
  // Compares to two decimals, a difference below 0.005. A picture of 1024 × 1280 gives 0.8 and
  // passes, while 1024 × 1536 gives 0.67 and fails.
  expect(width / height).toBeCloseTo(4 / 5);

  await quit(app);
  app = await open();
  await signIn(app.page); // without a keychain nothing remembers the session
  await app.page.getByText('2 张商拍图已生成').waitFor();
  await app.page.getByText('已上传 1 个独立商品').waitFor();
  expect(await results(app.page).count()).toBe(2);
});
