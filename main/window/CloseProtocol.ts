import { randomUUID } from 'node:crypto';
import type { MessageBoxOptions, Preventable } from '../../platform/index.ts';
import { ipcChannels } from '../../shared/ipcChannels.ts';
import type { AppCloseState, CloseConfirmationRequest, CloseConfirmationResponse } from '../../shared/records/app.ts';
import {
  createCloseConfirmationOptions,
  createCloseConfirmationRequest,
  normalizeCloseState,
  shouldConfirmAppClose,
  type UnsavedContent,
} from './closeConfirmation.ts';
import { LastSave, silencePatience } from './LastSave.ts';

/** What the protocol needs of the main window. */
interface ClosableWindow {
  readonly destroyed: boolean;
  readonly loading: boolean;
  send(channel: string, ...args: unknown[]): void;
}

interface CloseProtocolDependencies<Window extends ClosableWindow> {
  platform: string;
  getWindow(): Window | null;
  isSignedIn: () => boolean;
  /** Names the kinds of work under way. */
  collectUpdateInstallBlockers(): string[];
  showMessageBox(window: Window | null, options: MessageBoxOptions): Promise<number>;
  /** Leaves everything in a state from which the next start can go on. */
  prepareForShutdown(): Promise<void>;
  quit(): void;
  openWindow(): void;
  now?(): number;
}

/** The question that the page has been given. */
interface Question {
  requestId: string;
  /** Since when its answer is awaited; null once the shell asks instead. An answer still counts then. */
  askedAt: number | null;
}

/** Decides whether the window may close and the app may end; asks the user first, in the page or, failing that, natively. */
export class CloseProtocol<Window extends ClosableWindow = ClosableWindow> {
  readonly #dependencies: CloseProtocolDependencies<Window>;
  #appCloseState: UnsavedContent = normalizeCloseState(undefined);
  #isApproved = false;
  /** The shell asks, or the user has said yes. */
  #isBusy = false;
  #question: Question | null = null;
  /** What the page deals with: a question that is on the screen, or a save. */
  #requestAtPage: string | undefined;
  /** It has crashed, and the one that follows has yet to say what it holds. */
  #isPageLost = false;
  readonly #lastSave = new LastSave();

  constructor(dependencies: CloseProtocolDependencies<Window>) {
    this.#dependencies = dependencies;
  }

  get isApproved(): boolean {
    return this.#isApproved;
  }

  /** From now on every close and quit passes without a question. */
  allowAppShutdown(): void {
    this.#isApproved = true;
  }

  /** A new window starts without the old one's unsaved work and questions; an approval stays. */
  reset(): void {
    this.#appCloseState = normalizeCloseState(undefined);
    this.#isBusy = false;
    this.#question = null;
    this.#isPageLost = false;
  }

  setCloseState(state: AppCloseState): void {
    this.#appCloseState = normalizeCloseState(state);
    this.#isPageLost = false;
    this.#requestAtPage = state?.requestId;
    this.#lastSave.noteTakenUp(this.#requestAtPage);
  }

  /** The gate of the main window. */
  handleWindowClose(event: Preventable): void {
    const { platform, isSignedIn } = this.#dependencies;
    if (this.#isApproved) return;
    // The cloud may have ended the session of somebody who still works.
    if (shouldConfirmAppClose(isSignedIn()) || this.#appCloseState.hasUnsavedContent) {
      event.preventDefault();
      this.#askInBackground();
    } else if (platform !== 'darwin') {
      this.#isApproved = true; // the app ends with its window
    }
  }

  /** The gate of the whole app. Answers whether quitting goes on. */
  handleBeforeQuit(event: Preventable): boolean {
    const isAnonymous = !this.#dependencies.isSignedIn();
    const isIdle =
      !this.#appCloseState.hasUnsavedContent && this.#dependencies.collectUpdateInstallBlockers().length === 0;
    if (isAnonymous && isIdle) this.#isApproved = true;
    if (this.#isApproved) return true;
    event.preventDefault();
    this.#askInBackground(isAnonymous);
    return false;
  }

  /** While its page hangs, the window can't tell that somebody wants to close it, so they are asked in any case. */
  handlePageHung(): void {
    this.#askInstead();
    this.#askInBackground(true);
  }

  /** The page can no longer answer: it crashed, or was loaded anew. */
  handlePageLost(): void {
    this.#lastSave.end();
    const isAnswerAwaited = typeof this.#question?.askedAt === 'number';
    this.#question = null;
    if (!isAnswerAwaited) return;
    this.#isPageLost = true;
    this.handlePageHung();
  }

  /** The page's answer. One with another id, or from another window, changes nothing. */
  async respond(response: CloseConfirmationResponse, sender: Window): Promise<void> {
    if (!response?.requestId || this.#isApproved || sender !== this.#findWindow()) return;
    this.#lastSave.noteAnswer(response.requestId);
    if (response.requestId !== this.#question?.requestId) return;
    this.#question = null;
    if (response.confirmed) await this.#whileBusy(() => this.#leave()); // the page has saved before it answered
  }

  async confirmAndQuit(forceNative = false): Promise<void> {
    if (this.#isApproved || this.#isBusy) return;
    const now = this.#dependencies.now?.() ?? Date.now();
    const { requestId, askedAt = null } = this.#question ?? {};
    const isShown = this.#requestAtPage === requestId;
    const isPageAsking = askedAt !== null && (isShown || now - askedAt < silencePatience);
    if (isPageAsking && this.#findWindow()) return;
    this.#askInstead();

    const activeWork = this.#dependencies.collectUpdateInstallBlockers();
    if (!forceNative && askedAt === null && this.#askPage(activeWork, now)) return;
    await this.#whileBusy(async () => {
      if (await this.#askNatively(activeWork)) await this.shutDown();
      else this.#stay();
    });
  }

  /** Answers whether the app shall end. It also does when its desktop has gone and nobody can be asked any more. */
  async #askNatively(activeWork: string[]): Promise<boolean> {
    const options = createCloseConfirmationOptions(activeWork, this.#appCloseState);
    try {
      return (await this.#dependencies.showMessageBox(this.#findWindow(), options)) === 1;
    } catch (error) {
      if (this.#findWindow()) throw error;
      return true;
    }
  }

  /** Answers whether the page was asked; its answer arrives in `respond`. */
  #askPage(activeWork: string[], now: number): boolean {
    const window = this.#findWindow();
    if (!window || window.loading) return false;
    const request = createCloseConfirmationRequest(randomUUID(), activeWork, this.#appCloseState);
    this.#question = { requestId: request.requestId, askedAt: now };
    const isSent = sendRequest(window, request);
    if (!isSent) this.#question = null;
    return isSent;
  }

  async #whileBusy(act: () => Promise<void>): Promise<void> {
    this.#isBusy = true;
    await act().finally(() => (this.#isBusy = false));
  }

  /** The page has not answered in time. */
  #askInstead(): void {
    if (this.#question) this.#question.askedAt = null;
  }

  #findWindow(): Window | null {
    const window = this.#dependencies.getWindow();
    return window && !window.destroyed ? window : null;
  }

  /** The window may have gone before the question, with its browser; only macOS has apps without one. */
  #stay(): void {
    if (this.#dependencies.platform !== 'darwin' && !this.#findWindow()) this.#dependencies.openWindow();
  }

  #askInBackground(forceNative = false): void {
    this.confirmAndQuit(forceNative).catch((error: unknown) => console.warn('[close] The question failed.', error));
  }

  /** Ends the app without a question. */
  async shutDown(): Promise<void> {
    await this.#letPageSave();
    await this.#leave();
  }

  /** The system ends the app: there is time for nothing but what the page has not saved. */
  async endAtOnce(): Promise<void> {
    await this.#whileBusy(() => this.#letPageSave());
    this.#isApproved = true;
    this.#dependencies.quit();
  }

  async #leave(): Promise<void> {
    await this.#dependencies.prepareForShutdown();
    this.#isApproved = true;
    this.#dependencies.quit();
  }

  /** Completes when the page has saved, or can't. The sign-in screen has nothing to save. */
  async #letPageSave(): Promise<void> {
    const window = this.#findWindow();
    const mayHoldWork = this.#dependencies.isSignedIn() || this.#appCloseState.hasUnsavedContent;
    if (!window || window.loading || this.#isPageLost || !mayHoldWork) return;
    const request = createCloseConfirmationRequest(randomUUID(), [], this.#appCloseState);
    await this.#lastSave.request(request.requestId, () => sendRequest(window, { ...request, isDecided: true }));
  }
}

function sendRequest(window: ClosableWindow, request: CloseConfirmationRequest): boolean {
  try {
    window.send(ipcChannels.appCloseRequested, request);
    return true;
  } catch {
    return false;
  }
}
