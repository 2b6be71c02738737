/*
 * Makes the notification inside the window's page and keeps a handle on it, through which the
 * later click is awaited.
 */
import { PageObject } from './PageObject.ts';
import type { ShellWindow } from './ShellWindow.ts';

/** Shows a notification of the system. */
export async function showNotification(
  window: ShellWindow,
  title: string,
  body: string,
  onClick: () => void,
): Promise<void> {
  const { page } = await window.opened;
  // Title and options go in as JSON, so quotes or line breaks in them cannot break the expression.
  const options = JSON.stringify({ body, icon: '/.shell/icon.png' });
  const notification = await PageObject.create(
    page,
    `Object.assign(new Notification(${JSON.stringify(title)}, ${options}), {
      waitForClick() {
        return new Promise((resolve) => (this.onclick = () => resolve(this.close())));
      },
    })`,
  );
  notification.call('waitForClick').then(onClick, () => {}); // the page has gone
}
