/*
 * Renders the image queue and two confirmation dialogs with prepared records and checks their
 * texts, their focus and which actions they allow. Queue entries are made by the app's own
 * function and then overlaid with the status, order or error a test needs; jobs are matched to
 * them by id or by order key. What an entry says depends on both records together, so several
 * tests keep the entry the same and vary only the job. Callbacks that don't matter to a test do
 * nothing.
 */
import { type ComponentProps, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AiRatioConfirmDialog } from '../../../renderer/workspaces/ratio-adaptation/AiRatioConfirmDialog.tsx';
import { GenerateConfirmDialog } from '../../../renderer/workspaces/confirmation/GenerateConfirmDialog.tsx';
import { createImageQueueItem } from '../../../renderer/workspaces/queue/imageQueue.ts';
import { ImageQueueDialog } from '../../../renderer/workspaces/queue/ImageQueueDialog.tsx';
import type { ImageQueueItem } from '../../../renderer/works/queueRecords.ts';
import type { AiRatioAdaptationQuote } from '../../../shared/records/images.ts';
import { createImage, createJob } from '../../doubles/openTestPage.ts';

const nothing = (): void => {};

/**
 * Only the id and the description vary. A prompt is required, so a description of nothing but
 * spaces makes an incomplete draft.
 */
function createDraft(id: string, productBrief: string): ImageQueueItem {
  const image = createImage(id);
  return createImageQueueItem(
    {
      sourceImage: image,
      referenceImages: [],
      request: {
        sourceImagePath: image.sourceImagePath,
        providerId: 'tovira-cloud',
        modelId: 'gpt-image-2',
        presetIds: ['scene'],
        fidelity: 'strict',
        quality: 'high',
        productBrief,
        outputCount: 4,
        aspectRatio: '4:5',
        exportFormat: 'png',
      },
      ratioAdaptationMode: 'none',
      promptRequired: true,
      modelDisplayName: 'GPT Image 2',
      qualityDisplayName: '高清',
      estimatedCostCents: 48,
    },
    { id },
  );
}

/**
 * Besides the opener the page holds a paragraph that is inert from the start, with an aria-hidden
 * of its own. Closing the dialog must leave both attributes as they were, not simply clear them
 * everywhere.
 */
function Queue(queue: Pick<ComponentProps<typeof ImageQueueDialog>, 'items' | 'jobs' | 'obstacle' | 'onTyping'>) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <button type="button" onClick={() => setIsOpen(true)}>
        排队
      </button>
      <p inert aria-hidden="false">
        旁边
      </p>
      {isOpen && (
        <ImageQueueDialog
          {...queue}
          canAddTextTask
          onClose={() => setIsOpen(false)}
          onAddImages={nothing}
          onAddText={nothing}
          onAddCurrent={nothing}
          onStartDrafts={nothing}
          onClearTerminal={nothing}
          onEdit={nothing}
          onRemove={nothing}
          onRetry={nothing}
          onPromptChange={nothing}
        />
      )}
    </>
  );
}

test('the queue keeps the keyboard inside and leaves the page as it was', async () => {
  const screen = await render(<Queue items={[createDraft('a', '窗边')]} />);
  const opener = screen.getByRole('button', { name: '排队' });
  // Taken before the dialog opens and compared as a whole at the end, so a leftover attribute or
  // element would show.
  const page = screen.container.innerHTML;
  await opener.click();
  await expect.element(screen.getByRole('dialog')).toHaveFocus();
  expect(screen.container.querySelector('button')).toHaveProperty('inert', true);
  // From the dialog itself, Shift and Tab go round to the last control, the start button. Tab then
  // goes round to the first, the close button, which proves the circle in both directions.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  await expect.element(screen.getByRole('button', { name: '开始 1 项' })).toHaveFocus();
  await userEvent.keyboard('{Tab}');
  await expect.element(screen.getByRole('button', { name: '关闭排队生成' })).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect.element(opener).toHaveFocus();
  expect(screen.container.innerHTML).toBe(page);
});

test('counts only the drafts that a start would take, and clears nothing away that waits for credits', async () => {
  // This draft is complete but open for editing elsewhere. It counts neither as ready nor as
  // incomplete, and its prompt is read-only meanwhile.
  const edited: ImageQueueItem = { ...createDraft('edited', '旧的描述'), editedFrom: 'draft' };
  const order = { key: 'order', price: 48, isUnpaid: true };
  // A failed entry would normally be a finished one, but this order is only waiting to be paid, so
  // no button to clear finished records may appear.
  const unpaid: ImageQueueItem = { ...createDraft('unpaid', '窗边'), status: 'failed', order };
  // Of the four, only the first can start and only the second lacks something, hence 1 in both
  // texts.
  const items = [createDraft('complete', '窗边'), createDraft('empty', ' '), edited, unpaid];
  const screen = await render(<Queue items={items} />);
  await screen.getByRole('button', { name: '排队' }).click();
  await expect.element(screen.getByRole('button', { name: '开始 1 项' })).toBeEnabled();
  await expect.element(screen.getByText('还有 1 项需要补全；完整的草稿仍可先开始。')).toBeVisible();
  await expect.element(screen.getByLabelText('队列项目 3 提示词')).toHaveAttribute('readonly');
  await expect.element(screen.getByRole('button', { name: '清理已结束记录' })).not.toBeInTheDocument();
});

test('tells in whose prompt the cursor is, until it has left them all', async () => {
  const typed: (string | null)[] = [];
  const screen = await render(
    <Queue items={[createDraft('a', '窗边'), createDraft('b', '桌上')]} onTyping={(id) => typed.push(id)} />,
  );
  await screen.getByRole('button', { name: '排队' }).click();
  for (const number of [1, 2]) await screen.getByLabelText(`队列项目 ${number} 提示词`).click();
  // Going from one prompt straight to the other reports the new id alone, with no null between
  // them.
  expect(typed).toEqual(['a', 'b']);
  // Closing removes the focused field; the last report must still be null, or the owner would go
  // on believing that someone is typing.
  await userEvent.keyboard('{Escape}');
  expect(typed.at(-1)).toBeNull();
});

// Both jobs have the status running; the remoteJobId makes the difference. With one the entry
// counts as generating, without one it is still queued.
test.each([
  ['is still at work on', 'job-1', '这一项仍在进行', '1 生成中'],
  ['has yet to take', undefined, '云端还没有接收这一项', '1 排队中'],
])('an entry that the cloud %s says so, and does not invite to order it again', async (_, remoteJobId, text, count) => {
  const order = { key: 'order', price: 48 };
  const item: ImageQueueItem = { ...createDraft('cut-off', '窗边'), status: 'queued', order };
  // The idempotency key equals the key of the entry's order, which is the link between the two
  // records here.
  const job = createJob(
    { ...item.snapshot.request, idempotencyKey: order.key },
    { status: 'running', results: [], remoteJobId },
  );
  const screen = await render(<Queue items={[item]} jobs={[job]} obstacle="line" />);
  await screen.getByRole('button', { name: '排队' }).click();
  await expect.element(screen.getByText('暂时无法连接云端，恢复连接后会自动继续。')).toBeVisible();
  await expect.element(screen.getByText(text)).toBeVisible();
  await expect.element(screen.getByLabelText('队列项目 1 提示词')).toHaveAttribute('readonly');
  await expect.element(screen.getByText(count)).toBeVisible();
});

// A reason is shown only if it helps: for a failure that won't pass by itself it appears, closed
// with a full stop. A retryable failure gets the general text and the advice to try again, and so
// does a message that is raw JSON. In the third row there is no job at all, so the reason comes
// from the entry itself.
test.each([
  ['请换一张背景简单的照片', false, /^本项生成失败请换一张背景简单的照片。.*下一步：请按上面的原因/],
  ['请换一张背景简单的照片', true, /^本项生成失败这一项没有生成可用结果.*下一步：可以先原参数重试/],
  ['请先完成 AI 扩图', undefined, /^本项生成失败请先完成 AI 扩图。.*下一步：请按上面的原因/],
  ['{"error":"参数有误"}', false, /^本项生成失败这一项没有生成可用结果.*下一步：可以先原参数重试/],
])('an entry says itself why it was refused: %s (may pass by itself: %s)', async (errorMessage, retryable, text) => {
  const item: ImageQueueItem = { ...createDraft('refused', '窗边'), status: 'failed', jobId: 'job', errorMessage };
  const errors = [
    { providerId: 'tovira-cloud', code: 'provider_error', message: errorMessage, retryable: retryable === true },
  ];
  const job = createJob(item.snapshot.request, { id: 'job', status: 'failed', results: [], errors });
  const screen = await render(<Queue items={[item]} jobs={retryable === undefined ? [] : [job]} />); // never ordered
  await screen.getByRole('button', { name: '排队' }).click();
  await expect.element(screen.getByRole('alert')).toHaveTextContent(text);
});

test('a paid extension that is being ordered can be neither closed nor ordered again', async () => {
  const onCancel = vi.fn<() => void>();
  // Holds just the fields this test supplies, so the cast is needed to pass it as a full quote.
  const quote = {
    targetAspectRatio: '16:9',
    model: { displayName: 'GPT Image 2' },
    estimatedPoints: 12,
    expiresAt: '2026-12-22T10:00:00Z',
  } as AiRatioAdaptationQuote;
  // The same dialog is drawn twice with only busy changed, so the second drawing updates the open
  // dialog and doesn't mount a new one.
  const dialog = (busy: boolean) => (
    <AiRatioConfirmDialog quote={quote} busy={busy} onCancel={onCancel} onConfirm={nothing} />
  );
  const screen = await render(dialog(true));
  await userEvent.keyboard('{Escape}');
  expect(onCancel).not.toHaveBeenCalled();
  for (const button of screen.getByRole('button').all()) await expect.element(button).toBeDisabled();
  await screen.rerender(dialog(false));
  // While busy, the button was disabled and could not hold the focus; it has to receive it once
  // the work is over.
  await expect.element(screen.getByRole('button', { name: '取消 AI 扩图' })).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  expect(onCancel).toHaveBeenCalledOnce();
});

// All rows get the same picture and a reference count of 2, so the text has to follow the
// capability: the first sends neither, the second leaves the references out, and the third names
// both.
test.for([
  ['text_to_image_single', '文生图，无参考图', '源图位置：未选择源图'],
  ['image_to_image_single', '1 张主图，无参考图', '源图位置：/picked/cup.png'],
  ['multi_ref_to_image_single', '1 张主图，2 张参考图', '源图位置：/picked/cup.png'],
] as const)('the confirmation tells which pictures %s sends', async ([capability, images, source]) => {
  const screen = await render(
    <GenerateConfirmDialog
      mode="single_product"
      activeImage={createImage()}
      importedImages={[createImage(), createImage('other')]}
      generationCapability={capability}
      referenceImageCount={2}
      providerId="tovira-cloud"
      modelId="gpt-image-2"
      estimatedCostCents={48}
      walletBalanceCents={40}
      totalOutputCount={4}
      aspectRatio="4:5"
      exportFormat="png"
      outputCount={4}
      productBrief={'一行\n'.repeat(7)}
      defaultExportDir=""
      onChooseExportFolder={nothing}
      onCancel={nothing}
      onConfirm={nothing}
    />,
  );
  const dialog = screen.getByRole('dialog');
  await expect.element(dialog).toHaveTextContent(images);
  await expect.element(dialog).toHaveTextContent(source);
  // The cost of 48 exceeds the balance of 40. The difference would be -8, but the balance
  // afterwards is shown as 0.
  await expect.element(dialog).toHaveTextContent('生成后余额0积分');
  // The description runs to seven lines, long enough to start folded and to offer this button.
  await screen.getByRole('button', { name: '展开描述' }).click();
  await expect.element(screen.getByRole('button', { name: '收起描述' })).toBeVisible();
});
