import { join } from 'node:path';
import type { Page } from 'playwright';

const photo = join(import.meta.dirname, '../fixtures/thermos-bottle.jpg');

/** What people do first, in the page of the running app. */
export async function signIn(page: Page): Promise<void> {
  await page.locator('input[autocomplete=username]').fill('暮野家居');
  await page.locator('input[type=password]').fill('secret-1');
  await page.keyboard.press('Enter');
}

export async function signUp(page: Page): Promise<void> {
  await page.getByText('创建账号').click();
  await signIn(page);
}

export async function importPhoto(page: Page): Promise<void> {
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: '添加图片' }).last().click();
  await (await chooser).setFiles(photo);
  await page.getByText('已上传 1 个独立商品').waitFor();
}
