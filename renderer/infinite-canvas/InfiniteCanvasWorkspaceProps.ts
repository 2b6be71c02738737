import type { DomesticImageModelDefinition } from '../../shared/domesticImageModels.ts';
import type { CanvasRepairSource } from '../../shared/records/canvas.ts';
import type { GalleryItem } from '../../shared/records/library.ts';
import type { ManagedImageModel, ManagedVideoModel } from '../../shared/records/models.ts';
import type { PromptServiceConfig } from '../../shared/records/prompt.ts';
import type { PromptGeneratorRequest } from '../page/AppState.ts';
import type { Notices } from '../page/createNotices.ts';
import type { AppConfirmationRequest } from '../works/dialogRequests.ts';
import type { CanvasAutoSaveSettings } from '../page/pageStorage.ts';
import type { SettingsPreferences } from '../page/SettingsPreferences.ts';
import type { ImagePreviewRecord, VideoPreviewRecord } from '../works/previewRecords.ts';

/** What the canvas is given by the app around it, and what it tells it. */
export interface InfiniteCanvasWorkspaceProps {
  galleryItems: readonly GalleryItem[];
  autoSaveSettings: CanvasAutoSaveSettings;
  canvasPreferences: SettingsPreferences['canvas'];
  managedImageModels: ManagedImageModel[];
  domesticImageModels: DomesticImageModelDefinition[];
  managedVideoModels: ManagedVideoModel[];
  promptServiceConfig: PromptServiceConfig | null;
  /** The saved project that is to be open. */
  activeProjectId: string | null;
  /** Null while the open project has never been saved. */
  onActiveProjectIdChange: (projectId: string | null) => void;
  onGalleryItemAdded: (item: GalleryItem) => void;
  onPreviewImage: (record: ImagePreviewRecord) => void;
  onPreviewVideo: (record: VideoPreviewRecord, records: VideoPreviewRecord[]) => void;
  onOpenPromptGenerator: (request: PromptGeneratorRequest) => void;
  onOpenGuide: () => void;
  requestAppConfirmation: (request: AppConfirmationRequest) => void;
  onRefreshStatus: () => Promise<void> | void;
  onTaskSystemNotification: Notices['showTaskNotification'];
  /** For what the user has to know even after leaving the canvas. */
  showToast?: Notices['showToast'];
  onOpenRepair: (source: CanvasRepairSource) => void;
  onDirtyChange: (dirty: boolean) => void;
  /** While a single node runs, the app keeps the canvas open. */
  onGenerationActivityChange: (active: boolean) => void;
  onExit?: () => void;
}
