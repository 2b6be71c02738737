import type { ImageDimensions, ImageMimeType } from './images.ts';
import type { GalleryItem } from './library.ts';
import type { ImageQuality, QuoteConfirmation } from './models.ts';
import type { CanvasRunStep, WorkflowEdge, WorkflowNode, WorkflowSettings } from './workflow.ts';

/** The image that a retouch works on, and where its result goes back. */
export interface CanvasRepairSource {
  kind: 'standalone' | 'gallery' | 'infiniteCanvas' | 'legacyCanvas';
  /** The image as the user saw it. */
  imagePath: string;
  /** The image before any manual revision. */
  originalPath: string;
  naturalWidth: number;
  naturalHeight: number;
  title: string;
  providerId?: string;
  modelId?: string;
  jobId?: string;
  presetId?: string;
  projectId?: string;
  nodeId?: string;
  runId?: string;
  stepId?: string;
  outputIndex?: number;
  graphRevision?: number;
  cropRect?: unknown;
  documentRevision?: number;
}

/** A manual revision that is shown instead of one generated output. */
export interface CanvasManualOverride {
  outputIndex: number;
  imagePath: string;
  originalPath: string;
  repairProjectId: string;
  source: CanvasRepairSource;
  graphRevision: number;
  appliedAt: string;
  enabled: boolean;
}

export type CanvasKind = 'personal' | 'infinite';

export interface CanvasProjectSummary {
  id: string;
  userId: string;
  canvasKind: CanvasKind;
  title: string;
  width: number;
  height: number;
  thumbnailPath?: string;
  /** What a retouch project works on. */
  repairSource?: CanvasRepairSource;
  createdAt: string;
  updatedAt: string;
}

/** A retouch project ("personal") or a workflow ("infinite"). */
export interface CanvasProject extends CanvasProjectSummary {
  background: string;
  /** Nodes of the retouch document, stored as they come. */
  nodes: unknown[];
  workflowNodes: WorkflowNode[];
  workflowEdges: WorkflowEdge[];
  workflowQueue: unknown[];
  workflowSchemaVersion: number;
  /** Every save must name the revision that it is based on. */
  graphRevision: number;
  personalCanvasHistory?: unknown;
  workflowSettings: WorkflowSettings;
  legacyWorkflowActivity: unknown[];
  viewport?: unknown;
  gridEnabled: boolean;
  snapEnabled: boolean;
  selectedNodeIds: string[];
}

type ProjectContent = Omit<CanvasProject, 'id' | 'userId' | 'thumbnailPath' | 'createdAt' | 'updatedAt'>;

export type CanvasProjectSaveRequest = Partial<ProjectContent> &
  Pick<ProjectContent, 'title' | 'nodes'> & { id?: string; thumbnailDataUrl?: string };

/** What makes a project large. */
export const canvasLists = ['nodes', 'workflowNodes', 'workflowEdges'] as const;
export type CanvasList = (typeof canvasLists)[number];

/** What a save leaves as the one before has stored it. */
export interface KeptCanvasItems {
  /** When that was; no other change may have followed. Absent when everything travels. */
  savedAt?: string | undefined;
  /** Of each list that has changed, where its items have lain; null for those that travel. */
  places: Partial<Record<CanvasList, (number | null)[]>>;
}

export interface CanvasProjectTombstone {
  userId: string;
  projectId: string;
  deletedAt: string;
}

export type CanvasVersionReason = 'initial' | 'manualSave' | 'export' | 'newResult' | 'replace' | 'beforeRestore';

export interface CanvasProjectVersion {
  id: string;
  projectId: string;
  userId: string;
  version: number;
  reason: CanvasVersionReason;
  snapshot: CanvasProject;
  thumbnailPath?: string;
  createdAt: string;
}

export interface CanvasVersionCreateRequest {
  projectId: string;
  reason: CanvasVersionReason;
  thumbnailPath?: string;
}

export interface CanvasVersionRestoreResult {
  project: CanvasProject;
  restoredVersion: CanvasProjectVersion;
  beforeVersion?: CanvasProjectVersion;
}

export interface CanvasRepairCommitRequest {
  repairProjectId: string;
  resultPath: string;
  title?: string;
  mode: 'newNode' | 'replace';
  source: CanvasRepairSource;
}

export interface CanvasRepairCommitResult {
  sourceProject: CanvasProject;
  nodeId: string;
  imagePath: string;
  graphRevision: number;
  galleryItem?: GalleryItem;
}

export interface CanvasRepairRestoreResult {
  sourceProject: CanvasProject;
  nodeId: string;
  graphRevision: number;
}

export interface CanvasManualRevisionResult extends CanvasRepairRestoreResult {
  step?: CanvasRunStep;
}

export interface ManagedCanvasAsset {
  imagePath: string;
  contentHash: string;
  mimeType: ImageMimeType;
  sizeBytes: number;
}

export type ManagedCanvasImageRole =
  | 'render'
  | 'thumbnail'
  | 'merged'
  | 'history'
  | 'ai-input'
  | 'ai-reference'
  | 'ai-mask'
  | 'ai-result';

export interface ManagedCanvasImageRequest {
  projectId: string;
  role?: ManagedCanvasImageRole;
  /** Another name of the role, which wins. */
  purpose?: ManagedCanvasImageRole;
  bytes: Uint8Array;
  mimeType: ImageMimeType;
  extension?: string;
}

interface TilePlace {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface RepairTileBatch {
  projectId: string;
  layerId: string;
  tiles: (TilePlace & { bytes: Uint8Array; mimeType: ImageMimeType })[];
}

export interface SavedRepairTiles {
  layerId: string;
  tiles: (TilePlace & { imagePath: string; contentHash: string })[];
}

export interface CanvasImageExportRequest {
  targetDir?: string;
  dataUrl: string;
  title?: string;
  format?: string;
}

export interface CanvasBinaryExportRequest {
  targetDir?: string;
  /** Where the question for the folder begins when there is no target. */
  startDir?: string | undefined;
  mimeType: ImageMimeType | 'image/vnd.adobe.photoshop';
  bytes: Uint8Array;
  format?: string;
  title?: string;
}

export interface CanvasExportResult {
  success: true;
  fileName: string;
  imagePath: string;
}

export interface CanvasRenderRequest {
  title: string;
  dataUrl: string;
  format: string;
}

export type CanvasAiEditOperation =
  | 'remove'
  | 'replace'
  | 'repaint'
  | 'background'
  | 'relight'
  | 'retouch'
  | 'transparent-background'
  | 'outpaint';
export type CanvasAiMaskMode = 'inside' | 'outside' | 'none';

export interface CanvasAiEditQuoteRequest {
  projectId: string;
  operation: CanvasAiEditOperation;
  quality: ImageQuality;
  aspectRatio: string;
  maskMode: CanvasAiMaskMode;
  referenceImageCount: number;
}

export interface CanvasAiEditQuote extends CanvasAiEditQuoteRequest {
  quoteId: string;
  confirmationToken: string;
  expiresAt: string;
  estimatedPoints: number;
  unitPoints: number;
  pricingVersion: string;
}

export interface CanvasAiPicture {
  mimeType: ImageMimeType;
  bytes: Uint8Array;
}

/** Where the result belongs in the retouch document; kept with the task as the page sent it. */
export interface CanvasAiEditAttachment {
  documentRevision: number;
  sourceImagePath: string;
  maskMode: CanvasAiMaskMode;
  crop: TilePlace;
  [field: string]: unknown;
}

export interface CanvasAiEditConfirmRequest extends QuoteConfirmation {
  prompt: string;
  source: CanvasAiPicture;
  reference?: CanvasAiPicture;
  mask?: CanvasAiPicture;
  attachment?: CanvasAiEditAttachment;
}

export interface CanvasAiEditResult {
  requestId: string;
  localJobId: string;
  remoteJobId?: string;
  projectId: string;
  operation: CanvasAiEditOperation;
  imagePath: string;
  mimeType: ImageMimeType;
  dimensions: ImageDimensions;
  estimatedPoints: number;
  chargedPoints: number;
  pricingVersion: string;
  warning?: string;
}

export interface CanvasAiEditTask {
  requestId: string;
  userId: string;
  projectId: string;
  operation: CanvasAiEditOperation;
  status: 'running' | 'completed' | 'failed' | 'canceled' | 'claimed';
  attachment?: CanvasAiEditAttachment;
  localJobId?: string;
  remoteJobId?: string;
  result?: CanvasAiEditResult;
  prompt: string;
  quality: ImageQuality;
  aspectRatio: string;
  errorMessage?: string;
  recoverable: boolean;
  createdAt: string;
  updatedAt: string;
  claimedAt?: string;
}
