import { mkdtemp, readlink, rm } from 'node:fs/promises';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { findPage, forgetPage, startApp, type RunningApp } from '../doubles/startApp.ts';
import { startStandIn } from '../doubles/startStandIn.ts';
import { confirmQuit, signIn, signUp } from '../doubles/studioSteps.ts';

const promptLabel = '输入描述（提示词）';
/** Takes connections and never answers. */
const silentBackend = createServer(() => {});
let folder: string;
/**
 * Not reset between tests: if a later start fails, the hook below meets the app of the test
 * before, which has already ended.
 */
let app: RunningApp | undefined;

// Port 0 lets the system choose a free one, which the test reads back from the server's address.
beforeAll(() => new Promise<void>((resolve) => silentBackend.listen(0, '127.0.0.1', resolve)));
afterAll(() => silentBackend.close());
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tovira-closing-'));
});
afterEach(async () => {
  // A signal to a process that has already ended does nothing, so this also suits the tests in
  // which the app is gone. The folder may go only after `ended`, because the app works in it.
  app?.process.kill('SIGTERM');
  await app?.ended;
  await rm(folder, { recursive: true, force: true, maxRetries: 20 }); // a killed app's browser may still write
});

/** Each brings the page into trouble and presses the window's own close button. */
const closings: Record<string, (app: RunningApp) => Promise<void>> = {
  'the backend never answers': ({ page }) => page.close({ runBeforeUnload: true }),
  'the page hangs before it is ready': async ({ page }) => {
    // The endless loop keeps the page's only thread busy, so this promise cannot resolve. Awaiting
    // it would stop the test before the close.
    page.evaluate('for (;;);').catch(() => undefined);
    await page.close({ runBeforeUnload: true });
  },
  'the page has crashed': async ({ page }) => {
    // The target's id is read while the page can still answer. The close then goes through a
    // session of the browser, since that of the crashed page is no use any more.
    const devTools = await page.context().newCDPSession(page);
    const { targetInfo } = await devTools.send('Target.getTargetInfo');
    const browser = await page.context().browser()!.newBrowserCDPSession();
    // Listens before the crash is ordered, or the event could pass unnoticed. The command itself
    // is not awaited, because a crashed page may never reply.
    const crashed = page.waitForEvent('crash');
    devTools.send('Page.crash').catch(() => undefined);
    await crashed;
    await browser.send('Target.closeTarget', { targetId: targetInfo.targetId });
  },
};

test.for(Object.entries(closings))('the window closes while %s', async ([, close]) => {
  // `address()` may also give a string or null, but not for a server that listens on a TCP port,
  // as this one does since `beforeAll`.
  const { port } = silentBackend.address() as AddressInfo;
  app = await startApp({ folder, backendUrl: `http://127.0.0.1:${port}` });
  close(app).catch(() => undefined); // the app may be gone before its browser answers
  expect(await app.ended).toBe(0);
});

test('nothing goes on when the process that started app and backend is killed', async () => {
  app = await startApp({ folder });
  const { backendUrl } = await app.page.evaluate(() => window.lensmora.getPaths());
  const closed = app.page.waitForEvent('close');
  await app.kill();
  await closed;
  // Any response counts as alive, even one with an error status. Only a connection that fails
  // gives false.
  const isAnswering = () =>
    fetch(backendUrl).then(
      () => true,
      () => false,
    );
  await expect.poll(isAnswering).toBe(false);
});

/**
 * Chromium's lock on Linux is a link whose target is the host name, a dash and the process id.
 * Host names may contain dashes themselves, so the last part is taken: "my-host-4711" gives 4711.
 */
async function readBrowserPid(): Promise<number> {
  const lock = await readlink(join(folder, 'app/page-profile/SingletonLock'));
  return Number(lock.split('-').at(-1));
}

test('the app ends when the system ends its browser, as at the end of the day', async () => {
  const backend = await startStandIn();
  try {
    app = await startApp({ folder, backendUrl: backend.url });
    await signUp(app.page);
    process.kill(await readBrowserPid(), 'SIGTERM');
    expect(await app.ended).toBe(0);
  } finally {
    await backend.stop();
  }
});

test('an app that the system ends saves the last edit first', async () => {
  const backend = await startStandIn();
  try {
    app = await startApp({ folder, backendUrl: backend.url });
    await signUp(app.page);
    await app.page.getByRole('button', { name: '无限画布', exact: true }).click();
    await app.page.getByRole('tab', { name: '无限画布' }).click();
    await app.page.getByRole('button', { name: /^快速上架/ }).click();
    await app.page.getByText('7 节点').waitFor();
    // No wait for saving stands between the seven nodes and the signal, so the app has to store
    // what is still open on its way out. The second start uses the same folder and looks for it.
    app.process.kill('SIGTERM');
    expect(await app.ended).toBe(0);
    app = await startApp({ folder, backendUrl: backend.url });
    await signIn(app.page);
    await app.page.getByText('剩余积分').first().waitFor();
    // Runs inside the page and so can use nothing from this scope. Without a project it gives
    // undefined, which fails the comparison with 7.
    const countNodes = async () => {
      const [project] = await window.lensmora.listCanvasProjects();
      return project && (await window.lensmora.getCanvasProject(project.id))?.workflowNodes?.length;
    };
    expect(await app.page.evaluate(countNodes)).toBe(7);
  } finally {
    await backend.stop();
  }
});

test('a browser that dies takes no work along', async () => {
  const backend = await startStandIn();
  try {
    app = await startApp({ folder, backendUrl: backend.url });
    await signUp(app.page);
    await app.page.getByLabel(promptLabel).fill('放在木桌上');
    const readKept = () =>
      app?.page.evaluate(async () => {
        const session = await window.lensmora.getSession();
        return window.lensmora.getGenerationWorkspaceSnapshot(session?.userId ?? '');
      });
    // SIGKILL leaves the browser no time to save, so the text must have been kept before the kill.
    await expect.poll(readKept).toContain('放在木桌上');
    const userData = join(folder, 'app');
    // Comes before the kill, so that the page found afterwards belongs to the new browser and not
    // to the dead one.
    await forgetPage(userData);
    process.kill(await readBrowserPid(), 'SIGKILL');
    const page = await findPage(userData);
    await expect.poll(() => page.getByLabel(promptLabel).inputValue()).toBe('放在木桌上');
    page.close({ runBeforeUnload: true }).catch(() => undefined);
    await confirmQuit(page);
    expect(await app.ended).toBe(0);
  } finally {
    await backend.stop();
  }
});

test('a page that draws nothing any more is asked once, then the shell asks', async () => {
  const backend = await startStandIn();
  try {
    app = await startApp({ folder, backendUrl: backend.url });
    const { page } = app;
    await signUp(page);
    await page.getByText('剩余积分').first().waitFor();
    await page.evaluate('document.body.replaceChildren()');
    const quit = page.getByRole('button', { name: '退出软件' });
    const devTools = await page.context().newCDPSession(page);
    // Asks again every 100 ms until the shell's own question shows, because the emptied page can
    // no longer show one. The replies are not awaited, since a close that is held back may leave
    // them open.
    while (!(await quit.isVisible())) {
      devTools.send('Page.close').catch(() => undefined);
      await delay(100);
    }
    await confirmQuit(page);
    expect(await app.ended).toBe(0);
  } finally {
    await backend.stop();
  }
});
