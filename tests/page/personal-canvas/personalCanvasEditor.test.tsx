/*
 * Works the rendered editor by pointer and keyboard, and checks focus, chosen tools, what is in
 * sight and what reaches the callbacks. Each test starts with `open`, which renders the editor,
 * collects its saves and returns ways to find buttons. The editor loads its picture
 * asynchronously, so tests wait for a button to be enabled before they press keys that need it.
 * Checks on elements are repeated until they hold or time out.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { page, userEvent } from 'vitest/browser';
import type {
  PersonalCanvasEditorProps,
  PersonalCanvasEditorSaveRequest,
} from '../../../renderer/personal-canvas/editor/editorProps.ts';
import { PersonalCanvasEditor } from '../../../renderer/personal-canvas/editor/PersonalCanvasEditor.tsx';
import { createPersonalCanvasDocument } from '../../../renderer/personal-canvas/engine/document/createPersonalCanvasDocument.ts';
import { createTextLayer } from '../../../renderer/personal-canvas/engine/document/personalCanvasLayers.ts';
import { keepFocus } from '../../../renderer/ui/keepFocus.ts';
import { combineStops } from '../../../renderer/utils/combineStops.ts';
import { createGate } from '../../doubles/createGate.ts';
import { createEditorProps, servePictures } from '../../doubles/openTestEditor.ts';

let stop = (): void => undefined;
// The pictures must be served before a test renders the editor, which loads them at once.
beforeEach(async () => {
  stop = combineStops(await servePictures(), keepFocus());
});
afterEach(() => stop());

/**
 * Fills the window, so that the stage has a size to fit the picture into. Rendering it again with
 * other props updates the same editor.
 */
const draw = (props: PersonalCanvasEditorProps) => (
  <div style={{ position: 'fixed', inset: 0 }}>
    <PersonalCanvasEditor {...props} />
  </div>
);

async function open(change: Partial<PersonalCanvasEditorProps> = {}) {
  const saves: PersonalCanvasEditorSaveRequest[] = [];
  const onSave = async (request: PersonalCanvasEditorSaveRequest) => {
    saves.push(request);
    return { projectId: 'project-1' };
  };
  // `change` comes last, so a test can replace even the recording `onSave`.
  const props = createEditorProps({ onSave, ...change });
  const screen = await render(draw(props));
  // A string must match the whole name, or "导出" would also find "导出文件" and "关闭导出选项". Names with a
  // changing or long tail are given as patterns.
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: typeof name === 'string' });
  const listLayers = () => saves.at(-1)?.document.layers.map(({ name }) => name);
  return { screen, props, saves, button, listLayers };
}

test('a picture whose project is still being found takes no edits, and then shows what is stored', async () => {
  const onListAiEditTasks = vi.fn<PersonalCanvasEditorProps['onListAiEditTasks']>(async () => []);
  const change = { isProvisional: true, projectId: null, onListAiEditTasks };
  const { screen, props, saves, button, listLayers } = await open(change);
  // Pressed while the project is still provisional. Neither may leave a trace: no save is
  // recorded, and the list at the end holds the stored layers only.
  await userEvent.keyboard('{Control>}s{/Control}{Control>}j{/Control}');
  const initialDocument = createPersonalCanvasDocument('project-1', 400, 300);
  initialDocument.layers.push(createTextLayer({ name: '已存标题' }));
  await screen.rerender(draw({ ...props, isProvisional: false, projectId: 'project-1', initialDocument }));
  await expect.element(button('保存')).toBeEnabled();
  expect(saves).toEqual([]);
  await expect.element(page.getByText('已保存。')).toBeVisible();
  expect(onListAiEditTasks).toHaveBeenCalledWith('project-1'); // Results of earlier orders may wait there.
  await button('保存').click();
  await vi.waitUntil(() => saves.length === 1);
  // A new document brings the first three layers, and the stored title follows them. The names are
  // read from the save, so they show what would be kept and not just what is drawn.
  expect(listLayers()).toEqual(['原始图片', '修复图层', '全局调整', '已存标题']);
});

test('tools are taken up and put down, by button and by key', async () => {
  const { button } = await open();
  await button('工具').click();
  // Found by the start of its name, because the rest changes once the tool is chosen.
  const eraser = button(/^智能橡皮：/);
  await expect.element(eraser).toBeEnabled();
  await eraser.click();
  await expect.element(eraser).toHaveAccessibleName('智能橡皮：去文字、小物体；再次点击退出');
  await eraser.click();
  await expect.element(button(/^移动查看：/)).toHaveAttribute('aria-pressed', 'true');
  // The key only takes the tool up: a second press leaves it chosen, where a second click would
  // put it down.
  await userEvent.keyboard('jj');
  await expect.element(eraser).toHaveAttribute('aria-pressed', 'true');
  await page.getByRole('textbox', { name: '整体修改要求' }).fill('v');
  // In a text field, letters and Space are text, so the eraser stays chosen.
  await userEvent.keyboard('v ');
  await expect.element(eraser).toHaveAttribute('aria-pressed', 'true');
});

test('Space presses a tool that the Tab key has led to, and lends the hand after a click', async () => {
  const { button } = await open();
  await button('工具').click();
  const [eraser, stamp] = [button(/^智能橡皮：/), button(/^仿制图章：/)];
  await expect.element(eraser).toBeEnabled();
  await eraser.click();
  // The click left the focus on the eraser, where Space would normally press it again and so put
  // it down. After Tab, the same key has to press the button that was reached.
  await userEvent.keyboard(' ');
  await expect.element(eraser).toHaveAttribute('aria-pressed', 'true');
  await userEvent.keyboard('{Tab} ');
  await expect.element(stamp).toHaveAttribute('aria-pressed', 'true');
});

test('the menu key opens the menu of the active layer, and gets the keys back', async () => {
  const { button } = await open();
  await expect.element(button('保存')).toBeEnabled();
  const stage = page.getByRole('application', { name: '图片修复画布' });
  // The menu key goes to whatever has the focus, so the stage must have it first; no layer is
  // clicked, and the menu names the active one.
  (stage.element() as HTMLElement).focus();
  await userEvent.keyboard('{ContextMenu}');
  await expect.element(page.getByRole('menu', { name: '画布元素操作' })).toHaveTextContent('修复图层');
  await userEvent.keyboard('{Escape}');
  await expect.element(stage).toHaveFocus();
});

test('a tool chosen by key shows its options, wherever the panel was scrolled to', async () => {
  const { button } = await open();
  await expect.element(button('保存')).toBeEnabled();
  // With all three sections open the panel is longer than its view, and the last click leaves the
  // crop tool out of sight. The check below makes sure of that, since the test would prove nothing
  // otherwise.
  for (const section of ['工具', '选择区域', '图片调整']) await button(section).click();
  const crop = button(/^裁剪工具：/);
  await expect.element(crop).not.toBeInViewport();
  await userEvent.keyboard('c');
  await expect.element(button('确认')).toBeInViewport({ ratio: 1 });
});

test('Escape closes the list of ratios and leaves the crop as it was drawn', async () => {
  const { button } = await open();
  await expect.element(button('保存')).toBeEnabled();
  await userEvent.keyboard('c');
  const ratios = page.getByRole('combobox', { name: '裁剪比例' });
  // The largest square in a picture of 400 by 300 is 300 by 300.
  await ratios.selectOptions('1:1');
  await ratios.click();
  // The first Escape belongs to the open list and must not reach the crop; only the second one
  // ends it.
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByText('300 × 300', { exact: true })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(ratios).not.toBeInTheDocument();
});

test('what is typed after adding a text is the text, and chooses no tools', async () => {
  const { button } = await open();
  await expect.element(button('保存')).toBeEnabled();
  await userEvent.keyboard('t');
  await button('添加到画布中央').click();
  const words = page.getByRole('textbox', { name: '文字内容' });
  await expect.element(words).toHaveFocus();
  // Outside a text field, j and c choose tools, as other tests here show.
  await userEvent.keyboard('jcs');
  await expect.element(words).toHaveValue('jcs');
});

test('a picture that is shown whole stays so in a smaller window', async () => {
  const { screen, button } = await open();
  await expect.element(button('保存')).toBeEnabled();
  const stage = page.getByRole('application', { name: '图片修复画布' }).element();
  const isWhole = (): boolean => {
    const { top, bottom } = stage.getBoundingClientRect();
    const picture = stage.querySelector('canvas')!.getBoundingClientRect();
    // A canvas not yet laid out has no height and would otherwise pass as whole.
    return picture.height > 0 && picture.top > top && picture.bottom < bottom;
  };
  await vi.waitUntil(isWhole);
  // The box is pinned to all four sides, so the bottom has to be released before the height
  // counts.
  Object.assign((screen.container.firstElementChild as HTMLElement).style, { bottom: 'auto', height: '300px' });
  // The picture was whole before, too, so the stage must be seen to have shrunk in the same look.
  await vi.waitUntil(() => stage.clientHeight < 300 && isWhole());
});

test('in a cropped picture, the comparison is in sight, and so is what is added', async () => {
  const initialDocument = createPersonalCanvasDocument('project-1', 400, 300);
  // The crop covers x 320 to 400 and y 220 to 300, far from the middle of the full picture at 200,
  // 150. Anything placed by the full picture would be out of sight.
  initialDocument.cropRect = { x: 320, y: 220, width: 80, height: 80 };
  const onSelectOverlayImage = async () => ({ imagePath: '/logo.png', imageUrl: '', title: '', width: 9, height: 9 });
  const { button } = await open({ initialDocument, onSelectOverlayImage });
  await button('分割对比').click();
  const line = page.getByRole('slider', { name: '原图与编辑后分割位置' });
  await expect.element(line).toBeInViewport({ ratio: 1 });
  await userEvent.keyboard('t');
  await button('添加到画布中央').click();
  // Searched within the stage, so that the same word in a panel does not count.
  const frame = page.getByRole('application').getByText('文字', { exact: true });
  await expect.element(frame).toBeInViewport({ ratio: 1 });
  await button(/^添加图片：/).click();
  await expect.element(page.getByRole('application').getByText('图片', { exact: true })).toBeInViewport({ ratio: 1 });
});

test('after a slider was dragged, Ctrl+Z takes that back, and Backspace deletes no layer', async () => {
  const { button } = await open();
  await button('图片调整').click();
  const brightness = page.getByRole('slider', { name: '亮度', exact: true });
  await expect.element(brightness).toBeEnabled();
  await brightness.fill('40');
  // Waits until the change has arrived, so that the undo has something to take back.
  await expect.element(page.getByRole('spinbutton', { name: '亮度数值' })).toHaveValue(40);
  // The slider still has the focus. Had Backspace or Delete removed a layer, the single undo would
  // bring that back and leave the slider at 40.
  await userEvent.keyboard('{Backspace}{Delete}{Control>}z{/Control}');
  await expect.element(brightness).toHaveValue('0');
});

const price = { quoteId: 'quote-1', confirmationToken: '', expiresAt: '', pricingVersion: 'v1', unitPoints: 12 };

// `test.for` hands over the row as one array. Its first entry only completes the title; the second
// is the text to wait for and also decides whether the quote fails.
test.for([
  ['could not get a price', '网络已断开'],
  ['only looked at the price', '确认并生成'],
])('who %s goes on writing the request, and chooses no tools', async ([, answer]) => {
  // Holds the answer back until the field has been seen disabled, which a quick answer could hide.
  const line = createGate();
  await open({
    onQuoteAiEdit: async (request) => {
      await line.opened;
      if (answer === '网络已断开') throw new Error(answer);
      return { ...request, ...price, estimatedPoints: 12 };
    },
  });
  const request = page.getByRole('textbox', { name: '整体修改要求' });
  await request.fill('更亮');
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await expect.element(request).toBeDisabled();
  line.open();
  await expect.element(page.getByText(answer!)).toBeVisible();
  await userEvent.keyboard('{Escape}');
  // A field loses the focus when it is disabled, so the editor has to give it back once the
  // request can be written again.
  await expect.element(request).toHaveFocus();
});

test('the export popover comes with the pointer and stays when an export fails', async () => {
  const onExport = vi.fn<PersonalCanvasEditorProps['onExport']>(() => Promise.reject(new Error('文件夹不可写')));
  const { button } = await open({ onExport });
  await expect.element(button('导出')).toBeEnabled();
  await button('导出').hover();
  await page.getByText('WEBP').click();
  await expect.element(button('替换节点')).toBeDisabled();
  await button('导出文件').click();
  await expect.element(page.getByText('文件夹不可写')).toBeVisible();
  await expect.element(page.getByRole('dialog', { name: '导出修复图片' })).toBeVisible();
  // The file name ends in the format picked in the popover.
  expect(onExport).toHaveBeenCalledWith(expect.objectContaining({ format: 'webp', fileName: '杯子-已修复.webp' }));
});

test('the export popover stays closed, though its button gets the focus back', async () => {
  const { button } = await open();
  const popover = page.getByRole('dialog', { name: '导出修复图片' });
  await expect.element(button('导出')).toBeEnabled();
  await button('导出').hover();
  await button('关闭导出选项').click();
  // Closing sends the focus back to the button, and that focus must not open the popover again as
  // the pointer did.
  await expect.element(button('导出')).toHaveFocus();
  await expect.element(popover).not.toBeInTheDocument();
  // The same by key: Enter opens, Tab moves on, and Escape closes and returns the focus.
  await userEvent.keyboard('{Enter}{Tab}{Escape}');
  await expect.element(button('导出')).toHaveFocus();
  await expect.element(popover).not.toBeInTheDocument();
});

test('an export can not be cancelled as if it were a fill, though the eraser is chosen', async () => {
  // The promise never settles, so the export is still running when the buttons are checked.
  const { button } = await open({ onExport: () => new Promise(() => undefined) });
  await expect.element(button('导出')).toBeEnabled();
  await userEvent.keyboard('j');
  await button('导出').hover();
  await button('导出文件').click();
  await expect.element(page.getByRole('progressbar', { name: '正在按原始尺寸分块合成…' })).toBeVisible();
  // Checked only once the progress is shown, as the button is missing before the export starts,
  // too.
  await expect.element(button('取消')).not.toBeInTheDocument();
});

test('a handle at the edge of the picture is caught by its outer half, too', async () => {
  const { button } = await open();
  await expect.element(button('保存')).toBeEnabled();
  await userEvent.keyboard('c');
  // `querySelector` does not wait, so the crop frame and its handles must be on the page first.
  await expect.element(page.getByText('400 × 300', { exact: true })).toBeVisible();
  const [corner, picture] = ['[data-handle=se]', 'canvas'].map((name) => document.querySelector(name)!);
  // The position counts from the handle's own top left corner, so 9, 9 takes it towards its outer
  // corner. The drop on the picture then makes the crop smaller, and the old size disappears.
  await userEvent.dragAndDrop(corner!, picture!, { sourcePosition: { x: 9, y: 9 } });
  await expect.element(page.getByText('400 × 300', { exact: true })).not.toBeInTheDocument();
});
