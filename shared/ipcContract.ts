/*
 * Types the traffic between the page and the main process and leaves next to nothing at run time,
 * as the imports and exports are all types. One interface maps a request channel to a function
 * type, whose parameters are the arguments and whose return type is the answer; another maps an
 * event channel to its payload. The helper types near the end index into the request map, so an
 * edited entry reaches whatever is typed through them. A last check compares the names of both
 * maps with the imported channel union, so a channel is added, renamed or removed in both places
 * together.
 */
import type { DomesticImageModelDefinition } from './domesticImageModels.ts';
import type { IpcChannel } from './ipcChannels.ts';
import type {
  AccountAvatarProfile,
  AccountAvatarUpdate,
  AccountListEntry,
  AuthCredentials,
  FeedbackSubmission,
  SavedAuthCredentials,
  SessionSummary,
} from './records/account.ts';
import type {
  AppCloseState,
  AppPaths,
  AppUpdateStatus,
  CloseConfirmationRequest,
  CloseConfirmationResponse,
  SystemNotificationRequest,
} from './records/app.ts';
import type {
  CanvasAiEditConfirmRequest,
  CanvasAiEditQuote,
  CanvasAiEditQuoteRequest,
  CanvasAiEditResult,
  CanvasAiEditTask,
  CanvasBinaryExportRequest,
  CanvasExportResult,
  CanvasImageExportRequest,
  CanvasManualRevisionResult,
  CanvasProject,
  CanvasProjectSaveRequest,
  KeptCanvasItems,
  CanvasProjectSummary,
  CanvasProjectVersion,
  CanvasRenderRequest,
  CanvasRepairCommitRequest,
  CanvasRepairCommitResult,
  CanvasRepairRestoreResult,
  CanvasRepairSource,
  CanvasVersionCreateRequest,
  CanvasVersionRestoreResult,
  ManagedCanvasAsset,
  ManagedCanvasImageRequest,
  RepairTileBatch,
  SavedRepairTiles,
} from './records/canvas.ts';
import type {
  GenerationJob,
  GenerationProgress,
  HistoryChanges,
  HistoryPart,
  HistoryResultRequest,
  JobResultDeletion,
  LibraryNews,
  PermanentResultDeletion,
  ProductShotRequest,
  TrashedGenerationJob,
  TrashedResultChange,
  TrashedResultRequest,
  VideoGenerationRequest,
  VideoProgress,
} from './records/generation.ts';
import type {
  AiRatioAdaptationModelOption,
  AiRatioAdaptationProgress,
  AiRatioAdaptationQuote,
  AiRatioAdaptationQuoteRequest,
  AiRatioAdaptationTask,
  ImportedImage,
  LocalCanvasImage,
  LocalRatioAdaptationRequest,
} from './records/images.ts';
import type {
  ExportImagesRequest,
  ExportImagesZipRequest,
  ExportResponse,
  ExportVideosRequest,
  GalleryItem,
  GalleryItemRequest,
  SaveEditedImageRequest,
  SaveEditedImageResult,
  StorageCleanupKind,
  StorageCleanupResult,
  StorageLocationKind,
  StorageStatus,
} from './records/library.ts';
import type {
  DomesticImageQuoteRequest,
  ManagedImageModel,
  ManagedImageQuote,
  ManagedVideoModel,
  ManagedVideoQuote,
  QuoteConfirmation,
  VideoQuoteRequest,
} from './records/models.ts';
import type {
  PromptBatchGenerationRequest,
  PromptBatchGenerationResult,
  PromptDelivery,
  PromptDeliveryReceipt,
  PromptGenerationRequest,
  PromptServiceConfig,
} from './records/prompt.ts';
import type {
  DailyUsageTransactions,
  EmbeddedCheckoutBounds,
  MockPaymentConfirmation,
  PaymentChannel,
  PaymentConfig,
  PaymentOrder,
  PaymentOrderCheckoutResult,
  UsageAnalytics,
  WalletSummary,
  WalletTransaction,
  WalletTransactionPage,
  WalletTransactionQuery,
} from './records/wallet.ts';
import type {
  AgreedPoints,
  CanvasQueueItem,
  CanvasRunnerProgress,
  CanvasRunnerState,
  CanvasRunStep,
  CanvasWorkflowRun,
  RunStepChoice,
} from './records/workflow.ts';
import type { WorkspaceChange } from './records/workspaceChange.ts';

/** Each request of the page: its arguments in order, and its one answer. Bridge, handlers and page are typed from it. */
interface IpcRequests {
  'app:get-paths': () => AppPaths;
  'app:set-close-state': (state: AppCloseState) => void;
  'app:close-respond': (response: CloseConfirmationResponse) => void;
  'app:show-notification': (request: SystemNotificationRequest) => boolean;
  'app-update:get-status': () => AppUpdateStatus;
  'app-update:check': () => AppUpdateStatus;
  'app-update:download': () => AppUpdateStatus;
  'app-update:install': () => AppUpdateStatus;
  'storage:get-status': (exportPath?: string) => StorageStatus;
  'storage:open-location': (kind: StorageLocationKind, exportPath?: string) => void;
  'storage:set-cloud-cache-limit': (bytes: number, exportPath?: string) => StorageStatus;
  'storage:cleanup': (kind: StorageCleanupKind, exportPath?: string) => StorageCleanupResult;

  'auth:get-session': () => SessionSummary | null;
  'auth:sign-up': (credentials: AuthCredentials) => SessionSummary;
  'auth:login': (credentials: AuthCredentials) => SessionSummary;
  'auth:update-account-name': (username: string) => SessionSummary;
  'auth:get-account-avatar': (userId: string) => AccountAvatarProfile;
  'auth:update-account-avatar': (update: AccountAvatarUpdate) => AccountAvatarProfile;
  'auth:list-accounts': () => AccountListEntry[];
  'auth:delete-account': (userId: string) => void;
  'auth:get-saved-credentials': () => SavedAuthCredentials | null;
  'auth:save-saved-credentials': (credentials: SavedAuthCredentials) => void;
  'auth:clear-saved-credentials': () => void;
  'auth:get-remembered': () => SessionSummary | null;
  'auth:resume-remembered': () => SessionSummary | null;
  'auth:logout': () => void;
  'workspace:get-generation': (userId: string) => string | null;
  'workspace:save-generation': (userId: string, snapshot: string | WorkspaceChange) => void;
  'feedback:submit': (feedback: FeedbackSubmission) => { id: string; createdAt: string };

  'prompt:generate': (request: PromptGenerationRequest) => PromptDelivery;
  'prompt:generate-batch': (request: PromptBatchGenerationRequest) => PromptDelivery<PromptBatchGenerationResult>;
  'prompt:cancel-request': (idempotencyKey: string) => boolean;
  'prompt:acknowledge-delivery': (receipt: PromptDeliveryReceipt) => void;
  'prompt:get-config': () => PromptServiceConfig;

  'billing:get-wallet': () => WalletSummary;
  'billing:list-transactions': (limit?: number) => WalletTransaction[];
  'billing:list-transaction-page': (query: WalletTransactionQuery) => WalletTransactionPage;
  'billing:list-daily-usage-transactions': (day: string) => DailyUsageTransactions;
  'billing:get-usage-analytics': (days: number) => UsageAnalytics;
  'payments:get-config': () => PaymentConfig;
  'payments:create-order': (
    channel: PaymentChannel,
    planId: string,
    idempotencyKey: string,
  ) => PaymentOrderCheckoutResult;
  'payments:get-checkout': (orderId: string) => PaymentOrderCheckoutResult;
  'payments:open-alipay-checkout': (url: string) => void;
  'payments:show-alipay-embedded-checkout': (orderId: string, bounds: EmbeddedCheckoutBounds) => void;
  'payments:resize-alipay-embedded-checkout': (orderId: string, bounds: EmbeddedCheckoutBounds) => void;
  'payments:close-alipay-embedded-checkout': (orderId: string) => void;
  'payments:refresh-order': (orderId: string) => PaymentOrder;
  'payments:get-order': (orderId: string) => PaymentOrder;
  'payments:list-orders': (limit?: number) => PaymentOrder[];
  'payments:confirm-mock': (orderId: string) => MockPaymentConfirmation;
  'models:list-images': () => ManagedImageModel[];
  'models:list-domestic-images': () => DomesticImageModelDefinition[];
  'models:quote-domestic-image': (request: DomesticImageQuoteRequest) => ManagedImageQuote;
  'models:list-videos': () => ManagedVideoModel[];
  'models:quote-video': (request: VideoQuoteRequest) => ManagedVideoQuote;

  'image:import': (filePath: string) => ImportedImage;
  'image:select': () => ImportedImage | null;
  'image:select-many': () => ImportedImage[];
  'image:read-local-for-canvas': (filePath: string) => LocalCanvasImage;
  'image:persist-ratio-adaptation': (request: LocalRatioAdaptationRequest) => ImportedImage;
  'image:discard-ratio-adaptation': (filePath: string) => true;
  'image:list-ai-ratio-adaptation-models': (targetAspectRatio: string) => AiRatioAdaptationModelOption[];
  'image:quote-ai-ratio-adaptation': (request: AiRatioAdaptationQuoteRequest) => AiRatioAdaptationQuote;
  'image:confirm-ai-ratio-adaptation': (confirmation: QuoteConfirmation) => AiRatioAdaptationTask;
  'image:list-ai-ratio-adaptation-tasks': () => AiRatioAdaptationTask[];
  'image:get-ai-ratio-adaptation-task': (taskId: string) => AiRatioAdaptationTask | null;
  'image:retry-ai-ratio-adaptation': (taskId: string) => AiRatioAdaptationTask;
  'image:cancel-ai-ratio-adaptation': (taskId: string) => AiRatioAdaptationTask;
  'image:discard-ai-ratio-adaptation': (taskId: string) => true;

  'product:generate': (request: ProductShotRequest) => GenerationJob;
  'product:cancel': (jobId: string) => void;
  'video:generate': (request: VideoGenerationRequest) => GenerationJob;
  'video:cancel': (jobId: string) => GenerationJob | null;
  'video:cancel-request': (idempotencyKey: string) => GenerationJob | null;

  /** The whole history without a part. A job that has gone since its id was given is null. */
  'history:list': (part?: HistoryPart) => GenerationJob[] | HistoryChanges | string[] | (GenerationJob | null)[];
  'history:list-trash': () => TrashedGenerationJob[];
  'history:trash': (jobId: string) => void;
  'history:restore': (jobId: string) => void;
  'history:delete-forever': (jobId: string) => void;
  'history:delete-result': (request: HistoryResultRequest) => JobResultDeletion;
  'history:restore-result': (request: TrashedResultRequest) => TrashedResultChange;
  'history:delete-result-forever': (request: TrashedResultRequest) => PermanentResultDeletion;
  'gallery:list': () => GalleryItem[];
  'gallery:add': (request: GalleryItemRequest) => GalleryItem;
  'gallery:remove': (itemId: string) => void;
  'gallery:reorder': (itemIds: string[]) => GalleryItem[];

  'canvas:list-projects': () => CanvasProjectSummary[];
  'canvas:get-project': (projectId: string) => CanvasProject | null;
  /** With `kept` the answer has no lists: they are those of the request. */
  'canvas:save-project': (request: CanvasProjectSaveRequest, kept?: KeptCanvasItems) => CanvasProject;
  'canvas:delete-project': (projectId: string) => void;
  'canvas:duplicate-project': (projectId: string) => CanvasProject;
  'canvas:save-repair-tiles': (batch: RepairTileBatch) => SavedRepairTiles;
  'canvas:save-managed-image': (request: ManagedCanvasImageRequest) => ManagedCanvasAsset;
  'canvas:ai-quote': (request: CanvasAiEditQuoteRequest) => CanvasAiEditQuote;
  'canvas:ai-confirm': (request: CanvasAiEditConfirmRequest) => CanvasAiEditResult;
  'canvas:ai-cancel': (requestId: string) => void;
  'canvas:ai-list-tasks': (projectId: string) => CanvasAiEditTask[];
  'canvas:ai-acknowledge-task': (requestId: string) => void;
  'canvas:versions-create': (request: CanvasVersionCreateRequest) => CanvasProjectVersion;
  'canvas:versions-list': (projectId: string) => CanvasProjectVersion[];
  'canvas:versions-restore': (request: { projectId: string; versionId: string }) => CanvasVersionRestoreResult;
  'canvas:commit-repair-result': (request: CanvasRepairCommitRequest) => CanvasRepairCommitResult;
  'canvas:restore-generated-result': (request: { source: CanvasRepairSource }) => CanvasRepairRestoreResult;
  'canvas:set-manual-revision-enabled': (request: {
    /**
     * Four requests of this map take a source of this type directly: this switch, the restoring of
     * a generated result, and the choosing and dismissing of an output of a run step. A new
     * required field in CanvasRepairSource therefore has to be filled in by the callers of all
     * four, not only by those of the channel at hand.
     */
    source: CanvasRepairSource;
    /**
     * Turning on and turning off share this channel and get the same type of answer. The flag is
     * required, so a caller states the condition that it wants rather than asking for a flip: two
     * requests with true ask for the same thing, where a toggle would depend on what went before.
     */
    enabled: boolean;
  }) => CanvasManualRevisionResult;
  /** With `earlier` it takes a choice or a removal back. */
  'canvas:select-run-step-output': (request: {
    /**
     * The source stands outside the two optional fields because it is needed in either use, for a
     * new choice as well as for taking one back. It has the same type as in the dismissing request
     * below, so a page that holds the source of an output can pass it to either channel unchanged.
     */
    source: CanvasRepairSource;
    /**
     * A list, so that one step can have several outputs chosen at once: [0, 2] is a single
     * request, not two. Leaving the field out and sending an empty list are different values to
     * the type, and a handler has to tell them apart before it treats a missing list as an empty
     * choice.
     */
    selectedOutputIndices?: number[];
    /**
     * Undoing a removal comes through here too, since the dismissing channel accepts nothing but a
     * source and so can't express a way back. The type ties this field to the list above in no
     * way: a request may carry either, both or neither, and which of them counts is for the
     * handler to settle. Whichever is sent, the answer has the step under its own key, as after a
     * dismissal.
     */
    earlier?: RunStepChoice;
  }) => { step: CanvasRunStep };
  'canvas:dismiss-run-step-output': (request: { source: CanvasRepairSource }) => { step: CanvasRunStep };
  'canvas:queue-list': (projectId: string) => CanvasQueueItem[];
  /** New pictures, or one that was removed or stopped. Those that aren't wanted yet are made after a retry. */
  'canvas:queue-enqueue': (
    request: { projectId: string } & (
      | { filePaths: string[]; isWanted?: boolean }
      | { returningItemId: string; isWanted: boolean }
    ),
  ) => CanvasQueueItem[];
  'canvas:queue-reorder': (request: { projectId: string; itemIds: string[] }) => CanvasQueueItem[];
  'canvas:queue-remove': (projectId: string, itemId: string) => void;
  'canvas:queue-cancel': (projectId: string, itemId: string) => void;
  'canvas:queue-retry': (projectId: string, items: string | string[], agreedPoints?: AgreedPoints) => void;
  'canvas:runs-list': (projectId: string, ...itemIds: string[]) => CanvasWorkflowRun[];
  'canvas:run-steps-list': (runId: string) => CanvasRunStep[];
  'canvas:runner-get-state': (projectId: string) => CanvasRunnerState;
  'canvas:runner-start': (projectId: string, itemIds?: string[], agreedPoints?: AgreedPoints) => CanvasRunnerState;
  'canvas:runner-pause': (projectId: string) => CanvasRunnerState;
  'canvas:watch-select-directory': () => string;
  'canvas:watch-set-directory': (request: { projectId: string; directory: string; enabled: boolean }) => void;
  'canvas:export-image': (request: CanvasImageExportRequest) => CanvasExportResult;
  'canvas:export-binary': (request: CanvasBinaryExportRequest) => CanvasExportResult;
  'canvas:add-render-to-gallery': (request: CanvasRenderRequest) => GalleryItem;

  'export:images': (request: ExportImagesRequest) => ExportResponse;
  'export:images-zip': (request: ExportImagesZipRequest) => ExportResponse;
  'export:videos': (request: ExportVideosRequest) => ExportResponse;
  'export:select-dir': () => string;
  'export:save-edited-image': (request: SaveEditedImageRequest) => SaveEditedImageResult;
}

/** Each event that the main process sends to the page, with what it carries. */
export interface IpcEvents {
  'app:close-requested': CloseConfirmationRequest;
  'app-update:status-changed': AppUpdateStatus;
  'image:ai-ratio-adaptation-progress': AiRatioAdaptationProgress;
  'product:progress': GenerationProgress | LibraryNews;
  'video:progress': VideoProgress;
  'menu:open-settings': void;
  'canvas:ai-task-updated': CanvasAiEditTask;
  'canvas:runner-progress': CanvasRunnerProgress;
}

/**
 * The union of the request names, such as 'app:get-paths'. It bounds the two helper types below,
 * so passing them an event channel or a misspelt name fails to compile instead of yielding a loose
 * type. The request map itself isn't exported, which makes these three types the way for other
 * modules to reach what it holds.
 */
export type IpcRequestChannel = keyof IpcRequests;
/**
 * Kept apart from the request names because an event has a payload but no arguments and no answer.
 * There is no helper type for that payload: IpcEvents is exported, so IpcEvents['video:progress']
 * gives it directly. For 'menu:open-settings' this is void, as the event carries nothing besides
 * its name.
 */
export type IpcEventChannel = keyof IpcEvents;
/**
 * Yields a tuple, so the order, the optional places and the rest parameters of an entry survive.
 * 'app:get-paths' gives an empty tuple, 'storage:cleanup' a required kind and an optional path,
 * and 'canvas:runs-list' a project id followed by any number of item ids. Swapping two parameters
 * in the map changes the tuple, but where both have the same type, as in 'canvas:queue-remove',
 * the compiler can't notice callers that still use the old order.
 */
export type IpcArguments<Channel extends IpcRequestChannel> = Parameters<IpcRequests[Channel]>;
/**
 * The bare answer: no entry of the map returns a Promise, so code that waits for one adds it
 * itself, as in Promise<IpcAnswer<'auth:get-session'>> for a session or null. The answer depends
 * on the channel alone and not on the arguments. For 'history:list' it is therefore the whole
 * union, with or without a part, and the caller has to narrow it to the shape that it asked for.
 */
export type IpcAnswer<Channel extends IpcRequestChannel> = ReturnType<IpcRequests[Channel]>;

// Every channel of the table has its contract, and no contract names a channel that does not exist.
type Same<A, B> = [A] extends [B] ? ([B] extends [A] ? true : never) : never;
// Same gives true only if each union fits into the other; otherwise it gives never, which true
// doesn't satisfy, and compilation stops here. The square brackets matter: without them a union
// would be tested member by member, and the never of an unmatched name would vanish beside the
// true of a matched one. With 'a' | 'b' against 'a' the bare form would still give true, while the
// wrapped one gives never. A name that stands in both maps counts once in the union, so this
// compares names and not their division into requests and events. At run time the line is a plain
// expression without effect.
true satisfies Same<IpcChannel, IpcRequestChannel | IpcEventChannel>;
