import type { DomesticImageModelDefinition, ImageGenerationCapability } from '../../shared/domesticImageModels.ts';
import type { Obstacle } from '../../shared/obstacles.ts';
import type { SessionSummary } from '../../shared/records/account.ts';
import type { CanvasRepairSource } from '../../shared/records/canvas.ts';
import type {
  GenerationJob,
  GenerationProgress,
  ImageExportFormat,
  ImageGenerationJob,
  ImageGenerationResult,
  ProviderError,
  TrashedGenerationJob,
  VideoGenerationJob,
  VideoGenerationResult,
  VideoProgress,
} from '../../shared/records/generation.ts';
import type {
  AiRatioAdaptationModelOption,
  AiRatioAdaptationQuote,
  AiRatioAdaptationTask,
  ImportedImage,
} from '../../shared/records/images.ts';
import type { GalleryItem } from '../../shared/records/library.ts';
import type {
  ImageQuality,
  ManagedImageModel,
  ManagedImageQuote,
  ManagedVideoModel,
  ManagedVideoQuote,
} from '../../shared/records/models.ts';
import type { PromptServiceConfig } from '../../shared/records/prompt.ts';
import type {
  UsageAnalytics,
  WalletSummary,
  WalletTransaction,
  WalletTransactionPage,
} from '../../shared/records/wallet.ts';
import type { SettingsPreferences } from './SettingsPreferences.ts';
import type { ImageQueueItem, RatioAdaptationMode, VideoQueueItem } from '../works/queueRecords.ts';
import type { ImagePreviewRecord, VideoPreviewRecord } from '../works/previewRecords.ts';
import type { AppConfirmationRequest, DeleteResultTarget } from '../works/dialogRequests.ts';
import type { ListPosition } from '../ui/CardList.tsx';
import type { ToastTone } from '../ui/StatusToast.tsx';
import type { CanvasAutoSaveSettings } from './pageStorage.ts';

export type AppPage = 'image' | 'video' | 'gallery' | 'personal' | 'settings';
export type PersonalCenterTab = 'overview' | 'recharge' | 'trash';
export type GalleryViewMode = 'works' | 'personalCanvas' | 'infiniteCanvas';
export type ExportPhase = 'idle' | 'running' | 'done';

interface Toast {
  /** Empty: no toast. */
  text: string;
  tone: ToastTone;
  /** Raised by every toast, so that the same text shown twice is announced twice. */
  key: number;
}

export interface ExportNotice {
  tone: 'success' | 'error';
  title: string;
  message: string;
  detail?: string;
}

/** The split between the panes of a generation page. */
export interface WorkspaceLayout {
  splitPercent: number;
  resultHeight: number;
}

/** One failure of a job, shown as a card among the results. */
export interface FailureEntry {
  key: string;
  job: ImageGenerationJob;
  error: ProviderError;
}

/** A value that is loaded on demand. */
export interface Loadable<Value> {
  value: Value;
  isLoading: boolean;
  error: string;
}

/** What the user has set up on the image page. */
export interface ImageWorkspace {
  imageProviderId: string;
  imageModelId: string;
  imagePresetIds: string[];
  imagePrompt: string;
  imageAspectRatio: string;
  imageQuality: ImageQuality;
  imageSizePresetId: string;
  imageOutputCount: number;
  imageCapability: ImageGenerationCapability;
  importedImages: ImportedImage[];
  activeImagePath: string | null;
  referenceImages: ImportedImage[];
  ratioAdaptationMode: RatioAdaptationMode;
  /** By `ratioAdaptationKey`. */
  ratioAdaptedImages: Record<string, ImportedImage>;
  activeImageJob: ImageGenerationJob | null;
  imageResults: ImageGenerationResult[];
  imageFailures: FailureEntry[];
  dismissedImagePaths: ReadonlySet<string>;
  dismissedFailureKeys: ReadonlySet<string>;
  imageQueue: ImageQueueItem[];
}

/** What the user has set up on the video page. */
export interface VideoWorkspace {
  videoProviderId: string;
  videoModelId: string;
  videoPrompt: string;
  videoPresetId: string;
  videoAspectRatio: string;
  videoDurationSeconds: number;
  videoResolution: string;
  videoAudio: boolean;
  firstFrames: ImportedImage[];
  activeFirstFramePath: string | null;
  activeVideoJob: VideoGenerationJob | null;
  videoResults: VideoGenerationResult[];
  dismissedVideoPaths: ReadonlySet<string>;
  videoQueue: VideoQueueItem[];
}

/** What the backend and the library say of the signed-in user. */
interface AccountData {
  wallet: WalletSummary | null;
  transactions: WalletTransaction[];
  transactionPage: Loadable<WalletTransactionPage | null>;
  /** What the credits of the wallet's day went to. */
  dailyUsage: Loadable<WalletTransaction[]>;
  usageAnalytics: Loadable<UsageAnalytics | null>;
  historyJobs: GenerationJob[];
  /** Reading ten years of works takes a while: until then an empty history means nothing. */
  isHistoryRead: boolean;
  trashedJobs: TrashedGenerationJob[];
  galleryItems: GalleryItem[];
  selectedGalleryIds: readonly string[];
  /** Where the gallery was left. */
  galleryPosition: ListPosition;
}

interface Catalogues {
  managedImageModels: ManagedImageModel[];
  domesticImageModels: DomesticImageModelDefinition[];
  managedVideoModels: ManagedVideoModel[];
  promptConfig: PromptServiceConfig | null;
  /** Until then a model missing from the lists means nothing. */
  areImageCataloguesLoaded: boolean;
}

/** What is going on right now; nothing of it is kept. */
interface Activity {
  /** What the queues wait for; they go on by themselves as soon as it is gone. */
  obstacle: Obstacle | null;
  isGeneratingImages: boolean;
  isGeneratingVideo: boolean;
  currentImageJobId: string | null;
  currentVideoJobId: string | null;
  currentVideoRequestId: string | null;
  templateProgress: Record<string, GenerationProgress>;
  videoProgress: VideoProgress | null;
  domesticQuote: Loadable<ManagedImageQuote | null>;
  videoQuote: Loadable<ManagedVideoQuote | null>;
  exportPhase: ExportPhase;
  /** The signatures of the results that were shown when they were last exported. */
  exportedImages: string | null;
  exportedVideos: string | null;
  isRefreshing: boolean;
  /** The queue entry in whose prompt the cursor is: half a sentence must not be ordered. */
  typedItemId: string | null;
  /** The image whose free background extension is being made. */
  extendedImagePath: string | null;
  outpaintModels: Loadable<AiRatioAdaptationModelOption[]>;
  /** "provider:model" of the chosen outpaint model. */
  outpaintModelKey: string;
  outpaintQuote: AiRatioAdaptationQuote | null;
  isOutpaintBusy: boolean;
  /** By `ratioAdaptationKey`. */
  outpaintTasks: Record<string, AiRatioAdaptationTask>;
}

export interface PromptGeneratorRequest {
  mediaType?: 'image' | 'video';
  title: string;
  currentPrompt: string;
  onUse(prompt: string): void;
}

export type GenerationConfirmMode = 'single_product' | 'multi_product_batch';
export type ConfigPanel = 'model' | 'mode' | 'quality' | 'ratio' | 'count';

/** Notices, dialogs and popovers. */
interface Overlays {
  toast: Toast;
  exportNotice: ExportNotice | null;
  confirmation: (AppConfirmationRequest & { id: number }) | null;
  deleteTarget: DeleteResultTarget | null;
  promptGenerator: PromptGeneratorRequest | null;
  imagePreview: {
    record: ImagePreviewRecord;
    /** What the arrows browse through. */
    records: ImagePreviewRecord[];
    /** Shown beside it from the start. */
    comparison?: ImagePreviewRecord[];
  } | null;
  videoPreview: { record: VideoPreviewRecord; records: VideoPreviewRecord[] } | null;
  imageConfirmMode: GenerationConfirmMode | null;
  videoConfirmMode: 'single' | 'batch' | null;
  isImageQueueOpen: boolean;
  isVideoQueueOpen: boolean;
  isOutpaintConfirmOpen: boolean;
  isTutorialOpen: boolean;
  isFeedbackOpen: boolean;
  configPanel: ConfigPanel | null;
}

/** Choices of this computer, kept in web storage. */
export interface DeviceChoices {
  isSidebarCollapsed: boolean;
  galleryViewMode: GalleryViewMode;
  preferences: SettingsPreferences;
  exportFormat: ImageExportFormat;
  exportFolder: string;
  imageLayout: WorkspaceLayout;
  videoLayout: WorkspaceLayout;
  promptModel: { providerId: string; modelId: string } | null;
  /** The image model that the next start begins with. */
  startupModel: { providerId: string; modelId: string };
  canvasAutoSave: CanvasAutoSaveSettings;
}

export interface AppState
  extends ImageWorkspace, VideoWorkspace, AccountData, Catalogues, Activity, Overlays, DeviceChoices {
  session: SessionSummary | null;
  /** The backend has ended the session: nothing can be made or saved until the user signs in again. */
  isSessionOver: boolean;
  page: AppPage;
  personalCenterTab: PersonalCenterTab;
  canvasDirty: { personal: boolean; infinite: boolean };
  /** The projects that the canvases have open, or will open when the user comes to them. */
  activeCanvasProjects: Record<'personal' | 'infinite', string | null>;
  /** A single node runs in the canvas page. */
  isInfiniteGenerationActive: boolean;
  /** The picture that the retouch editor works on. */
  repairSource: CanvasRepairSource | null;
}
