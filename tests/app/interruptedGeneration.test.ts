import { expect, test } from 'vitest';
import { shareApp } from '../doubles/shareApp.ts';
import { importPhoto, readWallet, seller, signIn, signUp } from '../doubles/studioSteps.ts';

const shared = shareApp({ pace: 0.2 });

test(
  'pictures under way at the death of the app are in the next history, paid once',
  { timeout: 300_000 },
  async () => {
    let page = await shared.open();
    await signUp(page);
    await importPhoto(page);
    const user = await shared.backend.signIn(seller);

    await page.getByRole('button', { name: /^场景图/ }).click();
    await page.getByRole('button', { name: /^张数/ }).click();
    await page.getByRole('option', { name: '4张' }).click();
    await page.getByRole('button', { name: /^生成（4张）/ }).click();
    const confirm = page.getByRole('button', { name: /^确认生成/ });
    const cost = Number(/(\d+)/.exec(await confirm.innerText())?.[1]);
    await confirm.click();
    await expect
      .poll(async () => {
        const { reservedPoints, totalUsedPoints } = await readWallet(user);
        return reservedPoints + totalUsedPoints; // on a busy machine the pictures may be done already
      })
      .toBeGreaterThan(0);
    await shared.kill();

    page = await shared.open();
    await signIn(page);
    await page.getByRole('button', { name: '个人中心' }).first().click();
    await page.getByText('共 4 条记录').waitFor();
    expect(await readWallet(user)).toMatchObject({ totalUsedPoints: cost, reservedPoints: 0 });
  },
);
