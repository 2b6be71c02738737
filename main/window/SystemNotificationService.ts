import type { SystemNotificationRequest } from '../../shared/records/app.ts';

interface NotifiableWindow {
  readonly destroyed: boolean;
  isMinimized(): boolean | Promise<boolean>;
  isFocused(): boolean | Promise<boolean>;
  restore(): void | Promise<void>;
  focus(): void | Promise<void>;
}

interface Notification {
  on(event: 'click', listener: () => void): unknown;
  show(): void | Promise<void>;
}

interface SystemNotificationDependencies<Window extends NotifiableWindow> {
  /** The main window at the time of the call. */
  getWindow(): Window | null;
  createNotification(texts: { title: string; body: string }): Notification;
  isSupported(): boolean;
}

/** Tells the user of things that happened while the window was not in front; each thing once. */
export class SystemNotificationService<Window extends NotifiableWindow = NotifiableWindow> {
  readonly #dependencies: SystemNotificationDependencies<Window>;
  readonly #shownRequestIds = new Set<string>();

  constructor(dependencies: SystemNotificationDependencies<Window>) {
    this.#dependencies = dependencies;
  }

  /** True only when a notification of the system was shown. */
  async show(request: SystemNotificationRequest): Promise<boolean> {
    const id = typeof request?.id === 'string' ? request.id.trim() : '';
    if (!id || this.#shownRequestIds.has(id) || !this.#dependencies.isSupported()) return false;
    const window = this.#getUsableWindow();
    if (!window) return false;
    this.#shownRequestIds.add(id); // a second request must not overtake this one while it waits
    try {
      const isWatched = !(await window.isMinimized()) && (await window.isFocused());
      if (isWatched) return false;
      const notification = this.#dependencies.createNotification({ title: request.title, body: request.body });
      notification.on('click', () => void this.#restoreMainWindow());
      await notification.show();
      return true;
    } catch {
      this.#shownRequestIds.delete(id);
      return false;
    }
  }

  #getUsableWindow(): Window | null {
    const window = this.#dependencies.getWindow();
    return window && !window.destroyed ? window : null;
  }

  async #restoreMainWindow(): Promise<void> {
    const window = this.#getUsableWindow();
    if (!window) return;
    if (await window.isMinimized()) await window.restore();
    await window.focus();
  }
}
