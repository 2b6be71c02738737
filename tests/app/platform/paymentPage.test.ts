/*
 * Shows payment pages in an embedded view without touching the real hosts. Every connection the
 * shell opens is led to one local server, which picks its answer from `contents` by host and path,
 * while `reached` gathers the hosts that were asked for. The first test checks that a page gets
 * its scripts, pictures and frames from other hosts; the second that a picture which never arrives
 * does not hold the page back.
 */
import { connect } from 'node:net';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { isAllowedAlipayCheckoutNavigation } from '../../../main/billing/alipayCheckoutUrl.ts';
import { startSecureServer } from '../../doubles/startSecureServer.ts';
import { openTestShell, type TestShell } from './openTestShell.ts';

const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"/>';
/**
 * Keys are the host followed directly by the path, as the server joins them: "img.alicdn.com" and
 * "/qr.svg" give "img.alicdn.com/qr.svg".
 */
const contents: Record<string, [type: string, body: string]> = {
  'openapi.alipay.com/gateway.do': [
    'text/html',
    `<title>付款</title><script src="https://gw.alipayobjects.com/pay.js"></script>
    <img src="https://img.alicdn.com/qr.svg"><iframe src="https://qr.example.com/code"></iframe>`,
  ],
  'openapi.alipay.com/slow': ['text/html', `<title>付款码</title><img src="https://img.alicdn.com/never.svg">`],
  'gw.alipayobjects.com/pay.js': ['text/javascript', 'document.title += "，已就绪"'],
  'img.alicdn.com/qr.svg': ['image/svg+xml', picture],
  'qr.example.com/code': ['text/html', `二维码<img src="https://static.example.org/dot.svg">`],
  'static.example.org/dot.svg': ['image/svg+xml', picture],
};

let app: TestShell;
let secure: Awaited<ReturnType<typeof startSecureServer>>;
const reached = new Set<string>();
beforeAll(async () => {
  secure = await startSecureServer(({ headers: { host }, url }, response) => {
    // Returning without an answer leaves this picture loading for good.
    if (url === '/never.svg') return;
    const [type, body] = contents[`${host}${url}`] ?? ['text/html', ''];
    response.setHeader('Content-Type', `${type}; charset=utf-8`).end(body);
  });
  app = await openTestShell(undefined, {
    // The host is only noted; the line itself goes to the local server, whichever name was asked
    // for.
    openLine: async (host) => {
      reached.add(host);
      return connect(secure.port, '127.0.0.1');
    },
  });
});
afterAll(async () => {
  await app.close();
  secure.close();
});

test('a payment page shows what it loads from elsewhere, but leads nowhere else', async () => {
  // The local server answers in the name of the payment hosts, so certificate errors must not stop
  // the page.
  await app.devTools.send('Security.setIgnoreCertificateErrors', { ignore: true });
  const view = app.shell.createView(app.window, (url) => isAllowedAlipayCheckoutNavigation(url, 'production'));
  await view.load('https://openapi.alipay.com/gateway.do', { x: 300, y: 200, width: 284, height: 284 });
  const frame = await vi.waitUntil(() => app.page.frame({ url: 'https://openapi.alipay.com/gateway.do' }));
  // The second half of the title is added by the script from another host, so it proves that the
  // script ran.
  expect(await frame.title()).toBe('付款，已就绪');
  // The natural width is 0 until a picture has loaded, and 7 is the width of `picture`.
  const readPicture = () => frame.locator('img').evaluate((image: HTMLImageElement) => image.naturalWidth);
  await expect.poll(readPicture).toBe(7);
  const inner = await vi.waitUntil(() => app.page.frame({ url: 'https://qr.example.com/code' }));
  await expect.poll(() => inner.locator('img').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(7);

  await frame.evaluate(() => void (location.href = 'https://qr.example.com/elsewhere'));
  await view.close();
  // The six addresses in `contents` lie on five hosts. The set must match exactly, so a host too
  // many fails as well as one too few.
  expect(reached).toEqual(new Set(Object.keys(contents).map((address) => address.split('/')[0])));
});

test('a page shows although one of its pictures never comes, and makes way for a question', async () => {
  await app.page.evaluate(() => void (document.body.style.minHeight = '100vh'));
  const view = app.shell.createView(app.window, () => true);
  await view.load('https://openapi.alipay.com/slow', { x: 300, y: 200, width: 284, height: 284 });
  const frame = await vi.waitUntil(() => app.page.frame({ url: 'https://openapi.alipay.com/slow' }));
  expect(await frame.title()).toBe('付款码');
  const element = app.page.locator('[popover]');
  const setInert = (isInert: boolean) => app.page.evaluate((inert) => void (document.body.inert = inert), isInert);
  // The view hides while the page's body is inert and comes back afterwards. Visibility is read
  // once after each change, without polling.
  for (const isAsking of [false, true, false]) {
    await setInert(isAsking);
    expect(await element.isVisible()).toBe(!isAsking);
  }
  await view.close();
});
