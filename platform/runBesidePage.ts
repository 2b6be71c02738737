import type { PageTarget } from './BrowserProcess.ts';
import type { RemoteObject } from './devToolsProtocol.ts';

export interface RunOptions {
  /** The browser opens file choosers and windows only for a user who has just done something. */
  userGesture?: boolean;
  /** Answers a reference in place of the value. */
  byReference?: boolean;
}

/**
 * Evaluates an expression in a world of the shell's own: it sees the page's document, and neither sees the other's
 * variables. They last as long as the document. Waits for a promise.
 */
export async function runBesidePage(
  { id, session }: PageTarget,
  expression: string,
  { userGesture = false, byReference = false }: RunOptions = {},
): Promise<RemoteObject> {
  const world = await session.send('Page.createIsolatedWorld', { frameId: id, worldName: 'shell' });
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression,
    contextId: world.executionContextId,
    awaitPromise: true,
    returnByValue: !byReference,
    userGesture,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result;
}
