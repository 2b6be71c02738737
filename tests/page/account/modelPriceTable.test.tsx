/*
 * Checks the price table against two kinds of poor answers: reads that fail, and catalogue entries
 * that are incomplete. The first test renders it inside a loaded page, whose store already holds
 * prices; the second renders it without a page, so its rows come from the stubbed bridge and the
 * built-in definitions.
 */
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { ModelPriceTable } from '../../../renderer/account/recharge/ModelPriceTable.tsx';
import { PageReference } from '../../../renderer/page/usePage.ts';
import {
  type DomesticImageModelDefinition,
  domesticImageModelDefinitions,
} from '../../../shared/domesticImageModels.ts';
import { openTestPage } from '../../doubles/openTestPage.ts';

test('prices that the page knows stay when they can’t be read again', async () => {
  const { page } = openTestPage();
  // The page must have its catalogue before the table is drawn, or there would be no known price
  // to keep.
  await vi.waitUntil(() => page.store.get().managedImageModels.length > 0);
  const isRead = vi.fn<() => void>();
  const fail = (): Promise<never> => {
    isRead();
    return Promise.reject(new Error('无法连接服务器'));
  };
  vi.stubGlobal('lensmora', {
    listManagedImageModels: fail,
    listDomesticImageModels: fail,
    listManagedVideoModels: fail,
  });
  const screen = await render(
    <PageReference value={page}>
      <ModelPriceTable />
    </PageReference>,
  );
  // Looking for the price before the three reads were refused would prove nothing, as the old
  // price would still stand there.
  await vi.waitUntil(() => isRead.mock.calls.length === 3);
  await expect.element(screen.getByText('标准 8积分 / 张')).toBeVisible();
  vi.unstubAllGlobals();
});

test('every model of the catalogue has its price, also one that is new to the app or told in part', async () => {
  const sizes = { sizePresets: [{ id: '1k', label: '1K' }], pointsBySize: { '1k': 5 } };
  const [{ id, provider, name }] = domesticImageModelDefinitions as [DomesticImageModelDefinition];
  vi.stubGlobal('lensmora', {
    listManagedImageModels: async () => [],
    // The first entry has no name, so the one expected in its row comes from the built-in
    // definition. The second has an unknown id and brings its own name. The third has neither
    // sizes nor points and must not keep the others from being drawn.
    listDomesticImageModels: async () => [
      { id, provider, ...sizes },
      { id: 'new', name: '新模型', ...sizes },
      { id: 'odd' },
    ],
    listManagedVideoModels: async () => [],
  });
  const screen = await render(<ModelPriceTable />);
  await expect.element(screen.getByRole('listitem').first()).toHaveTextContent(new RegExp(`^${name}.*1K 5积分 / 张$`));
  await expect.element(screen.getByRole('listitem').nth(1)).toHaveTextContent(/^新模型.*1K 5积分 \/ 张$/);
  vi.unstubAllGlobals();
});
