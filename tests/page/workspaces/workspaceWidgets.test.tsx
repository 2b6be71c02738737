/*
 * Tests the small parts that the generation workspaces share: the generate button, the frame with
 * its movable dividers, the failure panel, the result grid and the row of templates. They are
 * rendered one at a time with made-up props. `Shell` keeps the layout in state, because the
 * dividers report a new layout and expect it back as a prop. Where sizes matter, a wrapper of
 * fixed width or height makes the measured values predictable.
 */
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { FailurePanel } from '../../../renderer/workspaces/results/FailurePanel.tsx';
import { GenerateButton } from '../../../renderer/workspaces/confirmation/GenerateButton.tsx';
import { GenerationWorkspaceShell } from '../../../renderer/workspaces/GenerationWorkspaceShell.tsx';
import { ResultGrid } from '../../../renderer/workspaces/results/ResultGrid.tsx';
import { TemplateRow } from '../../../renderer/workspaces/templates/TemplateRow.tsx';
import type { GenerationJob } from '../../../shared/records/generation.ts';

test('a blocked generate button explains itself instead of generating', async () => {
  const onClick = vi.fn<() => void>();
  const onBlockedClick = vi.fn<() => void>();
  // Builds the same disabled button with or without a reason, so a new render changes that one
  // prop and keeps the element.
  const button = (blockedReason?: string) => (
    <GenerateButton
      label="生成"
      cost="12积分"
      loading={false}
      disabled
      blockedReason={blockedReason}
      onClick={onClick}
      onBlockedClick={onBlockedClick}
    />
  );
  const screen = await render(button('请先添加商品图。'));
  const element = screen.getByRole('button').element() as HTMLButtonElement;
  expect(element.title).toBe('请先添加商品图。');
  // A natively disabled button ignores `click()`, so a button with a reason has to stay clickable.
  // The second click, after the reason is gone, must do nothing, which leaves one blocked click in
  // total.
  element.click();
  await screen.rerender(button());
  element.click();
  expect(onBlockedClick).toHaveBeenCalledOnce();
  expect(onClick).not.toHaveBeenCalled();
});

test('a double click and a held key order once, two clicks twice', async () => {
  const onClick = vi.fn<() => void>();
  const screen = await render(
    <GenerateButton label="生成" cost="12积分" loading={false} disabled={false} onClick={onClick} />,
  );
  const button = screen.getByRole('button');
  // Two quick clicks count as one order, so an impatient user does not pay twice.
  await button.dblClick();
  expect(onClick).toHaveBeenCalledTimes(1);
  // The focus is still on the button from the click. Enter goes down eight times before it is
  // released, and the repeats must not count, so the total rises from 1 to 2.
  await userEvent.keyboard('{Enter>8/}');
  expect(onClick).toHaveBeenCalledTimes(2);
  // Two separate clicks are both meant, and bring the total from 2 to 4.
  for (let click = 0; click < 2; click += 1) await button.click();
  expect(onClick).toHaveBeenCalledTimes(4);
});

function Shell() {
  // Both values are larger than the frame below can grant, so the first render already has to
  // limit what it shows.
  const [layout, setLayout] = useState({ splitPercent: 68, resultHeight: 420 });
  const panes = { subtitle: '', actions: '', workflow: '', sourcePane: '', configPane: '', templatePane: '' };
  return (
    <div style={{ width: 1000, height: 620 }}>
      <GenerationWorkspaceShell
        title="页面"
        modelName="模型"
        {...panes}
        resultPane=""
        layout={layout}
        onLayoutChange={setLayout}
      />
    </div>
  );
}

test('the dividers move by key and pointer, and leave each pane its room', async () => {
  const screen = await render(<Shell />);
  const columns = screen.getByRole('separator', { name: '调整素材区和配置区宽度' });
  const rows = screen.getByRole('separator', { name: '调整生成结果区域高度' });
  // The stored share is 68, but the divider reports 52, the share in effect at this width.
  await expect.element(columns).toHaveAttribute('aria-valuenow', '52');
  (columns.element() as HTMLElement).focus();
  // One step to the right and two to the left end at 48, below the 52 at the start.
  await userEvent.keyboard('{ArrowRight}{ArrowLeft}{ArrowLeft}');
  await expect.element(columns).toHaveAttribute('aria-valuenow', '48');
  columns.element().dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  // The move is sent to the window and not to the divider, since the pointer leaves a narrow
  // divider at once while dragging. Position 0 asks for no width at all, and the left pane keeps
  // 30 percent.
  window.dispatchEvent(new PointerEvent('pointermove', { clientX: 0 }));
  await expect.element(columns).toHaveAttribute('aria-valuenow', '30');
  window.dispatchEvent(new PointerEvent('pointerup'));
  // The drag has ended, so this move must be ignored. The last expectation of the test checks it,
  // after the work on the other divider has given a wrong move time to show.
  window.dispatchEvent(new PointerEvent('pointermove', { clientX: 900 }));

  // The upper limit comes from the height of the frame. The stored 420 would leave the upper panes
  // too little of the 620, so the value shown equals the limit.
  const highest = rows.element().getAttribute('aria-valuemax')!;
  expect(Number(highest)).toBeLessThan(260);
  await expect.element(rows).toHaveAttribute('aria-valuenow', highest);
  (rows.element() as HTMLElement).focus();
  // Moving this divider down makes the result area below it smaller, by 20 for each press.
  await userEvent.keyboard('{ArrowDown}');
  await expect.element(rows).toHaveAttribute('aria-valuenow', String(Number(highest) - 20));
  await expect.element(columns).toHaveAttribute('aria-valuenow', '30');
});

test('a failure is told with the request that led to it', async () => {
  // Used twice below, once with a preset of its own and once without, so both kinds of error stand
  // in one panel.
  const error = { providerId: 'tovira-cloud', code: 'TIMEOUT', message: '供应商超时', retryable: true };
  const job = {
    id: 'job',
    mediaType: 'image',
    request: { providerId: 'tovira-cloud', modelId: 'gpt-image-2', presetIds: ['scene'], aspectRatio: '4:5' },
    results: [],
    errors: [{ ...error, presetId: 'detail' }, error],
  } as unknown as GenerationJob;
  const screen = await render(<FailurePanel job={job} />);
  // The request names the preset `scene`, so this label can only come from the error's own
  // `detail`.
  await expect.element(screen.getByText('细节图', { exact: true })).toBeVisible();
  expect(screen.getByText('TIMEOUT / 可重试').all()).toHaveLength(2);
  await screen.getByText('查看本次提示词与参数').first().click();
  await expect.element(screen.getByText('细节图 · 比例 4:5')).toBeVisible();
  // The job holds no prompt. The panel says so, and shows one rebuilt from the stored parameters
  // instead.
  await expect.element(screen.getByText('本次任务未记录原始提示词').first()).toBeVisible();
  await expect.element(screen.getByText('实际发送提示词（根据旧任务参数还原）').first()).toBeVisible();
});

test('of many results none stays invisible for long', async () => {
  const cards = Array.from({ length: 300 }, (_, index) => <div key={index} data-result-enter="" />);
  // Looked at where they begin: on a busy machine they may be over before the test goes on.
  const begun = vi.spyOn(Element.prototype, 'animate');
  await render(<ResultGrid signature="all">{cards}</ResultGrid>);
  // `endTime` includes the delay before an animation begins, which is what grows with many cards:
  // at 50 ms a card, the last of 300 would start after 14950 ms. An animation without an effect
  // gives NaN and fails the comparison below.
  const ends = begun.mock.results.map(({ value }) => Number((value as Animation).effect?.getComputedTiming().endTime));
  begun.mockRestore();
  // Needed because `Math.max` of nothing is -Infinity, which would pass the next expectation even
  // if no animation had begun.
  expect(ends.length).toBeGreaterThan(0);
  expect(Math.max(...ends)).toBeLessThan(2000);
});

test('the chosen template is in sight, whether it was chosen here or brought by a work', async () => {
  const templates = Array.from({ length: 9 }, (_, index) => ({
    id: `${index}`,
    name: `模板${index}`,
    description: '',
    prompt: '',
  }));
  // Both renders have the same structure, so the row stays mounted and has to react to the changed
  // `selectedIds`. `onSelect` does nothing, so the choice comes from outside.
  const row = (id: string) => (
    <div style={{ width: 700 }}>
      <TemplateRow
        title="模板选择"
        currentName=""
        templates={templates}
        selectedIds={[id]}
        findIcon={() => undefined}
        onSelect={() => {}}
      />
    </div>
  );
  const screen = await render(row('8'));
  const isShown = (name: string): boolean => {
    const list = screen.getByRole('toolbar').element().getBoundingClientRect();
    const card = screen.getByRole('button', { name }).element().getBoundingClientRect();
    // Both edges must lie within the toolbar, so a card that is partly cut off does not count as
    // shown.
    return card.left >= list.left && card.right <= list.right;
  };
  // Polled because scrolling may take a while. The last card comes first, then the first one, so
  // the row has to scroll both ways.
  await expect.poll(() => isShown('模板8')).toBe(true);
  await screen.rerender(row('0'));
  await expect.poll(() => isShown('模板0')).toBe(true);
});
