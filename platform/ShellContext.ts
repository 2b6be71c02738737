import type { BrowserProcess } from './BrowserProcess.ts';
import type { LoopbackServer } from './LoopbackServer.ts';
import type { RequestHandlers } from './RequestHandlers.ts';
import type { RequestInterceptor } from './RequestInterceptor.ts';

/** What the shell's windows share. */
export interface ShellContext {
  readonly origin: string;
  readonly isDevelopment: boolean;
  /** The menu bar's shortcuts work in the pages. */
  hasMenu: boolean;
  readonly loopback: LoopbackServer;
  readonly interceptor: RequestInterceptor;
  readonly handlers: RequestHandlers;
  getBrowser(): Promise<BrowserProcess>;
  onSessionEnd(): void;
}
