/*
 * Kills the app in the middle of three equal orders of four pictures and checks that the next
 * start completes them and that each is paid once. The kill has to wait for three signs: one order
 * paid, one reserved, and all three in the database, which readStoredQueue reads from a copy while
 * the app runs.
 */
import { cp, mkdtemp } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { AppDatabase } from '../../main/library/AppDatabase.ts';
import { shareApp } from '../doubles/shareApp.ts';
import { importPhoto, readWallet, seller, signIn, signUp } from '../doubles/studioSteps.ts';

const shared = shareApp({ pace: 0.2 });

/** The orders that the next start would find. */
async function readStoredQueue(userId: string): Promise<unknown[]> {
  const copy = await mkdtemp(join(shared.folder, 'copy-'));
  // The copy keeps its file name, because AppDatabase is given only the folder.
  await cp(join(shared.folder, 'app/lensmora.sqlite'), join(copy, 'lensmora.sqlite'));
  const library = new AppDatabase(copy);
  await library.init();
  const snapshot = library.getGenerationWorkspaceSnapshot(userId);
  return snapshot ? JSON.parse(snapshot).image.queue : [];
}

test(
  'of three equal wishes at the death of the app each has its own pictures after the next start, paid once',
  { timeout: 300_000 },
  async () => {
    let page = await shared.open();
    await signUp(page);
    await importPhoto(page);
    const user = await shared.backend.signIn(seller);

    await page.getByRole('button', { name: /^场景图/ }).click();
    await page.getByRole('button', { name: /^张数/ }).click();
    await page.getByRole('option', { name: '4张' }).click();
    let cost = 0;
    for (const hold of [false, true, false]) {
      // Only the second order is held: the first completes, the second is under way at the kill,
      // and the third still waits.
      shared.backend.control.job({ next: { hold } });
      // While it generates, the button moves.
      await page.getByRole('button', { name: /生成（4张）/ }).dispatchEvent('click');
      const confirm = page.getByRole('button', { name: /^确认生成/ });
      // Adds up the prices on the button. Three orders at 40 would make 120, so a third, 40, has
      // to be used and another 40 reserved before the kill. A button without a number gives NaN
      // and fails the comparisons below.
      cost += Number(/(\d+)/.exec(await confirm.innerText())?.[1]);
      await confirm.click();
    }
    await expect.poll(async () => (await readWallet(user)).totalUsedPoints, { timeout: 30_000 }).toBe(cost / 3);
    await expect.poll(async () => (await readWallet(user)).reservedPoints).toBe(cost / 3);
    await expect.poll(() => readStoredQueue(user.id)).toHaveLength(3); // the last click was stored too
    await shared.kill();
    // Let go only now, so the held order can finish while no app is there to receive it.
    shared.backend.control.release();

    page = await shared.open();
    await signIn(page);
    await page.getByRole('button', { name: '个人中心' }).first().click();
    await page.getByText('共 12 条记录').waitFor();
    expect(await readWallet(user)).toMatchObject({ totalUsedPoints: cost, reservedPoints: 0 });
  },
);
