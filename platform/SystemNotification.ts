/*
 * Makes a notification inside the window's page, where `show` builds it from the stored texts, and
 * passes its click back as an event of this object.
 */
import { EventEmitter } from 'node:events';
import { PageObject } from './PageObject.ts';
import type { ShellWindow } from './ShellWindow.ts';

/** A notification of the system. Emits "click" when the user presses it. */
export class SystemNotification extends EventEmitter<{ click: [] }> {
  readonly #window: ShellWindow;
  readonly #title: string;
  readonly #body: string;

  constructor(window: ShellWindow, { title, body }: { title: string; body: string }) {
    super();
    this.#window = window;
    this.#title = title;
    this.#body = body;
  }

  async show(): Promise<void> {
    const { page } = await this.#window.opened;
    // As JSON, quotes and line breaks in the texts stay inside their string literals.
    const options = JSON.stringify({ body: this.#body, icon: '/.shell/icon.png' });
    const notification = await PageObject.create(
      page,
      `Object.assign(new Notification(${JSON.stringify(this.#title)}, ${options}), {
        waitForClick() {
          return new Promise((resolve) => (this.onclick = () => resolve(this.close())));
        },
      })`,
    );
    // Not awaited: `show` resolves once the notification exists, and a click follows at most once
    // for each call.
    notification.call('waitForClick').then(
      () => this.emit('click'),
      () => {}, // the page has gone
    );
  }
}
