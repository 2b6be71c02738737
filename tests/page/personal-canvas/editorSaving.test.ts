/*
 * Checks when an editor saves, what each save holds, and that unsaved edits keep the user from
 * leaving. `open` records save requests in one list, and dirty reports together with the exit in
 * another, so that their order can be compared. Leaving is tried in three ways: by the editor's
 * exit, by the page's request before navigation, and by the window's `beforeunload`. Slow saves
 * are held back by a gate, and the automatic save after a minute is reached with faked timers.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import type {
  PersonalCanvasEditorProps,
  PersonalCanvasEditorSaveRequest,
} from '../../../renderer/personal-canvas/editor/editorProps.ts';
import { createTextLayer } from '../../../renderer/personal-canvas/engine/document/personalCanvasLayers.ts';
import { requestPersonalCanvasSaveBeforeNavigation } from '../../../renderer/page/requestPersonalCanvasSaveBeforeNavigation.ts';
import { createGate } from '../../doubles/createGate.ts';
import { openTestEditor } from '../../doubles/openTestEditor.ts';

let close = (): void => undefined;
afterEach(() => close());

const selection = { type: 'rectangle', x: 10, y: 10, width: 50, height: 50, feather: 4 } as const;

/** An editor whose saves and reports are kept. */
async function open(change: Partial<PersonalCanvasEditorProps> = {}) {
  const saves: PersonalCanvasEditorSaveRequest[] = [];
  const reports: unknown[] = [];
  const opened = await openTestEditor({
    onSave: async (request) => {
      saves.push(request);
      return { projectId: 'project-1', document: request.document };
    },
    onDirtyChange: (isDirty) => reports.push(isDirty),
    onExit: () => reports.push('exit'),
    ...change,
  });
  close = opened.close;
  const { editor } = opened;
  // Gives one list of texts per save, in order, so a test sees both how often was saved and what
  // was in it.
  const listSavedTexts = () =>
    saves.map(({ document }) => document.layers.flatMap((layer) => (layer.kind === 'text' ? layer.text : [])));
  const addText = (text: string): void => editor.dispatch({ type: 'layer/add', layer: createTextLayer({ text }) });
  return { ...opened, ...editor, saves, reports, listSavedTexts, addText, read: editor.store.get };
}

describe('a save that takes its time', () => {
  async function openWithSlowSave() {
    const gate = createGate();
    const saves: PersonalCanvasEditorSaveRequest[] = [];
    const onSave = async (request: PersonalCanvasEditorSaveRequest) => {
      saves.push(request);
      await gate.opened;
      return { projectId: 'project-1', document: request.document };
    };
    const opened = await open({ onSave });
    opened.addText('甲');
    // Both saves start before either has finished. The wait below ends once the request has
    // reached `onSave`, where it stays until `finish` opens the gate.
    const saving = [opened.saving.savePersonalCanvas('auto'), opened.saving.savePersonalCanvas('auto')];
    await vi.waitUntil(() => saves.length > 0);
    const finish = async () => {
      gate.open();
      return Promise.all(saving);
    };
    // Here `saves` replaces the list of `open`, which stays empty because its `onSave` was
    // overridden.
    return { ...opened, saves, finish };
  }

  test('is joined by the next one, and leaves the selection and the layer as the user has them now', async () => {
    const { dispatch, read, saves, finish } = await openWithSlowSave();
    const [original] = read().document.layers;
    dispatch({ type: 'selection/set', selection });
    dispatch({ type: 'layer/select', layerId: original!.id });
    expect(await finish()).toEqual([true, true]);
    expect(saves).toHaveLength(1);
    // The saved document comes back with the older selection and active layer, and these must not
    // overwrite the current ones. Changing them doesn't make the document dirty either.
    expect(read()).toMatchObject({ dirty: false, document: { selection, activeLayerId: original!.id } });
  });

  test('does not count what was edited meanwhile as saved', async () => {
    const { addText, history, read, saving, saves, reports, finish } = await openWithSlowSave();
    // Undoing one text and adding another leaves as many steps as when the save began, so a count
    // of steps could not show that the content differs.
    history.undoEditor();
    addText('乙');
    await finish();
    expect(read().dirty).toBe(true);
    // The gate is open by now, so the save made on leaving runs straight through.
    await saving.exitEditor();
    expect(saves.at(-1)!.document.layers.at(-1)).toMatchObject({ text: '乙' });
    expect(reports.slice(-2)).toEqual([false, 'exit']);
  });
});

test('an edit after an undo is saved before the editor is left', async () => {
  const { addText, saving, history, listSavedTexts } = await open();
  addText('甲');
  await saving.savePersonalCanvas('manual');
  history.undoEditor();
  addText('乙');
  await saving.exitEditor();
  expect(listSavedTexts()).toEqual([['甲'], ['乙']]);
});

test('a save by hand follows one that has begun by itself', async () => {
  const { saving, saves, read } = await open();
  void saving.savePersonalCanvas('auto');
  // Unlike a second automatic save, one by hand doesn't join the save under way: it waits its turn
  // and sends its own request with the reason `manual`.
  await saving.saveByHand();
  expect(saves.map(({ reason }) => reason)).toEqual(['auto', 'manual']);
  expect(read().editorToast?.text).toBe('已保存，并更新最新版本。');
});

test('a stroke that is still being filled is saved before the editor is left', async () => {
  const { editor, drag, saves, reports } = await open();
  editor.tools.selectEditorTool('smart-eraser');
  drag([
    [190, 150],
    [210, 150],
  ]);
  // Already dirty when the drag returns, although the filled pixels are not there yet. Leaving has
  // to wait for them, or the last save would lack the patch.
  expect(reports).toEqual([true]);
  await editor.saving.exitEditor();
  expect(saves.at(-1)!.history.undoStack).toMatchObject([{ kind: 'raster-patch' }]);
  expect(reports.at(-1)).toBe('exit');
});

test('nobody leaves while saving fails', async () => {
  const onSave = () => Promise.reject(new Error('磁盘已满'));
  const { addText, saving, read, reports } = await open({ onSave });
  addText('甲');
  // Resolves although saving failed; only the missing `exit` and the message show that the editor
  // stayed open. A save by hand then shows the error's own text.
  await saving.exitEditor();
  expect(reports).not.toContain('exit');
  expect(read().editorToast).toMatchObject({ text: '项目尚未保存，请等待写入完成后再返回。', tone: 'error' });
  expect(await requestPersonalCanvasSaveBeforeNavigation()).toBe(false);
  await saving.savePersonalCanvas('manual');
  expect(read().editorToast?.text).toBe('磁盘已满');
});

test('before the page is left, unsaved edits become a version; without any nothing is saved', async () => {
  const { addText, saves } = await open();
  expect(await requestPersonalCanvasSaveBeforeNavigation()).toBe(true);
  expect(saves).toEqual([]);
  addText('甲');
  expect(await requestPersonalCanvasSaveBeforeNavigation()).toBe(true);
  // One edit causes two saves here: an automatic one first, then the one by hand that makes the
  // version.
  expect(saves.map(({ reason }) => reason)).toEqual(['auto', 'manual']);
});

test('a window with unsaved edits is held while they are saved, and closes only when its user says so', async () => {
  // Replaced so that a call would be noticed without closing the page the test runs in.
  const closeWindow = vi.spyOn(window, 'close').mockImplementation(() => undefined);
  const { addText, listSavedTexts, read } = await open();
  // `dispatchEvent` returns `false` when a listener cancels the event, so `false` means that the
  // window is held.
  const leave = (): boolean => window.dispatchEvent(new Event('beforeunload', { cancelable: true }));
  expect(leave()).toBe(true);
  addText('甲');
  expect(leave()).toBe(false);
  await vi.waitUntil(() => !read().dirty);
  expect(listSavedTexts()).toEqual([['甲']]);
  expect(closeWindow).not.toHaveBeenCalled();
  closeWindow.mockRestore();
});

test('to someone who makes no pause edits are saved after a minute', async () => {
  const { addText, listSavedTexts } = await open({ autoSaveSettings: { enabled: true, delayMs: 30_000 } });
  // Faked only after the editor is open, and only these three, so that other asynchronous work
  // goes on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  try {
    for (const text of ['一', '二', '三', '四', '五']) {
      addText(text);
      // Edits come at 0, 25, 50, 75 and 100 seconds, so the pause of 30 seconds never occurs. The
      // save at 60 seconds holds the first three.
      vi.advanceTimersByTime(25_000);
    }
  } finally {
    // Restored even if an edit throws, and needed before the wait below, which runs on real time.
    vi.useRealTimers();
  }
  await vi.waitUntil(() => listSavedTexts().length > 0);
  expect(listSavedTexts()).toEqual([['一', '二', '三']]);
});

test('only what was painted since the last save is encoded again', async () => {
  const size = { width: 1200, height: 600 };
  const saves: PersonalCanvasEditorSaveRequest[] = [];
  const onSave = async (request: PersonalCanvasEditorSaveRequest) => {
    saves.push(request);
    return { projectId: 'project-1' };
  };
  const opened = await openTestEditor({ onSave }, size);
  close = opened.close;
  const { editor, drag } = opened;
  editor.tools.selectEditorTool('clone');
  editor.store.set({ cloneSampleAnchor: { x: 600, y: 300 } });
  const paint = (x: number): void =>
    drag([
      [x, 100],
      [x + 20, 100],
    ]);
  paint(100);
  await editor.saving.savePersonalCanvas('auto');
  paint(1100);
  await editor.saving.savePersonalCanvas('auto');
  editor.history.undoEditor();
  await editor.saving.savePersonalCanvas('auto');

  const places = saves.map(({ tiles }) => tiles.map(({ x, y, width, height }) => [x, y, width, height]));
  const [left, right] = [
    [0, 0, 512, 512],
    [1024, 0, 176, 512],
  ];
  // Tiles are 512 wide, so the stroke at 100 lies in the one at x 0 and the stroke at 1100 in the
  // one at x 1024, which is only 1200 - 1024 = 176 wide. The empty one between them is left out,
  // and after the undo the right one is gone too.
  expect(places).toEqual([[left], [left, right], [left]]);
  // The same blob object, not just equal bytes, shows that the left tile was not encoded a second
  // time.
  expect(saves[1]!.tiles[0]!.blob).toBe(saves[0]!.tiles[0]!.blob);
});
