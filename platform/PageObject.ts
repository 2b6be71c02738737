import type { PageTarget } from './BrowserProcess.ts';
import type { DevToolsAnswers } from './devToolsProtocol.ts';

/** An object in a page that the shell has made there, and whose methods it calls. */
export class PageObject {
  readonly page: PageTarget;
  readonly id: string | undefined;

  constructor(page: PageTarget, id: string | undefined) {
    this.page = page;
    this.id = id;
  }

  /**
   * Evaluates an expression, or what it promises, in a world of the shell's own: it sees the page's document, and
   * neither sees the other's variables. For the browser it is the user who does it, so it may open file choosers.
   */
  static async create(page: PageTarget, expression: string): Promise<PageObject> {
    const { session } = page;
    const world = await session.send('Page.createIsolatedWorld', { frameId: page.id, worldName: 'shell' });
    const contextId = world.executionContextId;
    const options = { expression, contextId, awaitPromise: true, userGesture: true };
    return new PageObject(page, getResult(await session.send('Runtime.evaluate', options)).objectId);
  }

  /** Argument and answer are copied; a promise is waited for. */
  async call(method: string, argument?: unknown): Promise<unknown> {
    const answer = await this.page.session.send('Runtime.callFunctionOn', {
      objectId: this.id,
      functionDeclaration: `function (argument) { return this.${method}(argument); }`,
      arguments: [{ value: argument }],
      awaitPromise: true,
      returnByValue: true,
    });
    return getResult(answer).value;
  }
}

function getResult({ result, exceptionDetails }: DevToolsAnswers['Runtime.evaluate']) {
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result;
}
