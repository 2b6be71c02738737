/*
 * Tests the steps of an update without a network, with an event emitter in the place of the
 * updater. The client's methods only note their names in calls, so a test decides by emitting
 * events when an update is found, progresses, arrives or fails. What the service makes of them is
 * read from its status and from the collected messages.
 */
import { EventEmitter } from 'node:events';
import { expect, test } from 'vitest';
import { AppUpdateService, type UpdateClient } from '../../../../main/updates/AppUpdateService.ts';

/** A client that does what the test tells it to. */
function openUpdates() {
  const calls: string[] = [];
  const client = Object.assign(new EventEmitter(), {
    checkForUpdates: async () => void calls.push('check'),
    downloadUpdate: async () => void calls.push('download'),
    quitAndInstall: () => void calls.push('install'),
  });
  const updater = client as unknown as UpdateClient;
  const messages: string[] = [];
  const service = new AppUpdateService({
    updater,
    isPackaged: true,
    manualMode: false,
    currentVersion: '1.0.0',
    onStatusChange: ({ message }) => void messages.push(message),
  });
  return { client, updater, calls, messages, service };
}

// Requests at the wrong time must leave no trace: a download before anything is found, an
// installation before the download is complete, and a second check while the first is running.
// Each name therefore stands in calls once.
test('an update is found, fetched and installed, each when it is asked for', async () => {
  const { client, updater, calls, messages, service } = openUpdates();
  expect(updater).toMatchObject({ autoDownload: false, autoInstallOnAppQuit: false });
  await service.downloadUpdate();
  await Promise.all([service.checkForUpdates(), service.checkForUpdates()]);
  client.emit('update-available', { version: '1.1.0', releaseName: ' ' });
  expect(service.getStatus()).toMatchObject({ phase: 'available', availableVersion: '1.1.0' });
  service.installUpdate();
  await service.downloadUpdate();
  // The service learns from the updater's log line that only a part is fetched, here 12%.
  updater.logger?.info('Full: 100 MB, To download: 12 MB (12%)');
  // The status keeps 41.6 while the message rounds it to 42, and a total that is not a number does
  // no harm.
  client.emit('download-progress', { percent: 41.6, transferred: 5, total: Number.NaN, bytesPerSecond: 1 });
  expect(service.getStatus()).toMatchObject({ downloadMode: 'differential', percent: 41.6, transferred: 5 });
  client.emit('update-downloaded', { version: '1.1.0' });
  service.installUpdate();
  expect(calls).toEqual(['check', 'download', 'install']);
  expect(messages).toEqual([
    '正在检查更新…',
    '发现新版本 1.1.0，可立即下载。',
    '正在下载更新…',
    '已启用差分更新，预计下载新版本的 12%。',
    '正在差分下载更新 42%',
    '更新已下载完成，重启软件即可安装。',
  ]);
});

test('a failure is told in a sentence, and the next check starts afresh', async () => {
  const { client, service } = openUpdates();
  client.emit('update-available', { version: '2' });
  const download = service.downloadUpdate();
  // The error arrives while the download is under way, so the message speaks of the download. The
  // technical text of the error does not reach the user.
  client.emit('error', new Error('ETIMEDOUT 10.0.0.1'));
  await download;
  expect(service.getStatus()).toMatchObject({ phase: 'error', message: '更新下载失败，请稍后重试。' });
  await service.checkForUpdates();
  expect(service.getStatus().phase).toBe('checking');
});

test('builds that cannot renew themselves say so and do nothing', async () => {
  const service = new AppUpdateService({ isPackaged: false, manualMode: false, currentVersion: '1' });
  expect(await service.checkForUpdates()).toMatchObject({ phase: 'unsupported', currentVersion: '1' });
});
