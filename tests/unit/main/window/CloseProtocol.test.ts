/*
 * Drives a CloseProtocol with a fake window, message box, clock and quit steps, and reads the
 * outcome from app.log, app.boxes and window.requests. A test knocks at one of the two gates
 * through isKept; the protocol then puts its question to the page, or to a message box when the
 * page cannot be relied on. The answer of the page comes back through respond, which needs the
 * requestId of the open question and the window that was asked. Each createApp builds its own
 * state, so a test must use the window, app and protocol of one and the same call.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { CloseProtocol } from '../../../../main/window/CloseProtocol.ts';
import type { MessageBoxOptions } from '../../../../platform/index.ts';
import type { CloseConfirmationRequest } from '../../../../shared/records/app.ts';

/**
 * Plays the page. A request with isDecided asks for no answer from the user, only for the work to
 * be saved, so it goes to save; requests therefore holds nothing but real questions.
 */
const createWindow = () => ({
  destroyed: false,
  loading: false,
  requests: [] as CloseConfirmationRequest[],
  // Replaced in createApp, because the reply needs the protocol, which in turn needs this window.
  // send looks save up at each call, so the later one is used.
  save: (_request: CloseConfirmationRequest): void => {},
  send(_channel: string, message: unknown) {
    const request = message as CloseConfirmationRequest;
    if (request.isDecided) this.save(request);
    else this.requests.push(request);
  },
});

function createApp({ platform = 'win32', isSignedIn = true, work = [] as string[] } = {}) {
  const window = createWindow();
  // The tests change these fields after the protocol is built, and the callbacks below read them
  // at each call. answer is the index of the pressed button, 0 to stay and 1 to quit; an Error
  // makes the box itself fail.
  const app = {
    window: window as typeof window | null,
    now: 0,
    answer: 0 as number | Error,
    boxes: [] as MessageBoxOptions[],
    log: [] as string[],
  };
  const protocol = new CloseProtocol({
    platform,
    getWindow: () => app.window,
    isSignedIn: () => isSignedIn,
    collectUpdateInstallBlockers: () => work,
    showMessageBox: async (_window, options) => {
      app.boxes.push(options);
      if (app.answer instanceof Error) throw app.answer;
      return app.answer;
    },
    prepareForShutdown: async () => void app.log.push('prepare'),
    quit: () => void app.log.push('quit'),
    openWindow: () => void app.log.push('open'),
    now: () => app.now,
  });
  // A page in good order: it notes the save and confirms at once, with the id it was sent. This is
  // why 'save' comes before 'prepare' in the logs.
  window.save = ({ requestId }) => {
    app.log.push('save');
    void protocol.respond({ requestId, confirmed: true }, window);
  };
  /** Whether the window, or the app, stays. */
  const isKept = (gate: 'handleWindowClose' | 'handleBeforeQuit') => {
    // A gate holds the window or the app by calling preventDefault, so one call or more means that
    // it stays.
    const preventDefault = vi.fn<() => void>();
    protocol[gate]({ preventDefault });
    return preventDefault.mock.calls.length > 0;
  };
  return { app, window, protocol, isKept };
}

test('the page is asked once, and only its own answer to this question counts', async () => {
  const { app, window, protocol, isKept } = createApp({ work: ['图片生成', '文件导出'] });
  // Eleven labels go in. The blank one is dropped, the others are trimmed, and the list stops
  // after eight: 画布 and 草稿0 to 草稿6, while 草稿7 and 草稿8 are left out.
  const labels = ['画布', ' ', ...Array.from({ length: 9 }, (_, index) => ` 草稿${index} `)];
  protocol.setCloseState({ hasUnsavedContent: true, unsavedContentLabels: labels });
  // The second attempt is held as well but must not send another request; the match below also
  // fails if the list has more than one entry.
  expect([isKept('handleWindowClose'), isKept('handleWindowClose')]).toEqual([true, true]);
  expect(window.requests).toMatchObject([
    {
      message: '当前还有未完成任务，确定退出吗？',
      detailLines: [
        '退出后未完成任务和当前状态可能无法恢复。',
        '正在运行：图片生成、文件导出',
        '尚未保存：画布、草稿0、草稿1、草稿2、草稿3、草稿4、草稿5、草稿6',
      ],
    },
  ]);
  const { requestId = '' } = window.requests[0] ?? {};
  // None of these four may end the app. The first has a foreign id and the second comes from
  // another window; the third is a plain no, which uses the question up, so the fourth comes too
  // late although its id was right.
  await protocol.respond({ requestId: 'another', confirmed: true }, window);
  await protocol.respond({ requestId, confirmed: true }, createWindow());
  await protocol.respond({ requestId, confirmed: false }, window);
  await protocol.respond({ requestId, confirmed: true }, window);
  expect(app.log).toEqual([]);

  // Labels count only together with hasUnsavedContent, so the second question has two detail lines
  // instead of three.
  protocol.setCloseState({ hasUnsavedContent: false, unsavedContentLabels: ['画布'] });
  isKept('handleWindowClose');
  const second = window.requests[1];
  expect(second?.detailLines).toHaveLength(2);
  await protocol.respond({ requestId: second?.requestId ?? '', confirmed: true }, window);
  expect(app.log).toEqual(['prepare', 'quit']);
  // After the confirmation both gates must let go, or the quit would be stopped by the very
  // question that led to it.
  expect([isKept('handleWindowClose'), isKept('handleBeforeQuit')]).toEqual([false, false]);
});

test('who reads the question for long is not asked a second time', async () => {
  const { app, window, protocol, isKept } = createApp();
  isKept('handleWindowClose');
  const { requestId = '' } = window.requests[0] ?? {};
  // By naming the requestId the page says that it still shows the question. From then on a long
  // silence is the user's, not a fault of the page, so even 60 seconds later no box appears.
  protocol.setCloseState({ hasUnsavedContent: true, requestId });
  app.now = 60_000;
  expect([isKept('handleWindowClose'), isKept('handleBeforeQuit')]).toEqual([true, true]);
  expect([window.requests.length, app.boxes.length]).toEqual([1, 0]);

  // The clock still stands at 60,000, so without the requestId the next attempt finds a page that
  // has been silent too long and turns to the box.
  protocol.setCloseState({ hasUnsavedContent: true }); // the page draws it no longer
  isKept('handleWindowClose');
  await vi.waitFor(() => expect(app.boxes).toHaveLength(1));
});

// Each row gives the steps expected after the user chose to quit in the box. A crashed page has
// nothing left to save with, so its row lacks 'save'; a silent one is still told to save first.
test.each<[string, string[], (setting: ReturnType<typeof createApp>) => void]>([
  ['was asked and crashed', ['prepare', 'quit'], ({ protocol }) => protocol.handlePageLost()],
  [
    'has been silent for three seconds when the user tries again',
    ['save', 'prepare', 'quit'],
    ({ app, isKept }) => {
      // Exactly 3000 ms is already enough. Time alone opens no box here; it takes another attempt
      // to close.
      app.now = 3000;
      isKept('handleWindowClose');
    },
  ],
])('the shell asks when the page %s', async (_name, steps, lose) => {
  const setting = createApp();
  const { app, window, protocol, isKept } = setting;
  isKept('handleWindowClose');
  // Set before the page is lost, because the box may ask for its answer at once.
  app.answer = 1;
  lose(setting);
  await vi.waitFor(() => expect(app.log).toEqual(steps));
  // Button 0 is both the default and the cancel button, so confirming or dismissing the box
  // without a choice keeps the app open.
  expect(app.boxes).toMatchObject([{ kind: 'question', buttons: ['取消', '退出软件'], defaultId: 0, cancelId: 0 }]);
  // The page wakes up late and confirms the old question. The box has decided by then, so no step
  // may run twice.
  await protocol.respond({ requestId: window.requests[0]?.requestId ?? '', confirmed: true }, window);
  expect(app.log).toEqual(steps);
});

test('who has only thought about the question for long is heard by the page too', async () => {
  const { app, window, protocol, isKept } = createApp();
  isKept('handleWindowClose');
  // The second attempt opens the box and the third must not open another. Since answer is 0 the
  // box is cancelled, but the question in the page stays valid, and confirming it there still ends
  // the app.
  app.now = 3000;
  isKept('handleWindowClose');
  isKept('handleWindowClose');
  await vi.waitFor(() => expect(app.boxes).toHaveLength(1)); // and cancelled
  await protocol.respond({ requestId: window.requests[0]?.requestId ?? '', confirmed: true }, window);
  expect(app.log).toEqual(['prepare', 'quit']);
});

test('people are asked once whether to leave a page that hangs', async () => {
  const { app, protocol } = createApp();
  app.answer = 1;
  // A page can be reported as hung repeatedly; the second report must not open a second box.
  protocol.handlePageHung();
  protocol.handlePageHung();
  await vi.waitFor(() => expect(app.log).toEqual(['save', 'prepare', 'quit']));
  expect(app.boxes).toHaveLength(1);
});

// The number is the moment at which the app must quit. The first page reports that it is at work
// and finishes after 8 s, the second reports the same but never finishes and is given up at 20 s,
// and the third says nothing and is given up at 3 s.
test.each([
  ['has saved', 8000, (end: () => void) => void setTimeout(end, 8000)],
  ['has hung while it saved', 20_000, () => {}],
  ['is silent', 3000, null],
])('an end that nobody chose waits until the page %s', async (_name, time, save) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { app, window, protocol, isKept } = createApp();
  window.save = ({ requestId }) => {
    if (!save) return;
    // Naming the request shows that the page has heard it, which lengthens the wait from 3 s to at
    // most 20 s.
    protocol.setCloseState({ hasUnsavedContent: true, requestId });
    save(() => void protocol.respond({ requestId, confirmed: true }, window));
  };
  const ended = protocol.endAtOnce();
  expect(isKept('handleWindowClose')).toBe(true); // an interrupt reaches the browser as well
  // One millisecond before the limit nothing may have happened; the next one brings the quit.
  await vi.advanceTimersByTimeAsync(time - 1);
  expect(app.log).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  await ended;
  // Nobody is asked, neither by a box nor by the page, and 'prepare' does not run here, unlike
  // after an end that the user chose.
  expect([app.log, app.boxes, window.requests]).toEqual([['quit'], [], []]);
});

test('a window that went with its question comes back when the user stays', async () => {
  const { app, window, isKept } = createApp();
  isKept('handleWindowClose');
  // The page can no longer answer, so the quit leads to the box. Its answer is 0, to stay, and as
  // no window is left, one has to be opened.
  window.destroyed = true;
  expect(isKept('handleBeforeQuit')).toBe(true);
  await vi.waitFor(() => expect(app.log).toEqual(['open']));
});

test('the app ends when no window is left and none can open to ask', async () => {
  const { app, window, isKept } = createApp();
  window.destroyed = true;
  // When even the box fails there is no way left to ask. Holding the app would leave it running
  // without a window, so the failure counts as a yes.
  app.answer = new Error('no display');
  expect(isKept('handleBeforeQuit')).toBe(true);
  await vi.waitFor(() => expect(app.log).toEqual(['prepare', 'quit']));
});

test('whoever has unsaved work is asked, also when the cloud has ended the session', async () => {
  const { app, window, protocol, isKept } = createApp({ isSignedIn: false });
  // Being signed out does not skip the question here: the unsaved content alone is enough for it.
  protocol.setCloseState({ hasUnsavedContent: true, unsavedContentLabels: ['AI修图'] });
  expect(isKept('handleWindowClose')).toBe(true);
  await protocol.respond({ requestId: window.requests[0]?.requestId ?? '', confirmed: true }, window);
  expect(app.log).toEqual(['prepare', 'quit']);
});

test('without a session nothing is asked unless work is running', async () => {
  const windows = createApp({ isSignedIn: false, work: ['文件导出'] });
  // With 'win32' and no session, a running export holds neither gate.
  expect([windows.isKept('handleWindowClose'), windows.isKept('handleBeforeQuit')]).toEqual([false, false]);

  // With 'darwin' the window may go, but quitting would end the export, so only that gate holds
  // and asks. Without work, as in the last line, it lets go too.
  const mac = createApp({ isSignedIn: false, work: ['文件导出'], platform: 'darwin' });
  expect([mac.isKept('handleWindowClose'), mac.isKept('handleBeforeQuit')]).toEqual([false, true]);
  await vi.waitFor(() => expect(mac.app.boxes).toHaveLength(1));
  expect(createApp({ isSignedIn: false, platform: 'darwin' }).isKept('handleBeforeQuit')).toBe(false);
});
