import { runBesidePage } from './runBesidePage.ts';
import type { ShellWindow } from './ShellWindow.ts';

/** Shows a notification of the system. */
export async function showNotification(
  window: ShellWindow,
  title: string,
  body: string,
  onClick: () => void,
): Promise<void> {
  const { page } = await window.opened;
  const expression = `new Notification(${JSON.stringify(title)}, ${JSON.stringify({ body, icon: '/.shell/icon.png' })})`;
  const notification = await runBesidePage(page, expression, { byReference: true });
  page.session
    .send('Runtime.callFunctionOn', {
      objectId: notification.objectId,
      functionDeclaration: `function () {
        return new Promise((resolve) => (this.onclick = () => (this.close(), resolve())));
      }`,
      awaitPromise: true,
    })
    .then(onClick, () => {}); // the page has gone
}
