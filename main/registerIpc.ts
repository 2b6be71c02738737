import type { DesktopShell } from '../platform/index.ts';
import type { IpcHandlers, RequestContext } from './handlers/IpcHandlers.ts';
import type { AccountTransitions } from './AccountTransitions.ts';

type AnyHandler = (context: RequestContext, ...args: unknown[]) => unknown;

/** Lets the handlers answer the page. Who asks is who has signed in, never whom the page names. */
export function registerIpc(
  shell: Pick<DesktopShell, 'handle'>,
  accountTransitions: Pick<AccountTransitions, 'requireUserId'>,
  handlers: IpcHandlers,
): void {
  for (const [channel, handler] of Object.entries(handlers)) {
    shell.handle(channel, ({ window }, ...args) => {
      const context: RequestContext = {
        sender: window,
        get userId() {
          return accountTransitions.requireUserId();
        },
      };
      return (handler as AnyHandler)(context, ...args);
    });
  }
}
