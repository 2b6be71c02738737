/*
 * Tries the shell's dialogs for questions, folders and files on a page in a running browser. A
 * test usually opens a dialog without awaiting it, acts on the page as a user would and then
 * awaits the answer. All tests share one shell and run in order: the key listener of the first
 * stays on the page, and the last one crashes the page and destroys the window, so no test that
 * needs them can come after it.
 */
import { once } from 'node:events';
import { mkdir, readdir, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { MessageBoxOptions } from '../../../platform/index.ts';
import { confirmQuit } from '../../doubles/studioSteps.ts';
import { openTestShell, type TestShell } from './openTestShell.ts';

/**
 * The answer is an index into `buttons`: 0 stays and 1 quits. Both the default and the cancel
 * button are 0, so a careless key never quits.
 */
const question: MessageBoxOptions = {
  kind: 'warning',
  title: '退出Tovira AI',
  message: '当前还有未完成任务，确定退出吗？',
  detail: '正在运行：图片生成',
  buttons: ['取消', '退出软件'],
  defaultId: 0,
  cancelId: 0,
};

let app: TestShell;
beforeAll(async () => {
  app = await openTestShell();
});
afterAll(() => app.close());

test('asks over the page, with the keyboard too, whatever the page does with keys', async () => {
  await app.page.evaluate(() => {
    const takeKey = (event: Event) => {
      event.preventDefault();
      event.stopImmediatePropagation();
    };
    // Capturing on `window` comes before the listeners deeper in the page, and the event goes no
    // further from there. A dialog that relied on such listeners would hear no key.
    window.addEventListener('keydown', takeKey, true);
  });
  const answers = [];
  // Tab moves from the default button to the second, and Enter presses it: 1. Enter alone takes
  // the default and Escape the cancel button, both 0.
  for (const keys of [['Tab', 'Enter'], ['Enter'], ['Escape']]) {
    const answer = app.shell.showMessageBox(app.window, question);
    await app.page.getByRole('dialog', { name: question.message }).waitFor();
    for (const key of keys) await app.page.keyboard.press(key);
    answers.push(await answer);
  }
  expect(answers).toEqual([1, 0, 0]);
});

test('withdraws the dialog of a page that was busy for too long', async () => {
  await app.page.evaluate(() => {
    globalThis.dialogLife = [];
    // Watches only the direct children of the root element, where the dialog is put in and taken
    // out, and notes each change in order.
    new MutationObserver((changes) => {
      for (const { addedNodes, removedNodes } of changes) {
        globalThis.dialogLife?.push(...[...addedNodes].map(() => 'drawn'), ...[...removedNodes].map(() => 'withdrawn'));
      }
    }).observe(document.documentElement, { childList: true });
    // The timer lets `evaluate` return first. Without it the call itself would wait out the four
    // seconds in which the page is blocked.
    setTimeout(() => {
      for (const end = Date.now() + 4000; Date.now() < end;);
    });
  });
  // The listener has to stand before the question is asked, because the page of the substitute
  // window is announced only once.
  const opened = new Promise<Page>((resolve) => app.browser.contexts()[0]?.once('page', resolve));
  const answer = app.shell.showMessageBox(app.window, question);
  await confirmQuit(await opened);
  expect(await answer).toBe(1);
  // When the loop ends, the page catches up with its orders: the late dialog is drawn and
  // withdrawn again, which makes two entries and leaves no second question open.
  await app.page.waitForFunction(() => globalThis.dialogLife?.length === 2);
  expect(await app.page.evaluate(() => globalThis.dialogLife)).toEqual(['drawn', 'withdrawn']);
});

test('chooses a folder, also by its path or through a link, and makes a new one', async () => {
  await mkdir(join(app.folder, '别处/成片'), { recursive: true });
  await symlink(join(app.folder, '别处/成片'), join(app.folder, '成片'));
  // Stays open through the whole test and is awaited only at the end. The steps between act on
  // this one dialog.
  const chosen = app.shell.showFolderDialog(app.window, '选择默认导出文件夹');
  expect(await app.shell.showFolderDialog(app.window, '选择默认导出文件夹')).toBe(''); // the second of a double click
  const path = app.page.getByLabel('文件夹路径');
  const choose = app.page.getByRole('button', { name: '选择此文件夹' });
  await path.fill(join(app.folder, 'missing'));
  await choose.click();
  await app.page.getByText('无法打开这个文件夹。').waitFor();
  expect(await path.inputValue()).toBe(join(app.folder, 'missing')); // a second click chooses nothing else
  await path.fill(`"${app.folder}"`); // as Windows copies it
  await path.press('Enter');
  await app.page.getByRole('button', { name: '别处' }).click();
  await vi.waitUntil(async () => (await path.inputValue()).endsWith('别处'));
  // The second press of a double click opens nothing of what lies there.
  await app.page.mouse.down({ clickCount: 2 });
  await app.page.mouse.up({ clickCount: 2 });
  await app.page.getByRole('button', { name: '上一级' }).click();
  await vi.waitUntil(async () => (await path.inputValue()) === app.folder);
  // This is the link, and the folder it leads to is still empty, hence the message that follows.
  await app.page.getByRole('button', { name: '成片' }).click();
  await app.page.getByText('这里没有其他文件夹。').waitFor();
  await app.page.getByRole('button', { name: '新建文件夹' }).click();
  await app.page.getByLabel('新文件夹的名称').fill('十二月');
  // With a name filled in, the same button makes the folder and steps into it, and the dialog
  // stays open.
  await choose.click();
  await vi.waitUntil(async () => (await path.inputValue()).endsWith('十二月'));
  // Opens the name field again but leaves it empty. The button then has to choose the typed path
  // instead of making a folder.
  await app.page.getByRole('button', { name: '新建文件夹' }).click();
  await path.fill(join(app.folder, '别处'));
  await choose.click();
  expect(await chosen).toBe(join(app.folder, '别处'));
  expect(await readdir(join(app.folder, '成片'))).toEqual(['十二月']);
});

test('gives way to the question whether the window may close', async () => {
  // Refuses this one close, so the window lives on for the tests below. The folder dialog is given
  // up all the same and answers with an empty path, as if cancelled.
  app.window.once('close', (event) => event.preventDefault());
  const chosen = app.shell.showFolderDialog(app.window, '选择默认导出文件夹');
  await app.page.getByLabel('文件夹路径').waitFor();
  await app.window.close();
  expect(await chosen).toBe('');
  expect(await app.page.getByLabel('文件夹路径').count()).toBe(0);
});

test('answers the paths of chosen files', async () => {
  const files = [join(app.folder, 'a.png'), join(app.folder, 'b.png')];
  for (const file of files) await writeFile(file, '');
  const { session } = (await app.window.opened).page;
  // Keeps the system's own file chooser from opening, where no test could click. This and the
  // listener have to be in place before the dialog is asked for.
  await session.send('Page.setInterceptFileChooserDialog', { enabled: true });
  session.on('Page.fileChooserOpened', ({ backendNodeId }) => {
    // The node id names the input that wanted the files, and setting them there counts as the
    // user's choice.
    session.post('DOM.setFileInputFiles', { files, backendNodeId });
  });
  expect(await app.shell.showOpenDialog(app.window, { multiple: true, extensions: ['png'] })).toEqual(files);
});

test('asks in a window of its own when the page has crashed or there is none', async () => {
  const [context] = app.browser.contexts();
  // Registered before the crash is ordered, so the event cannot be missed.
  const crashed = once(app.window, 'page-gone');
  app.devTools.send('Page.crash').catch(() => {});
  await crashed;
  // A crashed page and no parent at all have to lead to the same result: a separate window with a
  // working answer.
  for (const parent of [app.window, null]) {
    const opened = new Promise<Page>((resolve) => context?.once('page', resolve));
    const answer = app.shell.showMessageBox(parent, question);
    await confirmQuit(await opened);
    expect(await answer).toBe(1);
  }
  await app.window.destroy();
  const opened = new Promise<Page>((resolve) => context?.once('page', resolve));
  const answer = app.shell.showMessageBox(null, question);
  // Closing the window without pressing a button counts as cancelling and gives `cancelId`, here
  // 0.
  await (await opened).close();
  expect(await answer).toBe(0);

  const next = app.shell.createWindow({ preload: app.preload });
  const { frame } = await next.opened;
  // Waits for the window to open wider than its normal size, since restoring it has a visible
  // effect only then: it falls back to 1320 × 860.
  await vi.waitUntil(async () => (await frame.getBounds()).width > 1320); // not as small as the dialog
  await next.restore();
  expect(await frame.getBounds()).toMatchObject({ width: 1320, height: 860 });
});
