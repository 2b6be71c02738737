import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startApp, type RunningApp } from '../doubles/startApp.ts';
import { startStandIn, type StandIn } from '../doubles/startStandIn.ts';
import { importPhoto, signIn, signUp } from '../doubles/studioSteps.ts';

let folder: string;
let backend: StandIn;
let app: RunningApp;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tovira-interrupted-'));
  backend = await startStandIn({ pace: 0.2 });
});
afterAll(async () => {
  app?.process.kill('SIGTERM');
  await app?.ended;
  await backend?.stop();
  await rm(folder, { recursive: true, force: true });
});

async function open(): Promise<Page> {
  app = await startApp({ folder, backendUrl: backend.url });
  return app.page;
}

test(
  'pictures under way at the death of the app are in the next history, paid once',
  { timeout: 300_000 },
  async () => {
    let page = await open();
    await signUp(page);
    await importPhoto(page);
    const user = await backend.signIn('暮野家居');
    const readWallet = async () => (await user.send('GET', '/api/wallet')).body.wallet;

    await page.getByRole('button', { name: /^场景图/ }).click();
    await page.getByRole('button', { name: /^张数/ }).click();
    await page.getByRole('option', { name: '4张' }).click();
    await page.getByRole('button', { name: /^生成（4张）/ }).click();
    const confirm = page.getByRole('button', { name: /^确认生成/ });
    const cost = Number(/(\d+)/.exec(await confirm.innerText())?.[1]);
    await confirm.click();
    await expect
      .poll(async () => {
        const { reservedPoints, totalUsedPoints } = await readWallet();
        return reservedPoints + totalUsedPoints; // on a busy machine the pictures may be done already
      })
      .toBeGreaterThan(0);
    await app.kill();

    page = await open();
    await signIn(page);
    await page.getByRole('button', { name: '个人中心' }).first().click();
    await page.getByText('共 4 条记录').waitFor();
    expect(await readWallet()).toMatchObject({ totalUsedPoints: cost, reservedPoints: 0 });
  },
);
