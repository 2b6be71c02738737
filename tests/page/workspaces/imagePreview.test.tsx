/*
 * Renders the preview dialog in a real browser and works it with wheel, pointer, keys and clicks.
 * `openPreview` puts a scripted bridge in place of the global `lensmora`, collects the questions
 * the dialog asks, and returns mocks for its callbacks, so a test can tell what the dialog shows
 * from what it reports to its owner. The owner is passive: a navigation or a confirmation has no
 * effect unless the test acts on it. Global stubs and spies are undone after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { AppConfirmationRequest } from '../../../renderer/works/dialogRequests.ts';
import { ImagePreviewDialog } from '../../../renderer/workspaces/preview/ImagePreviewDialog.tsx';
import type { ImagePreviewRecord } from '../../../renderer/works/previewRecords.ts';
import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import { createScriptedBridge } from '../../doubles/createScriptedBridge.ts';
import { createImage } from '../../doubles/openTestPage.ts';

// The bridge is a global and the pointer capture spy sits on the prototype of all elements, so
// both would otherwise reach into the next test.
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** A picture of this size that needs no file. */
function drawPicture(width: number, height: number): string {
  const canvas = document.createElement('canvas');
  Object.assign(canvas, { width, height });
  return canvas.toDataURL();
}
const picture = drawPicture(4000, 1000);
/**
 * The records share one picture and differ in path and title. `more` comes last and may replace
 * even the path.
 */
const createRecord = (name: string, more: Partial<ImagePreviewRecord> = {}): ImagePreviewRecord => ({
  src: picture,
  filePath: `/works/${name}.png`,
  title: name,
  ...more,
});

type Props = Parameters<typeof ImagePreviewDialog>[0];

async function openPreview(props: Partial<Props> = {}, script: Partial<LensmoraApi> = {}) {
  const bridge = createScriptedBridge(script);
  vi.stubGlobal('lensmora', bridge.api);
  // A question is only kept here. The test answers it by calling its `onConfirm`, just as a dialog
  // would.
  const questions: AppConfirmationRequest[] = [];
  const handlers = {
    onClose: vi.fn<() => void>(),
    onSaved: vi.fn<(path: string) => void>(),
    onNavigate: vi.fn<(record: ImagePreviewRecord) => void>(),
    onRequestHistoryDelete: vi.fn<(record: ImagePreviewRecord) => void>(),
  };
  const screen = await render(
    <ImagePreviewDialog
      image={createRecord('a')}
      libraryImages={[]}
      exportFormat="png"
      defaultExportDir="/exports"
      resolveDefaultExportDir={async () => '/exports'}
      onRequestConfirmation={(request) => questions.push(request)}
      onRepair={() => undefined}
      {...handlers}
      {...props}
    />,
  );
  // Measures anew on each call, because zooming and dragging change the rectangle.
  const box = () => screen.getByRole('img').element().getBoundingClientRect();
  // Waits until the zoom percentage is visible, so that no test measures a dialog that has not
  // drawn it yet.
  await expect.element(screen.getByText(/^\d+%$/)).toBeVisible();
  return { ...handlers, screen, questions, bridge, box };
}

test('the wheel keeps the point under the pointer; only an enlarged picture can be moved', async () => {
  const { screen, box } = await openPreview();
  const image = screen.getByRole('img').element();
  const whole = box();
  // A quarter in from the left and top, away from the centre, so that zooming about the centre
  // would be noticed. `bubbles` lets handlers on surrounding elements receive the events too.
  const pointer = { clientX: whole.left + whole.width / 4, clientY: whole.top + whole.height / 4, bubbles: true };
  // `dispatchEvent` returns false when a handler has prevented the default of a cancelable event.
  // The test uses that to see that the wheel does not also scroll the page.
  const turn = (deltaY: number) =>
    image.dispatchEvent(new WheelEvent('wheel', { ...pointer, deltaY, cancelable: true }));
  const drag = (by: number) => {
    const press = { ...pointer, button: 0, pointerId: 1 };
    image.dispatchEvent(new PointerEvent('pointerdown', press));
    image.dispatchEvent(new PointerEvent('pointermove', { ...press, clientX: press.clientX + by }));
    image.dispatchEvent(new PointerEvent('pointerup', press));
  };
  // Made up presses can't be captured.
  vi.spyOn(Element.prototype, 'setPointerCapture').mockImplementation(() => undefined);

  // At its first size the picture must not follow the pointer.
  drag(50);
  await expect.poll(() => box().left).toBeCloseTo(whole.left, 0);
  expect(turn(-100)).toBe(false);
  turn(-100);
  // Two turns enlarge by 1.12 each, so the width grows to 1.2544 times the original. For the point
  // at a quarter to stay put, the left edge has to move out by 0.25 × 0.2544, about 6.4% of the
  // first width.
  await expect.poll(() => box().width / whole.width).toBeCloseTo(1.12 ** 2, 2);
  const enlarged = box();
  expect((pointer.clientX - enlarged.left) / enlarged.width).toBeCloseTo(0.25, 2);
  expect((pointer.clientY - enlarged.top) / enlarged.height).toBeCloseTo(0.25, 2);
  drag(50);
  await expect.poll(() => box().left).toBeCloseTo(enlarged.left + 50, 0);
  // Three turns back are one more than were made inwards. The centres are compared, not the
  // widths: the 50 pixels of the drag must be gone once the picture is no longer enlarged.
  for (let turns = 0; turns < 3; turns += 1) turn(100);
  await expect.poll(() => box().left + box().width / 2).toBeCloseTo(whole.left + whole.width / 2, 0);
});

test('a gallery picture leaves the gallery, also when its job is in the history', async () => {
  const onDelete = vi.fn<() => Promise<boolean>>(async () => false);
  // The record belongs to a gallery and to a job at once. The gallery entry takes precedence, so
  // the history's delete request must not be sent.
  const image = createRecord('a', { galleryItemId: 'g', jobId: 'j', resultId: 'r' });
  const { screen, questions, onRequestHistoryDelete } = await openPreview({ image, onDelete });
  await screen.getByTitle('移出个人图库').click();
  expect(onRequestHistoryDelete).not.toHaveBeenCalled();
  expect(questions[0]?.confirmLabel).toBe('移出图库');
  // `onDelete` resolves to false instead of throwing. The dialog has to turn that into a rejection
  // for the one who asked and into a status message for the user.
  await expect(questions[0]?.onConfirm()).rejects.toThrow('未能移出个人图库，请稍后重试。');
  await expect.element(screen.getByRole('status')).toHaveTextContent('未能移出个人图库，请稍后重试。');
});

test('the arrows browse, Escape closes, and a field keeps its keys', async () => {
  const records = [createRecord('a'), createRecord('b'), createRecord('c')];
  const { screen, onNavigate, onClose } = await openPreview({ image: records[1]!, navigationImages: records });
  // The mock does not change the `image` prop, so the dialog stays at `b` throughout: right
  // reports `c`, and left then reports `a` rather than `b`.
  await userEvent.keyboard('{ArrowRight}{ArrowLeft}');
  expect(onNavigate.mock.calls).toEqual([[records[2]], [records[0]]]);
  await userEvent.keyboard('{Escape}');
  expect(onClose).toHaveBeenCalledOnce();
  // Removed before the second dialog opens, so that it cannot react to the keys meant for that
  // one.
  await screen.unmount();

  const compared = await openPreview({ comparisonImages: [createRecord('b')], navigationImages: records });
  await compared.screen.getByTitle('展开布局选项').click();
  const columns = compared.screen.getByLabelText('自定义');
  // The number of columns is held between 2 and 8: a typed 1 is raised to 2 and 12 is lowered to
  // 8.
  for (const [typed, used] of Object.entries({ 1: 2, 12: 8, '': 2 })) {
    await columns.fill(typed);
    await expect.element(columns).toHaveValue(used);
  }
  // The focus is still in the number field, so neither key may browse or close.
  await userEvent.keyboard('{ArrowRight}{Escape}');
  expect(compared.onNavigate).not.toHaveBeenCalled();
  expect(compared.onClose).not.toHaveBeenCalled();
  // A control that was reached by key gives the focus to the preview first.
  (compared.screen.getByTitle('放大', { exact: true }).element() as HTMLElement).focus();
  await userEvent.keyboard('{Escape}{Escape}');
  expect(compared.onClose).toHaveBeenCalledOnce();
});

test('a comparison takes each work once, a file as often as it is picked, and stays with its last picture', async () => {
  const library = ['a', 'b'].map((name) => ({
    ...createRecord(name),
    libraryId: name,
    source: 'history' as const,
    createdAt: '',
  }));
  const { screen } = await openPreview(
    { comparisonImages: [createRecord('a')], libraryImages: library },
    { selectImages: async () => [createImage(), createImage()] },
  );
  const remove = screen.getByRole('button', { name: '删除对比图' });
  // A single picture offers no delete button. From two on there is one for each, which is why the
  // buttons serve below as a count of the pictures.
  expect(remove.all()).toHaveLength(0);
  await screen.getByRole('button', { name: '对比' }).click();
  // `a` is already being compared and cannot be picked from the library again; `b` can.
  await expect.element(screen.getByTitle('已在当前对比中')).toBeDisabled();
  await screen.getByTitle('b').click();
  await screen.getByRole('button', { name: '添加到对比' }).click();
  await expect.poll(() => remove.all()).toHaveLength(2);
  // By now the names of other buttons contain this word as well, so the match has to be exact.
  await screen.getByRole('button', { name: '对比', exact: true }).click();
  await screen.getByRole('button', { name: '从电脑选择' }).click();
  // The computer returns the same file twice and both are taken, 2 + 2 = 4.
  await expect.element(screen.getByRole('status')).toHaveTextContent('已添加 2 张对比图');
  await expect.poll(() => remove.all()).toHaveLength(4);
  // The count must fall by exactly one each time. Removal by path would drop both equal files at
  // once and miss a step.
  for (let left = 3; left > 0; left -= 1) {
    await remove.first().click();
    await expect.poll(() => remove.all()).toHaveLength(left);
  }
  await expect.element(remove).toBeDisabled();
});

test('an export that was skipped says so and is not reported as saved', async () => {
  const warnings = ['已跳过同名文件：a.png'];
  const { screen, onSaved, bridge } = await openPreview(
    {},
    { exportImages: async () => ({ success: true, exportedFiles: [], exportedPaths: [], warnings }) },
  );
  await screen.getByRole('button', { name: '导出' }).click();
  await expect.element(screen.getByRole('status')).toHaveTextContent('已跳过同名文件：a.png');
  expect(onSaved).not.toHaveBeenCalled();
  expect(bridge.calls.map(([method]) => method)).toEqual(['exportImages']);
});

test('an imported picture tells its own name and size, and no model', async () => {
  // The title and the file name begin with a time stamp. The heading must show only what follows
  // it, with the ending of the file.
  const imported = createRecord('2026-12-24T01-20-34-878Z-主图', { subtitle: '4000 x 1000' });
  const { screen } = await openPreview({ image: imported });
  await expect.element(screen.getByText('4000 × 1000')).toBeVisible();
  await expect.element(screen.getByRole('heading', { name: '主图.png', exact: true })).toBeVisible();
  expect(screen.getByText('模型').elements()).toEqual([]);
});

test('a picture whose file is called after its content has the name that the user knows', async () => {
  // The file name is 64 hexadecimal digits, which would tell the user nothing, so the heading
  // takes the title instead.
  const filePath = `/edits/${'ab'.repeat(32)}.png`;
  const { screen } = await openPreview({ image: createRecord('杯子 · 修复结果', { filePath }) });
  await expect.element(screen.getByRole('heading', { name: '杯子 · 修复结果', exact: true })).toBeVisible();
});
