import type { Ref } from 'react';
import type { Obstacle } from '../../../shared/obstacles.ts';
import type { VideoGenerationJob, VideoGenerationResult, VideoProgress } from '../../../shared/records/generation.ts';
import type { ImportedImage } from '../../../shared/records/images.ts';
import type { ManagedVideoModel, VideoSettlementMode } from '../../../shared/records/models.ts';
import type { WalletSummary } from '../../../shared/records/wallet.ts';
import type { PromptGeneratorRequest, WorkspaceLayout } from '../../page/AppState.ts';
import type { WorkflowStep } from '../../works/workspaceValues.ts';

/** Everything that the page shows and changes belongs to what is around it. */
export interface VideoGenerationPageProps {
  /** The picture that the next video begins with. */
  activeImage: ImportedImage | null | undefined;
  importedImages: readonly ImportedImage[];

  providerId: string;
  modelId: string;
  modelOptions: readonly Pick<ManagedVideoModel, 'providerId' | 'modelId' | 'displayName'>[];
  aspectRatioOptions: readonly string[];
  durationOptions: readonly number[];
  resolutionOptions: readonly string[];
  prompt: string;
  aspectRatio: string;
  durationSeconds: number;
  resolution: string;
  audioMode: ManagedVideoModel['audioMode'];
  enableAudio: boolean;
  selectedPresetId: string;

  settlementMode: VideoSettlementMode;
  /** Null while there is no price. */
  estimatedCost: number | null;
  wallet: WalletSummary | null;
  /** Why the model can't be used now; empty when it can. */
  setupWarning: string;
  canGenerate: boolean;
  canBatchGenerate: boolean;
  /** The first reason against a generation. */
  generationBlockMessage?: string | undefined;

  workflowSteps: readonly WorkflowStep[];
  progress: VideoProgress | null;
  job: VideoGenerationJob | null;
  /** Without those that were hidden; else only the last job shows its errors. */
  failedJobs?: readonly VideoGenerationJob[];
  /** Without those that were hidden. */
  results: readonly VideoGenerationResult[];
  galleryPaths: ReadonlySet<string>;
  layout: WorkspaceLayout;
  dragActive: boolean;
  isGenerating: boolean;
  /** Something is being made, or waits for it. */
  generationActivityActive: boolean;
  queueCount: number;
  /** What the queue waits for. */
  obstacle?: Obstacle | null;
  editingQueueItem: boolean;
  isExporting: boolean;
  promptInputRef?: Ref<HTMLTextAreaElement>;

  onSelectImage: () => void;
  onSelectImagePath: (path: string) => void;
  onPreviewImage: (image: ImportedImage) => void;
  onDeleteImage: (path: string) => void;
  onClearImages: () => void;
  onDragActiveChange: (isActive: boolean) => void;
  onDropFiles: (files: File[]) => void;
  onModelSelect: (option: VideoGenerationPageProps['modelOptions'][number]) => void;
  onPromptChange: (prompt: string) => void;
  onOpenPromptGenerator: (request: PromptGeneratorRequest) => void;
  onPresetSelect: (id: string) => void;
  onAspectRatioChange: (ratio: string) => void;
  onDurationChange: (seconds: number) => void;
  onResolutionChange: (resolution: string) => void;
  onEnableAudioChange: (isEnabled: boolean) => void;
  onInvalidInput: (message: string) => void;
  onLayoutChange: (layout: WorkspaceLayout) => void;
  onGenerate: () => void;
  onBatchPrepare: () => void;
  onOpenQueue: () => void;
  onCancelQueueEdit: () => void;
  onSaveQueueEdit: () => void;
  onCancel: () => void;
  onAddToGallery: (result: VideoGenerationResult) => void;
  onPreviewVideo: (result: VideoGenerationResult) => void;
  onExport: (videoPath: string) => void;
  onExportAll: () => void;
  onClearResults: () => void;
  onDismiss: (result: VideoGenerationResult) => void;
  onDismissFailure?: (job: VideoGenerationJob) => void;
  onDelete: (result: VideoGenerationResult) => void;
  resolveJob: (result: VideoGenerationResult) => VideoGenerationJob | null | undefined;
}
