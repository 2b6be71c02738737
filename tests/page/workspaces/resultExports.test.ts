/*
 * Exports pictures through a bridge whose answer each test sets beforehand, and reads the notice
 * and the toast that follow. A notice reports saved files, while a toast says why nothing was
 * saved. An export that runs by itself differs from a requested one in its wording and in leaving
 * the folder closed. The toast is shared with the rest of the page, so an export may clear only
 * its own text.
 */
import { expect, test, vi } from 'vitest';
import type { ExportResponse } from '../../../shared/records/library.ts';
import { openTestPage } from '../../doubles/openTestPage.ts';

const answer = (names: string[], warnings: string[] = []): ExportResponse => ({
  success: names.length > 0,
  exportedFiles: names.map((fileName) => ({ fileName, fullPath: `/exports/${fileName}` })),
  exportedPaths: names.map((name) => `/exports/${name}`),
  warnings,
});

/** A signed-in page whose exports write what is in `written`. */
async function openExports() {
  // Held in an object so that a test can replace the answer later: the bridge reads `current` anew
  // at each export.
  const written = { current: answer([]) };
  const opened = openTestPage({
    exportImages: async () => written.current,
    openStorageLocation: async () => {},
  });
  const { store, exports } = opened.page;
  await vi.waitUntil(() => store.get().areImageCataloguesLoaded);
  const isFolderOpened = (): boolean => opened.bridge.calls.some(([name]) => name === 'openStorageLocation');
  return { store, exports, notices: opened.page.notices, written, isFolderOpened };
}

const entries = [{ imagePath: '/data/a.png' }];

test('names what was saved, and opens the folder only for somebody who asked for the export', async () => {
  const { store, exports, written, isFolderOpened } = await openExports();
  written.current = answer(['杯子.png']);
  await exports.exportImageResults(entries, { automatic: true });
  expect(store.get().exportNotice).toMatchObject({ title: '自动导出完成', message: '已自动保存：杯子.png' });
  // Checked before the second export, because the list of calls keeps growing and a folder once
  // opened would count from then on.
  expect(isFolderOpened()).toBe(false);

  written.current = answer(['a.png', 'b.png']);
  await exports.exportImageResults(entries);
  // One file is named alone; from two the message gives the number and the names, and the detail
  // lists one full path per line.
  expect(store.get().exportNotice).toMatchObject({
    message: '已保存 2 张：a.png、b.png',
    detail: '/exports/a.png\n/exports/b.png',
  });
  expect(isFolderOpened()).toBe(true);
});

test('an export that writes nothing says why', async () => {
  const { store, exports, written } = await openExports();
  // This English warning marks a cancelled export and is turned into a neutral message. Other
  // warnings, like the one about a skipped file, are shown word for word in the warning tone.
  written.current = answer([], ['Export canceled.']);
  await exports.exportImageResults(entries);
  expect(store.get()).toMatchObject({
    exportPhase: 'idle',
    exportNotice: null,
    toast: { text: '已取消导出，未保存任何图片。', tone: 'normal' },
  });
  written.current = answer([], ['已跳过同名文件：a.png']);
  await exports.exportImageResults(entries);
  expect(store.get().toast).toMatchObject({ text: '已跳过同名文件：a.png', tone: 'warn' });
});

test('the end of an export takes only its own words off the screen', async () => {
  const { store, exports, notices, written } = await openExports();
  written.current = answer(['a.png']);
  await exports.exportImageResults(entries, { automatic: true });
  // The export's own words are gone at its end, so an automatic one leaves no toast behind.
  expect(store.get().toast.text).toBe('');

  // Not awaited yet, so that the other message replaces the toast while the export is still
  // running. Clearing the toast without comparing its text would wipe out that message.
  const exported = exports.exportImageResults(entries, { automatic: true });
  notices.showToast('队列项目失败：价格已上涨', 'warn');
  await exported;
  expect(store.get().toast.text).toBe('队列项目失败：价格已上涨');
});
