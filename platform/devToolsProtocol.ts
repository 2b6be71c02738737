// What the shell reads of the browser's DevTools protocol: the shapes of answers and events.

interface RemoteObject {
  /**
   * Holds primitives and results asked for by value; other objects come as an `objectId`, a handle
   * for later calls.
   */
  value?: unknown;
  objectId?: string;
}

interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
}

export interface BrowserBounds {
  left: number;
  top: number;
  width: number;
  height: number;
  windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
}

/**
 * Headers come as a list because a name may occur twice, as Set-Cookie does.
 */
export interface Header {
  name: string;
  value: string;
}

export interface PausedRequest {
  requestId: string;
  frameId: string;
  resourceType: string;
  request: { url: string; method: string };
  /** These are there once the server has answered. */
  responseStatusCode?: number;
  /**
   * Takes the place of the status code when the request failed; with neither, the request is
   * paused before it is sent.
   */
  responseErrorReason?: string;
  responseHeaders?: Header[];
}

interface EvaluationResult {
  result: RemoteObject;
  /**
   * A script that throws still gets a regular answer, so this must be looked at before `result`. A
   * thrown primitive may have no `description`, which leaves `text`.
   */
  exceptionDetails?: { text: string; exception?: { description?: string } };
}

/**
 * Keyed by method name, so that the name alone gives the answer's type; nothing checks the shape
 * at run time.
 */
export interface DevToolsAnswers {
  'Browser.getVersion': { product: string };
  'Browser.getWindowForTarget': { windowId: number; bounds: BrowserBounds };
  'DOM.getFileInfo': { path: string };
  'Fetch.getResponseBody': { body: string; base64Encoded: boolean };
  'Page.createIsolatedWorld': { executionContextId: number };
  'Runtime.callFunctionOn': EvaluationResult;
  'Runtime.evaluate': EvaluationResult;
  'Runtime.getProperties': { result: { name: string; value?: RemoteObject }[] };
}

export interface DevToolsEvents {
  'Fetch.requestPaused': PausedRequest;
  'Inspector.targetCrashed': object;
  'Page.fileChooserOpened': { backendNodeId: number };
  'Page.frameNavigated': { frame: { id: string; parentId?: string } };
  'Page.frameRequestedNavigation': { frameId: string };
  'Page.frameStartedNavigating': { frameId: string };
  'Page.frameStoppedLoading': { frameId: string };
  'Page.javascriptDialogOpening': { type: string };
  'Page.loadEventFired': object;
  'Runtime.bindingCalled': { name: string; payload: string; executionContextId: number };
  'Runtime.executionContextCreated': {
    /**
     * `isDefault` tells the page's own world from isolated ones in the same frame. A new document
     * brings new ids.
     */
    context: { id: number; auxData?: { isDefault?: boolean; frameId?: string } };
  };
  'Target.attachedToTarget': { sessionId: string; targetInfo: TargetInfo; waitingForDebugger: boolean };
  'Target.detachedFromTarget': { sessionId: string };
}
