import type { DesktopShell } from '../platform/index.ts';
import type { IpcHandlers, RequestContext } from './handlers/IpcHandlers.ts';
import type { AccountService } from './account/AccountService.ts';

type AnyHandler = (context: RequestContext, ...args: unknown[]) => unknown;

/** Lets the handlers answer the page. Who asks is what the signed-in session says, never what the page says. */
export function registerIpc(
  shell: Pick<DesktopShell, 'handle'>,
  accountService: Pick<AccountService, 'requireSession'>,
  handlers: Partial<IpcHandlers>,
): void {
  for (const [channel, handler] of Object.entries(handlers)) {
    shell.handle(channel, ({ window }, ...args) => {
      const context: RequestContext = {
        sender: window,
        get userId() {
          return accountService.requireSession().userId;
        },
      };
      return (handler as AnyHandler)(context, ...args);
    });
  }
}
