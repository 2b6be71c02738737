/*
 * Turns tables of channel names into the methods that the page calls. The tables serve twice: the
 * types derive signatures from them, and the builder loops over them to create the functions.
 * Methods that need more than a plain invoke are written out by hand beside them. A call passes
 * through an error wrapper to the messaging object, and its answer or failure comes back the same
 * way. Nothing is remembered here between calls, so any caching has to sit in the messaging that
 * is passed in.
 */
import { ipcChannels } from '../shared/ipcChannels.ts';
import type { IpcAnswer, IpcArguments, IpcEventChannel, IpcEvents, IpcRequestChannel } from '../shared/ipcContract.ts';
import type { WorkspaceChange } from '../shared/records/workspaceChange.ts';
import type { GenerationJob } from '../shared/records/generation.ts';
import type { PromptDelivery } from '../shared/records/prompt.ts';
import { ObstacleError, readObstacle } from '../shared/obstacles.ts';
import { toUserFacingErrorMessage } from '../shared/toUserFacingErrorMessage.ts';

/** What the window system offers beside the page. */
export interface PageMessaging {
  /**
   * A plain value, not a call: it is read once, while the API is being built.
   */
  platform: string;
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
  getPathForFile(file: File): string;
}

/**
 * Maps a channel with an empty argument tuple to its own name and any other to never, which drops
 * out of the union. Listing a channel that takes arguments among the questions therefore fails to
 * compile, instead of losing those arguments at run time.
 */
type QuestionChannel = {
  [Channel in IpcRequestChannel]: IpcArguments<Channel> extends [] ? Channel : never;
}[IpcRequestChannel];

/** The questions without arguments, of which nothing but their name travels. */
const questionChannels = {
  getPaths: ipcChannels.appGetPaths,
  getAppUpdateStatus: ipcChannels.appUpdateGetStatus,
  checkForAppUpdate: ipcChannels.appUpdateCheck,
  downloadAppUpdate: ipcChannels.appUpdateDownload,
  installAppUpdate: ipcChannels.appUpdateInstall,
  getSession: ipcChannels.authGetSession,
  getRememberedSession: ipcChannels.authGetRemembered,
  resumeRememberedSession: ipcChannels.authResumeRemembered,
  listAccounts: ipcChannels.authListAccounts,
  getSavedAuthCredentials: ipcChannels.authGetSavedCredentials,
  clearSavedAuthCredentials: ipcChannels.authClearSavedCredentials,
  logout: ipcChannels.authLogout,
  getPromptServiceConfig: ipcChannels.promptGetConfig,
  getWallet: ipcChannels.billingGetWallet,
  getPaymentConfig: ipcChannels.paymentsGetConfig,
  listManagedImageModels: ipcChannels.modelsListImages,
  listDomesticImageModels: ipcChannels.modelsListDomesticImages,
  listManagedVideoModels: ipcChannels.modelsListVideos,
  selectImage: ipcChannels.imageSelect,
  selectImages: ipcChannels.imageSelectMany,
  listAiRatioAdaptationTasks: ipcChannels.imageListAiRatioAdaptationTasks,
  listTrashedHistory: ipcChannels.historyListTrash,
  listGalleryItems: ipcChannels.galleryList,
  selectExportFolder: ipcChannels.exportSelectDir,
  listCanvasProjects: ipcChannels.canvasListProjects,
  selectCanvasWatchDirectory: ipcChannels.canvasWatchSelectDirectory,
} as const satisfies Record<string, QuestionChannel>;

/** The requests whose arguments travel as they are. */
const requestChannels = {
  showSystemNotification: ipcChannels.appShowNotification,
  setAppCloseState: ipcChannels.appSetCloseState,
  respondToAppClose: ipcChannels.appCloseRespond,
  getStorageStatus: ipcChannels.storageGetStatus,
  openStorageLocation: ipcChannels.storageOpenLocation,
  setCloudCacheLimit: ipcChannels.storageSetCloudCacheLimit,
  cleanupStorage: ipcChannels.storageCleanup,
  deleteAccount: ipcChannels.authDeleteAccount,
  saveAuthCredentials: ipcChannels.authSaveSavedCredentials,
  signUp: ipcChannels.authSignUp,
  login: ipcChannels.authLogin,
  updateAccountName: ipcChannels.authUpdateAccountName,
  getAccountAvatar: ipcChannels.authGetAccountAvatar,
  updateAccountAvatar: ipcChannels.authUpdateAccountAvatar,
  getGenerationWorkspaceSnapshot: ipcChannels.workspaceGetGeneration,
  submitFeedback: ipcChannels.feedbackSubmit,
  cancelPromptRequest: ipcChannels.promptCancelRequest,
  listWalletTransactions: ipcChannels.billingListTransactions,
  listWalletTransactionPage: ipcChannels.billingListTransactionPage,
  listDailyUsageTransactions: ipcChannels.billingListDailyUsageTransactions,
  createPaymentOrder: ipcChannels.paymentsCreateOrder,
  getPaymentCheckout: ipcChannels.paymentsGetCheckout,
  openAlipayCheckout: ipcChannels.paymentsOpenAlipayCheckout,
  showAlipayEmbeddedCheckout: ipcChannels.paymentsShowAlipayEmbeddedCheckout,
  resizeAlipayEmbeddedCheckout: ipcChannels.paymentsResizeAlipayEmbeddedCheckout,
  closeAlipayEmbeddedCheckout: ipcChannels.paymentsCloseAlipayEmbeddedCheckout,
  refreshPaymentOrder: ipcChannels.paymentsRefreshOrder,
  getPaymentOrder: ipcChannels.paymentsGetOrder,
  listPaymentOrders: ipcChannels.paymentsListOrders,
  confirmMockPayment: ipcChannels.paymentsConfirmMock,
  quoteDomesticImageJob: ipcChannels.modelsQuoteDomesticImage,
  quoteManagedVideoJob: ipcChannels.modelsQuoteVideo,
  importImage: ipcChannels.imageImport,
  persistLocalRatioAdaptation: ipcChannels.imagePersistRatioAdaptation,
  discardLocalRatioAdaptation: ipcChannels.imageDiscardRatioAdaptation,
  listAiRatioAdaptationModels: ipcChannels.imageListAiRatioAdaptationModels,
  quoteAiRatioAdaptation: ipcChannels.imageQuoteAiRatioAdaptation,
  confirmAiRatioAdaptation: ipcChannels.imageConfirmAiRatioAdaptation,
  getAiRatioAdaptationTask: ipcChannels.imageGetAiRatioAdaptationTask,
  retryAiRatioAdaptation: ipcChannels.imageRetryAiRatioAdaptation,
  cancelAiRatioAdaptation: ipcChannels.imageCancelAiRatioAdaptation,
  discardAiRatioAdaptation: ipcChannels.imageDiscardAiRatioAdaptation,
  readLocalImageForCanvas: ipcChannels.imageReadLocalForCanvas,
  generateProductShots: ipcChannels.productGenerate,
  cancelProductJob: ipcChannels.productCancel,
  generateProductVideo: ipcChannels.videoGenerate,
  cancelVideoJob: ipcChannels.videoCancel,
  cancelVideoRequest: ipcChannels.videoCancelRequest,
  trashHistoryJob: ipcChannels.historyTrash,
  restoreHistoryJob: ipcChannels.historyRestore,
  deleteHistoryJobForever: ipcChannels.historyDeleteForever,
  deleteHistoryResult: ipcChannels.historyDeleteResult,
  restoreHistoryResult: ipcChannels.historyRestoreResult,
  deleteHistoryResultForever: ipcChannels.historyDeleteResultForever,
  addGalleryItem: ipcChannels.galleryAdd,
  removeGalleryItem: ipcChannels.galleryRemove,
  reorderGalleryItems: ipcChannels.galleryReorder,
  exportImages: ipcChannels.exportImages,
  exportImagesZip: ipcChannels.exportImagesZip,
  exportVideos: ipcChannels.exportVideos,
  saveEditedImage: ipcChannels.exportSaveEditedImage,
  getCanvasProject: ipcChannels.canvasGetProject,
  saveCanvasProject: ipcChannels.canvasSaveProject,
  deleteCanvasProject: ipcChannels.canvasDeleteProject,
  duplicateCanvasProject: ipcChannels.canvasDuplicateProject,
  saveCanvasRepairTiles: ipcChannels.canvasSaveRepairTiles,
  saveCanvasManagedImage: ipcChannels.canvasSaveManagedImage,
  quoteCanvasAiEdit: ipcChannels.canvasAiQuote,
  confirmCanvasAiEdit: ipcChannels.canvasAiConfirm,
  cancelCanvasAiEdit: ipcChannels.canvasAiCancel,
  listCanvasAiEditTasks: ipcChannels.canvasAiListTasks,
  acknowledgeCanvasAiEditTask: ipcChannels.canvasAiAcknowledgeTask,
  createCanvasProjectVersion: ipcChannels.canvasVersionsCreate,
  listCanvasProjectVersions: ipcChannels.canvasVersionsList,
  restoreCanvasProjectVersion: ipcChannels.canvasVersionsRestore,
  commitCanvasRepairResult: ipcChannels.canvasCommitRepairResult,
  restoreCanvasGeneratedResult: ipcChannels.canvasRestoreGeneratedResult,
  setCanvasManualRevisionEnabled: ipcChannels.canvasSetManualRevisionEnabled,
  selectCanvasRunStepOutput: ipcChannels.canvasSelectRunStepOutput,
  dismissCanvasRunStepOutput: ipcChannels.canvasDismissRunStepOutput,
  listCanvasQueue: ipcChannels.canvasQueueList,
  enqueueCanvasImages: ipcChannels.canvasQueueEnqueue,
  reorderCanvasQueue: ipcChannels.canvasQueueReorder,
  removeCanvasQueueItem: ipcChannels.canvasQueueRemove,
  cancelCanvasQueueItem: ipcChannels.canvasQueueCancel,
  retryCanvasQueueItem: ipcChannels.canvasQueueRetry,
  listCanvasRuns: ipcChannels.canvasRunsList,
  listCanvasRunSteps: ipcChannels.canvasRunStepsList,
  getCanvasRunnerState: ipcChannels.canvasRunnerGetState,
  startCanvasRunner: ipcChannels.canvasRunnerStart,
  pauseCanvasRunner: ipcChannels.canvasRunnerPause,
  setCanvasWatchDirectory: ipcChannels.canvasWatchSetDirectory,
  exportCanvasImage: ipcChannels.canvasExportImage,
  exportCanvasBinary: ipcChannels.canvasExportBinary,
  addCanvasRenderToGallery: ipcChannels.canvasAddRenderToGallery,
} as const satisfies Record<string, IpcRequestChannel>;

/**
 * Channels on which the main process speaks first. They are kept apart from the requests because
 * they go through messaging.on and not invoke, and take their payload types from IpcEvents.
 */
const eventChannels = {
  onAppCloseRequested: ipcChannels.appCloseRequested,
  onAppUpdateStatusChanged: ipcChannels.appUpdateStatusChanged,
  onGenerationProgress: ipcChannels.productProgress,
  onVideoProgress: ipcChannels.videoProgress,
  onAiRatioAdaptationProgress: ipcChannels.imageAiRatioAdaptationProgress,
  onCanvasAiEditTaskUpdated: ipcChannels.canvasAiTaskUpdated,
  onCanvasRunnerProgress: ipcChannels.canvasRunnerProgress,
  onOpenSettings: ipcChannels.menuOpenSettings,
} as const satisfies Record<string, IpcEventChannel>;

/**
 * Arguments and answer both come from the shared contract, so a change there shows up as a type
 * error in the page's calls.
 */
type Request<Channel extends IpcRequestChannel> = (...args: IpcArguments<Channel>) => Promise<IpcAnswer<Channel>>;
type RequestChannels = typeof questionChannels & typeof requestChannels;
/**
 * Works only because the tables are declared as const: each method keeps its literal channel name,
 * from which its signature is looked up. A new table entry thus needs no further declaration.
 */
type Requests = { [Method in keyof RequestChannels]: Request<RequestChannels[Method]> };
/**
 * Calling the function that a subscription returns ends it; the page has to keep it for that.
 */
type Subscriptions = {
  [Method in keyof typeof eventChannels]: (
    listener: (payload: IpcEvents[(typeof eventChannels)[Method]]) => void,
  ) => () => void;
};
/**
 * The page sees the payload alone. The receipt that travels with it is used up in this module.
 */
type Delivered<Channel extends 'prompt:generate' | 'prompt:generate-batch'> = (
  ...args: IpcArguments<Channel>
) => Promise<IpcAnswer<Channel>['payload']>;

/** The page's only way to the main process, published as `lensmora`. */
export interface LensmoraApi extends Requests, Subscriptions {
  /** Answers only after the main process knows that the paid prompt has arrived. */
  generatePrompt: Delivered<'prompt:generate'>;
  /**
   * The batch is one request with one receipt, so it is acknowledged as a whole and not prompt by
   * prompt.
   */
  generatePromptBatch: Delivered<'prompt:generate-batch'>;
  /** Whoever shows or compares many jobs needs no prompts. Those of one job come with it alone. */
  listHistory: (contents?: 'without-prompts' | { jobId: string }) => Promise<GenerationJob[]>;
  /** Takes the whole text, or how it differs from the one that was saved last. */
  saveGenerationWorkspaceSnapshot(userId: string, snapshot: string | WorkspaceChange): Promise<void>;
  getUsageAnalytics: (days?: number) => Promise<IpcAnswer<'billing:get-usage-analytics'>>;
  platform: string;
  /** The place on disk of a dropped or chosen file; "" when it has none. */
  getFilePath: (file: File) => string;
  /** The address under which the page may show a file of the user-data folder. */
  toFileUrl: (filePath: string) => string;
}

/**
 * With never as the parameter type, functions of any signature fit into one table; unknown would
 * turn away those that ask for something narrower, such as a File.
 */
type AnyFunction = (...args: never[]) => unknown;

/** Builds the fixed table of the page's methods. A failure is one sentence for the user, and names what stood in the way. */
export function createLensmoraApi(messaging: PageMessaging): LensmoraApi {
  // Makes a method for a channel whose answer must be confirmed. It takes a single request object,
  // unlike the table methods, which pass on any number of arguments.
  const deliver =
    (channel: IpcRequestChannel) =>
    async (request: unknown): Promise<unknown> => {
      // If this call fails, nothing is acknowledged, because there is no receipt yet.
      const { payload, receipt } = (await messaging.invoke(channel, request)) as PromptDelivery;
      // Awaited on purpose: returning the payload earlier would break the promise that
      // generatePrompt makes. A failure here rejects the whole call, and the page gets no payload.
      await messaging.invoke(ipcChannels.promptAcknowledgeDelivery, receipt);
      return payload;
    };
  // Typed loosely so that the loops below can add to it. The compiler does not notice a method
  // missing here, so one declared by hand in LensmoraApi must also be written by hand here.
  const members: Record<string, AnyFunction> = {
    generatePrompt: deliver(ipcChannels.promptGenerate),
    generatePromptBatch: deliver(ipcChannels.promptGenerateBatch),
    // Spread, so that a call without contents sends no argument at all instead of an undefined
    // one. The history layer recognises 'without-prompts' by its place as first argument; other
    // contents pass through it.
    listHistory: (...contents: unknown[]) => messaging.invoke(ipcChannels.historyList, ...contents),
    // Whole text and change share one channel and go out untouched; working out the difference is
    // left to the caller.
    saveGenerationWorkspaceSnapshot: (userId: string, snapshot: string | WorkspaceChange) =>
      messaging.invoke(ipcChannels.workspaceSaveGeneration, userId, snapshot),
    // The default also replaces an explicit undefined, so the channel gets 30 in both cases.
    getUsageAnalytics: (days = 30) => messaging.invoke(ipcChannels.billingGetUsageAnalytics, days),
    getFilePath: (file: File) => messaging.getPathForFile(file),
    // Encodes the separators too, so the whole path becomes one segment after the host: "a/b
    // c.png" ends up as "a%2Fb%20c.png". Whoever resolves the address has to decode it once.
    toFileUrl: (filePath: string) => `vantelo-media://file/${encodeURIComponent(filePath)}`,
  };
  for (const [method, channel] of Object.entries(questionChannels)) {
    // Drops whatever the caller passes. A method given directly as a click handler would otherwise
    // send the event object along.
    members[method] = () => messaging.invoke(channel);
  }
  for (const [method, channel] of Object.entries(requestChannels)) {
    members[method] = (...args: unknown[]) => messaging.invoke(channel, ...args);
  }
  // Each loop assigns by name, so a name used twice would silently keep the later entry.
  for (const [method, channel] of Object.entries(eventChannels)) {
    // Hands back what messaging.on returns, the function that unsubscribes.
    members[method] = (listener: (...payload: unknown[]) => void) => messaging.on(channel, listener);
  }
  // Wrapping comes after all the loops, so that handwritten and table methods alike report
  // failures in the same form.
  const api = Object.fromEntries(Object.entries(members).map(([name, member]) => [name, withUserFacingErrors(member)]));
  // The platform is added after the wrapping because it is a string and cannot be called. Freezing
  // keeps page code from replacing or adding methods. The double cast switches off type checking,
  // so the table and the interface must be kept in step by hand.
  return Object.freeze({ ...api, platform: messaging.platform }) as unknown as LensmoraApi;
}

/**
 * Gives a member the same signature and the same answers, and changes only how it fails.
 */
function withUserFacingErrors(member: AnyFunction): AnyFunction {
  const fail = (error: unknown): never => {
    // Obstacle and sentence are both read from the original error, which is not itself handed on.
    throw new ObstacleError(readObstacle(error), toUserFacingErrorMessage(error));
  };
  // Deliberately not an async function: that would turn the strings of getFilePath and toFileUrl,
  // and the unsubscribe functions, into promises.
  return (...args) => {
    try {
      const answer = member(...args);
      // A rejection arrives after this try block has been left, so the catch below cannot see it
      // and the promise needs its own handler. What fail throws there becomes the new rejection; a
      // fulfilled answer passes through unchanged.
      return isPromise(answer) ? answer.then(undefined, fail) : answer;
    } catch (error) {
      // Reached when the member throws at once, as encodeURIComponent does for a path with half a
      // surrogate pair.
      return fail(error);
    }
  };
}

/**
 * Goes by the then method and not by the class, so promises made in another JavaScript context
 * count as well. Null and undefined answers give false instead of throwing.
 */
function isPromise(value: unknown): value is PromiseLike<unknown> {
  return typeof (value as PromiseLike<unknown> | null | undefined)?.then === 'function';
}
