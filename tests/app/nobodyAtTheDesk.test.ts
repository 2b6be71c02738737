/*
 * Queues six orders and lets four troubles happen, each while one order is held at the backend,
 * then checks that all six are made and paid once. A round waits for a reservation, causes the
 * trouble, lets the held order go and holds the next.
 */
import { expect, test } from 'vitest';
import { shareApp } from '../doubles/shareApp.ts';
import { importPhoto, readWallet, seller, signIn, signUp } from '../doubles/studioSteps.ts';

const shared = shareApp({ pace: 0.2 });
const orders = '/api/generation/image-jobs';

/** What goes wrong in the night, one after the other, each while something is being made. */
const troubles = [
  async () => shared.backend.control.rule({ match: { path: `${orders}/*` }, times: 3, action: { drop: 'before' } }),
  async () => shared.backend.control.rule({ match: { path: orders }, times: 3, action: { status: 503 } }),
  async () => {
    // The refusal has to be in place before the access token ends, as that is what makes the app
    // ask for a new one.
    shared.backend.control.rule({ match: { path: '/api/auth/refresh' }, action: { status: 503 } });
    shared.backend.control.token({ user: seller, end: 'access' });
  },
  async () => {
    // From here on the test's `page` is dead. The steps that follow read only the wallet, so they
    // do not notice.
    await shared.kill();
    await signIn(await shared.open());
  },
];

test('what is queued in the evening is there in the morning, and paid once', { timeout: 300_000 }, async () => {
  const page = await shared.open();
  await signUp(page);
  await importPhoto(page);
  const read = async () => readWallet(await shared.backend.signIn(seller));
  const wishes = ['木桌上', '窗边', '窗边', '雪地里', '书架上', '阳台上'];
  let cost = 0;
  shared.backend.control.job({ next: { hold: true } });
  for (const wish of wishes) {
    await page.getByRole('textbox', { name: /描述/ }).fill(wish);
    // While it generates, the button moves.
    await page.getByRole('button', { name: /生成（1张）/ }).dispatchEvent('click');
    const confirm = page.getByRole('button', { name: /^确认生成/ });
    cost += Number(/(\d+)/.exec(await confirm.innerText())?.[1]);
    await confirm.click();
  }
  for (const [index, trouble] of troubles.entries()) {
    // With six orders at 10 each, 10 reserved means that exactly one is under way.
    await expect.poll(async () => (await read()).reservedPoints).toBe(cost / wishes.length);
    await trouble();
    shared.backend.control.release();
    // Follows the release at once, so that the next order is caught. If it ran through, the next
    // trouble might find nothing in the making.
    shared.backend.control.job({ next: { hold: true } });
    // The bound rises with the round: more than 0 after the first trouble, and more than three
    // sixths, so at least four orders, after the fourth.
    await expect.poll(async () => (await read()).totalUsedPoints).toBeGreaterThan((index * cost) / wishes.length);
  }
  shared.backend.control.release();
  await expect.poll(async () => (await read()).totalUsedPoints).toBe(cost);
  expect((await read()).reservedPoints).toBe(0);
});
