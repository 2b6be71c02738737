import type {
  CanvasAiEditAttachment,
  CanvasAiEditQuote,
  CanvasAiEditQuoteRequest,
  CanvasAiEditResult,
  CanvasAiEditTask,
} from '../../../shared/records/canvas.ts';
import type { HistoryStacks } from '../engine/history/HistoryCommand.ts';
import type {
  CanvasRect,
  PersonalCanvasDocument,
  PersonalCanvasDocumentSource,
  RasterLayer,
  StoredLayerTile,
} from '../engine/document/PersonalCanvasDocument.ts';
import type { PersonalCanvasSelection } from '../engine/selections/PersonalCanvasSelection.ts';
import type { RasterImage } from '../engine/pixels/RasterImage.ts';

/**
 * What the editor asks of the view around it; only that view talks to the main process. The editor fills its place, and
 * its top bar, 60 px high, leaves `var(--gallery-views-width)` free at the left: the gallery's three views stand there.
 */
export interface PersonalCanvasEditorProps {
  /** Null while the picture's project is still being found or made. */
  projectId: string | null;
  source: PersonalCanvasEditorSource;
  /** The project as it was last saved, in small: seen until its picture is open. */
  previewUrl?: string | undefined;
  /** None: a new one over the picture. */
  initialDocument?: PersonalCanvasDocument;
  initialHistory: HistoryStacks;
  /**
   * `initialDocument` only stands in until the picture's project is found: show it, but take no edit and save nothing.
   * When this ends, start from the `initialDocument` and `initialHistory` of that moment.
   */
  isProvisional?: boolean;
  /** Another one brings what another computer has changed: the picture is opened anew, and its instructions stay. */
  edition?: number;
  autoSaveSettings: { enabled: boolean; delayMs: number };
  rememberPanelWidths: boolean;
  rememberView: boolean;
  onExit: () => void;
  onProjectIdChange: (projectId: string) => void;
  onDirtyChange: (dirty: boolean) => void;
  /** Without it, nothing is stored. */
  onSave?: (request: PersonalCanvasEditorSaveRequest) => Promise<PersonalCanvasEditorSaveResult>;
  onExport: (request: PersonalCanvasExportRequest) => Promise<void>;
  onSaveAsNewImage: (request: PersonalCanvasExportRequest) => Promise<void>;
  /** Only for a picture that came from an infinite canvas. */
  onReplaceSource?: (request: PersonalCanvasExportRequest) => Promise<void>;
  /** How an export ended that the user did not wait for in the editor. */
  onLateOutcome?: ((text: string, tone: 'success' | 'error') => void) | undefined;
  onLoadLayerRaster: (layer: RasterLayer, proxyWidth: number, proxyHeight: number) => Promise<RasterImage | null>;
  onSelectOverlayImage: () => Promise<PersonalCanvasOverlayImage | null>;
  onImportOverlayImage: (file: File) => Promise<PersonalCanvasOverlayImage | null>;
  onSelectAiReferenceImage: () => Promise<PersonalCanvasOverlayImage | null>;
  onQuoteAiEdit: (request: CanvasAiEditQuoteRequest) => Promise<CanvasAiEditQuote>;
  onRunAiEdit: (request: AiEditRunRequest) => Promise<CanvasAiEditResult>;
  onCancelAiEdit: (requestId: string) => Promise<void>;
  onListAiEditTasks: (projectId: string) => Promise<CanvasAiEditTask[]>;
  onAcknowledgeAiEditTask: (requestId: string) => Promise<void>;
  /** Returns the end of the subscription. */
  onSubscribeAiEditTasks: (listener: (task: CanvasAiEditTask) => void) => () => void;
  onOpenAiOutpaint: (result: CanvasAiEditResult) => Promise<void>;
}

export interface PersonalCanvasEditorSource {
  imagePath: string;
  imageUrl: string;
  title: string;
  /** The picture's own size; 0 when it isn't known yet. */
  width: number;
  height: number;
  /** "PNG", "JPEG", "WEBP" … */
  format: string;
  source?: PersonalCanvasEditorProvenance;
}

interface PersonalCanvasEditorProvenance extends PersonalCanvasDocumentSource {
  projectId?: string;
  title?: string;
  providerId?: string;
  modelId?: string;
  jobId?: string;
  presetId?: string;
}

/** A picture that the user picked, imported into the app's own folder. */
export interface PersonalCanvasOverlayImage {
  imagePath: string;
  imageUrl: string;
  title: string;
  width: number;
  height: number;
}

export interface PersonalCanvasEditorSaveRequest {
  projectId: string | null;
  title: string;
  document: PersonalCanvasDocument;
  history: HistoryStacks;
  /** A PNG of the cropped picture, at proxy size. */
  previewBlob: Blob;
  tiles: EditorTile[];
  /** Of painted layers that are not in the document, but come back with an undo or a redo. */
  absent?: { layerIds: string[]; tiles: EditorTile[] };
  /** By layer: stored before, and to be kept, as their files can't be read now. */
  missingTiles?: ReadonlyMap<string, readonly StoredLayerTile[]>;
  reason: 'auto' | 'manual';
}

/** A piece of a raster layer in full size, as PNG. */
export interface EditorTile extends CanvasRect {
  layerId: string;
  blob: Blob;
}

export interface PersonalCanvasEditorSaveResult {
  projectId: string;
  /** As stored: its raster layers name their saved tiles. */
  document?: PersonalCanvasDocument;
  /** What the user has to know about this save. */
  notice?: string;
}

export type PersonalCanvasExportFormat = 'png' | 'jpg' | 'webp' | 'psd';

export interface PersonalCanvasExportRequest {
  projectId: string | null;
  title: string;
  document: PersonalCanvasDocument;
  blob: Blob;
  format: PersonalCanvasExportFormat;
  fileName: string;
}

export interface AiEditRunRequest {
  quote: CanvasAiEditQuote;
  prompt: string;
  /** All three are PNG. */
  sourceBlob: Blob;
  referenceBlob?: Blob;
  maskBlob?: Blob;
  attachment: AiEditAttachment;
}

/** Where the result of an AI edit belongs; comes back with its task, the selection in its stored form. */
export interface AiEditAttachment extends CanvasAiEditAttachment {
  inputScope: 'selected-image' | 'canvas';
  selection?: PersonalCanvasSelection | null;
  targetLayerId?: string;
  overallPrompt?: string;
  annotations?: CanvasAiEditAnnotation[];
}

export interface CanvasAiEditAnnotation {
  text: string;
  /** In the pixels of the picture that was sent. */
  rect: CanvasRect;
  referenceImageName?: string;
}
