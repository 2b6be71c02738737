import { join } from 'node:path';
import type { Locator, Page } from 'playwright';
import type { StandInUser } from './startStandIn.ts';

export const photo = join(import.meta.dirname, '../fixtures/thermos-bottle.jpg');
export const seller = '暮野家居';

/** What people do first, in the page of the running app. */
export async function signIn(page: Page): Promise<void> {
  await page.locator('input[autocomplete=username]').fill(seller);
  await page.locator('input[type=password]').fill('secret-1');
  await page.keyboard.press('Enter');
}

export async function signUp(page: Page): Promise<void> {
  await page.getByText('创建账号').click();
  await signIn(page);
}

export async function chooseFiles(page: Page, opener: Locator, files: string[]): Promise<void> {
  const chooser = page.waitForEvent('filechooser');
  await opener.click();
  await (await chooser).setFiles(files);
}

export async function importPhoto(page: Page): Promise<void> {
  await chooseFiles(page, page.getByRole('button', { name: '添加图片' }).last(), [photo]);
  await page.getByText('已上传 1 个独立商品').waitFor();
}

/** What the backend has taken from the seller so far. */
export async function readWallet({ send }: StandInUser): Promise<{ reservedPoints: number; totalUsedPoints: number }> {
  return (await send('GET', '/api/wallet')).body.wallet;
}

/** Says yes to leaving the app. Its window may be gone before the click has been reported. */
export async function confirmQuit(page: Page): Promise<void> {
  await page
    .getByRole('button', { name: '退出软件' })
    .click()
    .catch(() => undefined);
}
