import type { IpcAnswer, IpcArguments, IpcRequestChannel } from '../../shared/ipcContract.ts';
import type { ShellWindow } from '../../platform/index.ts';

export interface RequestContext {
  /** The window whose page asks. */
  readonly sender: ShellWindow;
  /** The signed-in user; reading it throws when nobody is signed in. */
  readonly userId: string;
}

type Handler<Channel extends IpcRequestChannel> = (
  context: RequestContext,
  ...args: IpcArguments<Channel>
) => IpcAnswer<Channel> | Promise<IpcAnswer<Channel>>;

/** One handler for each request channel of the named areas; a missing or wrong one does not compile. */
export type IpcHandlers<Area extends string = string> = {
  [Channel in IpcRequestChannel as Channel extends `${Area}:${string}` ? Channel : never]: Handler<Channel>;
};

/** For requests that are the user's own but need no user id. */
export function requireSignedIn(context: RequestContext): string {
  return context.userId;
}
