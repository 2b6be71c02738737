import { ipcChannels } from '../shared/ipcChannels.ts';
import type { IpcAnswer, IpcArguments, IpcEventChannel, IpcEvents, IpcRequestChannel } from '../shared/ipcContract.ts';
import type { PromptDelivery } from '../shared/records/prompt.ts';
import { toUserFacingErrorMessage } from '../shared/toUserFacingErrorMessage.ts';

/** What the window system offers beside the page. */
export interface PageMessaging {
  platform: string;
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
  getPathForFile(file: File): string;
}

/** The requests that travel as they are: one method, one channel. */
const requestChannels = {
  getPaths: ipcChannels.appGetPaths,
  showSystemNotification: ipcChannels.appShowNotification,
  setAppCloseState: ipcChannels.appSetCloseState,
  respondToAppClose: ipcChannels.appCloseRespond,
  getAppUpdateStatus: ipcChannels.appUpdateGetStatus,
  checkForAppUpdate: ipcChannels.appUpdateCheck,
  downloadAppUpdate: ipcChannels.appUpdateDownload,
  installAppUpdate: ipcChannels.appUpdateInstall,
  getStorageStatus: ipcChannels.storageGetStatus,
  openStorageLocation: ipcChannels.storageOpenLocation,
  setCloudCacheLimit: ipcChannels.storageSetCloudCacheLimit,
  cleanupStorage: ipcChannels.storageCleanup,
  getSession: ipcChannels.authGetSession,
  getRememberedSession: ipcChannels.authGetRemembered,
  resumeRememberedSession: ipcChannels.authResumeRemembered,
  listAccounts: ipcChannels.authListAccounts,
  deleteAccount: ipcChannels.authDeleteAccount,
  getSavedAuthCredentials: ipcChannels.authGetSavedCredentials,
  saveAuthCredentials: ipcChannels.authSaveSavedCredentials,
  clearSavedAuthCredentials: ipcChannels.authClearSavedCredentials,
  signUp: ipcChannels.authSignUp,
  login: ipcChannels.authLogin,
  updateAccountName: ipcChannels.authUpdateAccountName,
  getAccountAvatar: ipcChannels.authGetAccountAvatar,
  updateAccountAvatar: ipcChannels.authUpdateAccountAvatar,
  logout: ipcChannels.authLogout,
  getGenerationWorkspaceSnapshot: ipcChannels.workspaceGetGeneration,
  saveGenerationWorkspaceSnapshot: ipcChannels.workspaceSaveGeneration,
  submitFeedback: ipcChannels.feedbackSubmit,
  cancelPromptRequest: ipcChannels.promptCancelRequest,
  getPromptServiceConfig: ipcChannels.promptGetConfig,
  getWallet: ipcChannels.billingGetWallet,
  listWalletTransactions: ipcChannels.billingListTransactions,
  listWalletTransactionPage: ipcChannels.billingListTransactionPage,
  listDailyUsageTransactions: ipcChannels.billingListDailyUsageTransactions,
  getPaymentConfig: ipcChannels.paymentsGetConfig,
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
  listManagedImageModels: ipcChannels.modelsListImages,
  listDomesticImageModels: ipcChannels.modelsListDomesticImages,
  quoteDomesticImageJob: ipcChannels.modelsQuoteDomesticImage,
  listManagedVideoModels: ipcChannels.modelsListVideos,
  quoteManagedVideoJob: ipcChannels.modelsQuoteVideo,
  selectImage: ipcChannels.imageSelect,
  selectImages: ipcChannels.imageSelectMany,
  importImage: ipcChannels.imageImport,
  persistLocalRatioAdaptation: ipcChannels.imagePersistRatioAdaptation,
  discardLocalRatioAdaptation: ipcChannels.imageDiscardRatioAdaptation,
  listAiRatioAdaptationModels: ipcChannels.imageListAiRatioAdaptationModels,
  quoteAiRatioAdaptation: ipcChannels.imageQuoteAiRatioAdaptation,
  confirmAiRatioAdaptation: ipcChannels.imageConfirmAiRatioAdaptation,
  listAiRatioAdaptationTasks: ipcChannels.imageListAiRatioAdaptationTasks,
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
  listHistory: ipcChannels.historyList,
  listTrashedHistory: ipcChannels.historyListTrash,
  trashHistoryJob: ipcChannels.historyTrash,
  restoreHistoryJob: ipcChannels.historyRestore,
  deleteHistoryJobForever: ipcChannels.historyDeleteForever,
  deleteHistoryResult: ipcChannels.historyDeleteResult,
  restoreHistoryResult: ipcChannels.historyRestoreResult,
  deleteHistoryResultForever: ipcChannels.historyDeleteResultForever,
  listGalleryItems: ipcChannels.galleryList,
  addGalleryItem: ipcChannels.galleryAdd,
  removeGalleryItem: ipcChannels.galleryRemove,
  reorderGalleryItems: ipcChannels.galleryReorder,
  selectExportFolder: ipcChannels.exportSelectDir,
  exportImages: ipcChannels.exportImages,
  exportImagesZip: ipcChannels.exportImagesZip,
  exportVideos: ipcChannels.exportVideos,
  saveEditedImage: ipcChannels.exportSaveEditedImage,
  listCanvasProjects: ipcChannels.canvasListProjects,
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
  selectCanvasWatchDirectory: ipcChannels.canvasWatchSelectDirectory,
  setCanvasWatchDirectory: ipcChannels.canvasWatchSetDirectory,
  exportCanvasImage: ipcChannels.canvasExportImage,
  exportCanvasBinary: ipcChannels.canvasExportBinary,
  addCanvasRenderToGallery: ipcChannels.canvasAddRenderToGallery,
} as const satisfies Record<string, IpcRequestChannel>;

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

type Request<Channel extends IpcRequestChannel> = (...args: IpcArguments<Channel>) => Promise<IpcAnswer<Channel>>;
type Requests = { [Method in keyof typeof requestChannels]: Request<(typeof requestChannels)[Method]> };
type Subscriptions = {
  [Method in keyof typeof eventChannels]: (
    listener: (payload: IpcEvents[(typeof eventChannels)[Method]]) => void,
  ) => () => void;
};
type Delivered<Channel extends 'prompt:generate' | 'prompt:generate-batch'> = (
  ...args: IpcArguments<Channel>
) => Promise<IpcAnswer<Channel>['payload']>;

/** The page's only way to the main process, published as `lensmora`. */
export interface LensmoraApi extends Requests, Subscriptions {
  /** Answers only after the main process knows that the paid prompt has arrived. */
  generatePrompt: Delivered<'prompt:generate'>;
  generatePromptBatch: Delivered<'prompt:generate-batch'>;
  getUsageAnalytics: (days?: number) => Promise<IpcAnswer<'billing:get-usage-analytics'>>;
  platform: string;
  /** The place on disk of a dropped or chosen file; "" when it has none. */
  getFilePath: (file: File) => string;
  /** The address under which the page may show a file of the user-data folder. */
  toFileUrl: (filePath: string) => string;
}

type AnyFunction = (...args: never[]) => unknown;

/** Builds the fixed table of the page's methods. Every failure becomes one sentence for the user. */
export function createLensmoraApi(messaging: PageMessaging): LensmoraApi {
  const deliver =
    (channel: IpcRequestChannel) =>
    async (request: unknown): Promise<unknown> => {
      const { payload, receipt } = (await messaging.invoke(channel, request)) as PromptDelivery;
      await messaging.invoke(ipcChannels.promptAcknowledgeDelivery, receipt);
      return payload;
    };
  const members: Record<string, AnyFunction> = {
    generatePrompt: deliver(ipcChannels.promptGenerate),
    generatePromptBatch: deliver(ipcChannels.promptGenerateBatch),
    getUsageAnalytics: (days = 30) => messaging.invoke(ipcChannels.billingGetUsageAnalytics, days),
    getFilePath: (file: File) => messaging.getPathForFile(file),
    toFileUrl: (filePath: string) => `vantelo-media://file/${encodeURIComponent(filePath)}`,
  };
  for (const [method, channel] of Object.entries(requestChannels)) {
    members[method] = (...args: unknown[]) => messaging.invoke(channel, ...args);
  }
  for (const [method, channel] of Object.entries(eventChannels)) {
    members[method] = (listener: (payload: unknown) => void) => messaging.on(channel, (payload) => listener(payload));
  }
  const api = Object.fromEntries(Object.entries(members).map(([name, member]) => [name, withUserFacingErrors(member)]));
  return Object.freeze({ ...api, platform: messaging.platform }) as unknown as LensmoraApi;
}

function withUserFacingErrors(member: AnyFunction): AnyFunction {
  const fail = (error: unknown): never => {
    throw new Error(toUserFacingErrorMessage(error));
  };
  return (...args) => {
    try {
      const answer = member(...args);
      return isPromise(answer) ? answer.then(undefined, fail) : answer;
    } catch (error) {
      return fail(error);
    }
  };
}

function isPromise(value: unknown): value is PromiseLike<unknown> {
  return typeof (value as PromiseLike<unknown> | null | undefined)?.then === 'function';
}
