import { once } from 'node:events';
import { withTimeLimit } from '../shared/withTimeLimit.ts';
import type { PageTarget } from './BrowserProcess.ts';
import type { DialogContent, ShellDialog } from './dialogContent.ts';
import { PageObject } from './PageObject.ts';
import type { ShellContext } from './ShellContext.ts';
import { ShellWindow } from './ShellWindow.ts';

type Answer = Awaited<ReturnType<ShellDialog['waitForAnswer']>>;

/** A page that can't draw a dialog in this time has hung. */
const drawingLimit = 1500;

/**
 * Shows one dialog of the shell, question after question: over the page of its window or, where no page can show it,
 * in a window of its own.
 */
export class DialogHost {
  readonly #context: ShellContext;
  /** The text of the script that draws dialogs. */
  readonly #script: string;
  #parent: ShellWindow | null;
  #ownWindow: ShellWindow | undefined;
  #dialog: PageObject | undefined;
  #isClosed = false;

  constructor(context: ShellContext, script: string, parent: ShellWindow | null) {
    this.#context = context;
    this.#script = script;
    this.#parent = parent;
  }

  /** The user's answer; null when the dialog was closed without one. */
  async ask(content: DialogContent): Promise<Answer> {
    if (this.#isClosed) return null;
    const parent = this.#parent;
    if (parent && !parent.destroyed && !parent.loading) {
      try {
        return await this.#askIn((await parent.opened).page, content);
      } catch {
        if (parent.destroyed) return null;
        this.#dialog = undefined; // the page crashed, hangs, or was loaded anew
      }
    }
    this.#parent = null;
    this.#ownWindow ??= await this.#openOwnWindow();
    const { page } = await this.#ownWindow.opened; // fails where no window can open any more
    try {
      return await this.#askIn(page, content);
    } catch (error) {
      if (this.#ownWindow.destroyed) return null;
      throw error;
    }
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    if (this.#ownWindow) await this.#ownWindow.destroy();
    else await this.#dialog?.call('close').catch(() => {}); // the page has gone
  }

  async #askIn(page: PageTarget, content: DialogContent): Promise<Answer> {
    const isNew = !this.#dialog;
    const drawing = this.#draw(page, content);
    const silence = new Error('The page draws no dialog.');
    // A window of its own has nobody to take its place, and the user can close it.
    const drawn = this.#ownWindow ? drawing : withTimeLimit(drawingLimit, silence, () => drawing);
    const { dialog, size } = await drawn.catch((error: unknown) => {
      drawing.then((late) => late.dialog.call('close')).catch(() => {}); // nobody waits for its answer any more
      throw error;
    });
    this.#dialog = dialog;
    if (isNew) await this.#ownWindow?.opened.then(({ frame }) => frame.center(size.width, size.height));
    return (await dialog.call('waitForAnswer')) as Answer;
  }

  async #draw(page: PageTarget, content: DialogContent) {
    const dialog = this.#dialog ?? (await PageObject.create(page, `${this.#script}\nshellDialog`));
    return { dialog, size: (await dialog.call('show', content)) as ReturnType<ShellDialog['show']> };
  }

  async #openOwnWindow(): Promise<ShellWindow> {
    const window = new ShellWindow(this.#context, { path: '/.shell/dialog.html', preload: '' });
    await Promise.race([once(window, 'finished-load'), once(window, 'closed')]);
    return window;
  }
}
