/*
 * Exercises the personal centre with its works, their details and the ledger of credits.
 * openCenter builds a page over a scripted bridge, waits for its history and renders the screen;
 * tests replace single bridge calls to record what was asked or to change an answer midway. The
 * page object is shared with whatever else is rendered, so a dialog drawn separately shows what
 * was opened in the centre.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { PersonalCenterScreen } from '../../../renderer/account/personal-center/PersonalCenterScreen.tsx';
import { AppDialogs } from '../../../renderer/app-shell/AppDialogs.tsx';
import { omitPrompts } from '../../../main/library/jobPrompts.ts';
import { PageReference } from '../../../renderer/page/usePage.ts';
import type { ProductShotRequest } from '../../../shared/records/generation.ts';
import type { WalletTransactionPage } from '../../../shared/records/wallet.ts';
import { createJob, openTestPage } from '../../doubles/openTestPage.ts';

afterEach(() => void vi.unstubAllGlobals());

const request = { presetIds: ['scene'], providerId: 'tovira-cloud', modelId: 'gpt-image-2' } as ProductShotRequest;

/**
 * Each id becomes one finished job, and `deleted` collects the ids whose deletion succeeded. The
 * script is spread last, so a test can replace the history or the deletion as well. The bridge is
 * also stubbed as the global one, which must happen before the screen is rendered.
 */
async function openCenter(jobIds: string[], script: Parameters<typeof openTestPage>[0] = {}) {
  const deleted: string[] = [];
  const opened = openTestPage({
    listHistory: async () => jobIds.map((id) => createJob(request, { id })),
    deleteHistoryResult: async ({ jobId }) => {
      // The job named `stuck` fails before it is recorded, so it never appears in `deleted`.
      if (jobId === 'stuck') throw new Error('文件正在使用');
      deleted.push(jobId);
      return { removed: true } as never;
    },
    ...script,
  });
  vi.stubGlobal('lensmora', opened.bridge.api);
  await vi.waitUntil(() => opened.page.store.get().historyJobs.length === jobIds.length);
  const screen = await render(
    <PageReference value={opened.page}>
      <PersonalCenterScreen />
    </PageReference>,
  );
  return { ...opened, screen, deleted };
}

test('works are found by their job, and chosen ones go to the bin together', async () => {
  const { screen, deleted } = await openCenter(['one', 'two', 'stuck']);
  // Capitals find the job `two`, so the search ignores case. Emptying the field afterwards brings
  // all three works back for the choosing.
  await screen.getByRole('textbox', { name: '搜索作品名称或 ID' }).fill('TWO');
  await expect.element(screen.getByText('共 1 条记录')).toBeVisible();
  await screen.getByRole('textbox', { name: '搜索作品名称或 ID' }).fill('');
  await screen.getByRole('button', { name: '选择', exact: true }).click();
  await screen.getByRole('checkbox', { name: /^选择/ }).first().click();
  await expect.element(screen.getByText('已选择 1 张')).toBeVisible();
  await screen.getByRole('button', { name: '全选当前页' }).click();
  await screen.getByRole('button', { name: '批量删除' }).click();
  await screen.getByRole('button', { name: '移入回收站' }).click();
  // Three works are chosen and `stuck` is refused, which leaves two deletions to wait for.
  await vi.waitUntil(() => deleted.length === 2);
  // What could not be deleted stays chosen for another try.
  await expect.element(screen.getByRole('group', { name: '批量管理操作' })).toBeVisible();
});

test('the list of works has no prompts; a work that is looked at has its own', async () => {
  const asked: string[] = [];
  const jobs = ['one', 'two'].map((id) => {
    const job = createJob(request, { id, promptSnapshots: { scene: `木桌上的${id}` } });
    // The prompt is written into the snapshots and into each result, and it names its job, so the
    // text on the screen tells whose prompt it is.
    return { ...job, results: job.results.map((result) => ({ ...result, promptUsed: `木桌上的${id}` })) };
  });
  const listed = jobs.map(omitPrompts);
  const { screen, page } = await openCenter(['one', 'two'], {
    listHistory: async (contents) => {
      // The argument is either an object that names one job or a flag. A set flag gets the list
      // without prompts, an unset one the full jobs, and only reads of a single job are recorded.
      if (typeof contents !== 'object') return contents ? listed : jobs;
      asked.push(contents.jobId);
      return jobs.filter(({ id }) => id === contents.jobId);
    },
  });
  // The dialogs are a second render over the same page, so the picture opened in the centre
  // appears here and has to be looked for in `preview`.
  const preview = await render(
    <PageReference value={page}>
      <AppDialogs />
    </PageReference>,
  );
  await screen.getByText('已完成').first().click();
  const detail = screen.getByRole('complementary', { name: '作品详情' });
  await expect.element(detail).toHaveTextContent('实际发送提示词木桌上的');
  // One read is enough for the opened work. Its id is taken from this record below, so the test
  // doesn't depend on which of the two is listed first.
  expect(asked).toHaveLength(1);
  await detail.getByRole('button', { name: '查看原图' }).click();
  const facts = preview.getByRole('complementary', { name: '图片生成信息' });
  await expect.element(facts).toHaveTextContent(`木桌上的${asked[0]}`);
});

test('filters and chosen works stay while another part of the centre is looked at', async () => {
  const { screen } = await openCenter(['one', 'two']);
  // A locator is resolved at each use, so these find the new elements after the works have left
  // the page and come back.
  const works = screen.getByRole('group', { name: '批量管理操作' });
  const search = screen.getByRole('textbox', { name: '搜索作品名称或 ID' });
  await search.fill('two');
  await screen.getByRole('button', { name: '选择', exact: true }).click();
  // The search has narrowed the page to one work, hence 1 chosen below and not 2.
  await screen.getByRole('button', { name: '全选当前页' }).click();
  const tab = (name: string) => screen.getByRole('tab', { name });
  const page = (name: string | RegExp) => screen.getByRole('button', { name });
  // Each pair is a way out and the way back: first by the tabs, then by the sections of the
  // centre.
  for (const [elsewhere, wayBack] of [
    [tab('积分流水'), tab('作品')],
    [page(/^回收站/), page('账户概览')],
  ] as const) {
    await elsewhere.click();
    await expect.element(works).not.toBeInTheDocument();
    await wayBack.click();
    await expect.element(works).toHaveTextContent('已选择 1 张');
    await expect.element(search).toHaveValue('two');
  }
});

test('a day can be typed in the ledger, digit by digit', async () => {
  const asked: (string | undefined)[] = [];
  const { screen } = await openCenter([], {
    listWalletTransactionPage: async ({ date }) => {
      asked.push(date);
      // The answer is held back a little, so typing can go on while the ledger still waits for an
      // earlier day.
      await new Promise((resolve) => setTimeout(resolve, 50));
      return { items: [], total: 0, page: 1, totalPages: 1 } as unknown as WalletTransactionPage;
    },
  });
  await screen.getByRole('tab', { name: '积分流水' }).click();
  const field = screen.getByLabelText('流水日期');
  // A click near the left edge puts the cursor in the first part of the date, the month. The keys
  // then fill 12, 23 and 2026 in turn.
  await field.click({ position: { x: 14, y: 16 } });
  await userEvent.keyboard('12232026');
  await expect.element(field).toHaveValue('2026-12-23');
  await expect.element(field).toHaveFocus();
  expect(asked.at(-1)).toBe('2026-12-23');
  // While the year is typed, the field passes through values such as 0002-12-23. Dates in this
  // form compare as text in the order of time, so anything below 1900 is such a half-typed year
  // and must not be asked for.
  expect(asked.filter((date) => date && date < '1900')).toEqual([]);
});

test('what was paid meanwhile stands in the ledger to which the user returns', async () => {
  const transactionPage = { items: [], total: 1, page: 1, totalPages: 1 } as unknown as WalletTransactionPage;
  // Copied at each read, so the total changed below reaches the ledger only if it asks again.
  const { screen } = await openCenter([], { listWalletTransactionPage: async () => ({ ...transactionPage }) });
  await screen.getByRole('tab', { name: '积分流水' }).click();
  await expect.element(screen.getByText('共 1 条')).toBeVisible();
  const parts = screen.getByRole('navigation', { name: '个人中心' });
  await parts.getByRole('button', { name: '充值积分' }).click();
  // Changed while the recharge section is open, as a payment would do. Returning must show 2 in
  // place of the 1 read before.
  transactionPage.total = 2;
  await parts.getByRole('button', { name: '账户概览' }).click();
  await expect.element(screen.getByText('共 2 条')).toBeVisible();
});
