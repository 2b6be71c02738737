/*
 * Checks the preview dialog for a finished video and the player that retries a failing source. The
 * dialog gets its work done through callbacks and the clipboard, and the tests read back what it
 * then says in its status line. The player is driven by error events sent to its video element.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { VideoPreviewDialog } from '../../../renderer/workspaces/preview/VideoPreviewDialog.tsx';
import type { VideoPreviewRecord } from '../../../renderer/works/previewRecords.ts';
import { RetryingVideo } from '../../../renderer/workspaces/results/RetryingVideo.tsx';

// Put back here and not at the end of a test, so that a failed expectation leaves no faked timers
// or spies to the next one.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * The records share one `src` and differ in path and title, which is enough to tell them apart
 * when browsing.
 */
const createRecord = (name: string): VideoPreviewRecord => ({
  src: 'data:video/mp4,',
  filePath: `/works/${name}.mp4`,
  title: name,
});

// The export callback has three ways to end: true for a written file, false for a cancelled one,
// which leaves the usual note in place, and a rejection, whose message is shown.
test.for<[string, () => Promise<boolean>, string]>([
  ['has written the file', async () => true, '视频已导出'],
  ['was cancelled', async () => false, '视频效果以最终生成文件为准'],
  ['has failed', () => Promise.reject(new Error('磁盘已满')), '磁盘已满'],
])('an export that %s is told as what it is', async ([, onExport, message]) => {
  const screen = await render(<VideoPreviewDialog video={createRecord('a')} onClose={() => {}} onExport={onExport} />);
  const button = screen.getByRole('button', { name: '导出视频' });
  await button.click();
  // The button is enabled again when the export has ended, so the status read next is the final
  // one.
  await expect.element(button).toBeEnabled();
  await expect.element(screen.getByRole('status')).toHaveTextContent(message);
});

test('a clipboard that refuses the prompt is told', async () => {
  vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValueOnce(new Error('refused'));
  const record = { ...createRecord('a'), promptUsed: '镜头缓慢推近' };
  const screen = await render(<VideoPreviewDialog video={record} onClose={() => {}} />);
  await screen.getByRole('button', { name: '复制' }).click();
  await expect.element(screen.getByRole('status')).toHaveTextContent('复制失败，请手动选择提示词。');
});

test('the arrows browse whatever has the focus', async () => {
  const records = ['a', 'b'].map(createRecord);
  const onNavigate = vi.fn<(record: VideoPreviewRecord) => void>();
  const screen = await render(
    <VideoPreviewDialog
      video={records[0]!}
      navigationVideos={records}
      onNavigate={onNavigate}
      onClose={() => {}}
      onExport={async () => true}
    />,
  );
  (screen.getByRole('button', { name: '导出视频' }).element() as HTMLElement).focus();
  // Starting at the first of two records, the left arrow finds nothing before it and does not wrap
  // around. The right arrow moves to the second, which makes one call in all.
  await userEvent.keyboard('{ArrowLeft}{ArrowRight}');
  expect(onNavigate.mock.calls).toEqual([[records[1]]]);
});

test('a video that cannot be loaded is tried three times and then given up once', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }); // the component's own patience must not end meanwhile
  const onPermanentError = vi.fn<() => void>();
  const screen = await render(<RetryingVideo source="/a.mp4?v=1" preload="none" onPermanentError={onPermanentError} />);
  const video = (): HTMLVideoElement | null => screen.container.querySelector('video');
  // Each error leads to the next address. The source already has a query, so the counter is joined
  // with `&`, and its new value makes the browser load again instead of reusing the failed
  // address.
  for (const address of ['/a.mp4?v=1', '/a.mp4?v=1&media-retry=1', '/a.mp4?v=1&media-retry=2']) {
    await expect.poll(() => video()?.getAttribute('src')).toBe(address);
    expect(onPermanentError).not.toHaveBeenCalled();
    video()?.dispatchEvent(new Event('error'));
  }
  await expect.poll(() => onPermanentError.mock.calls.length).toBe(1);
  // An error that arrives late must not report the failure a second time. The element may be gone
  // by then, hence the `?.`.
  video()?.dispatchEvent(new Event('error'));
  expect(onPermanentError).toHaveBeenCalledOnce();
});
