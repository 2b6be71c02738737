import type { CanvasAiEditTask } from '../../../shared/records/canvas.ts';
import type { ImageQuality } from '../../../shared/records/models.ts';
import type { ActiveStroke } from '../engine/brushes/ActiveStroke.ts';
import type { ImageHistogram } from '../engine/pixels/computeHistogram.ts';
import type { SmartFillMode } from '../engine/smart-fill/contentAwareFill.ts';
import type { CropRatioOption } from '../engine/geometry/cropRatios.ts';
import { createPersonalCanvasDocument } from '../engine/document/createPersonalCanvasDocument.ts';
import type {
  CanvasPoint,
  CanvasRect,
  PersonalCanvasDocument,
  TextLayerStyle,
} from '../engine/document/PersonalCanvasDocument.ts';
import { createEditorState, type PersonalCanvasEditorState } from '../engine/history/PersonalCanvasEditorState.ts';
import type { PersonalCanvasRasterEngine } from '../engine/PersonalCanvasRasterEngine.ts';
import type { PersonalCanvasSelection } from '../engine/selections/PersonalCanvasSelection.ts';
import { defaultTextStyle } from '../engine/document/textStyles.ts';
import type { PendingAiEditQuote } from './ai-edit/PendingAiEditQuote.ts';
import type { RegionAnnotation } from './ai-edit/RegionAnnotation.ts';
import { createDraftProjectId } from './createDraftProjectId.ts';
import type { AiEditAttachment, PersonalCanvasEditorProps, PersonalCanvasExportFormat } from './editorProps.ts';
import type { SelectionTrail } from './createSelectionTrail.ts';
import type { EditorSectionId, EditorToolId } from './editorTools.ts';
import { defaultPanelWidths, type PersonalPanelWidths } from './panelWidths.ts';
import type { CanvasPointerOperation } from './pointer-tools/CanvasPointerOperation.ts';

/**
 * Everything the editor knows. The fields of `PersonalCanvasEditorState` (the document, its undo history, zoom,
 * `compareOriginal` and `dirty`) change only through `dispatch`, all others through `store.set`.
 */
export interface EditorState
  extends PersonalCanvasEditorState, PictureState, ToolState, ViewState, AiEditState, WorkState {
  /** What the view around the editor gives it; the newest. */
  props: PersonalCanvasEditorProps;
}

interface PictureState {
  loadState: 'loading' | 'ready' | 'error';
  loadError: string;
  /** The pixels of the open picture; null until it is ready. */
  rasterEngine: PersonalCanvasRasterEngine | null;
  /** Counts the searches for missing files, after which the picture may show more. */
  fileSearches: number;
  /** Tone distribution of the whole picture. */
  histogram: ImageHistogram | null;
}

interface ToolState {
  activeTool: EditorToolId;
  /** What a press of the pointer is doing. Its points and masks grow in place. */
  pointerOperation: CanvasPointerOperation | null;
  /** While Space is held, every tool pans. */
  spacePanHeld: boolean;
  /** The size counts document pixels, the rest is in per cent. */
  brushOptions: { size: number; hardness: number; opacity: number };
  smartFillOptions: { mode: SmartFillMode; patchRadius: number };
  smartFillCancelRequested: boolean;
  selectionToolOptions: { mode: 'add' | 'subtract'; edgeRadius: number; edgeSmooth: number; edgeContrast: number };
  /** Null until the first one. */
  selectionTrail: SelectionTrail | null;
  /** The shape that is being dragged. */
  selectionDraft: PersonalCanvasSelection | null;
  /** The next press of the clone stamp takes a sample. */
  cloneSamplingArmed: boolean;
  /** Both in proxy pixels. */
  cloneSampleAnchor: CanvasPoint | null;
  cloneSourcePoint: CanvasPoint | null;
  /** The frame that the crop tool shows, in document pixels. */
  cropDraft: CanvasRect | null;
  cropAspect: CropRatioOption;
  nextTextStyle: TextLayerStyle;
  /** The id of the layer that is pasted next. */
  layerClipboard: string | null;
}

interface ViewState {
  /** From the middle of the canvas area to the middle of the picture, in pixels of the screen. */
  viewPan: CanvasPoint;
  splitCompareOn: boolean;
  /** From 0 to 1, over the width of the artboard. */
  splitPosition: number;
  panelWidths: PersonalPanelWidths;
  openSections: Record<EditorSectionId, boolean>;
  /** Where in the window it was asked for, and for which layer. */
  layerContextMenu: { x: number; y: number; layerId: string | null } | null;
}

export interface AiEditState {
  overallPrompt: string;
  aiQuality: ImageQuality;
  aiInputScope: AiEditAttachment['inputScope'];
  regionAnnotations: RegionAnnotation[];
  /** The note that is being written. */
  annotationDraft: RegionAnnotation | null;
  aiQuoting: boolean;
  pendingAiQuote: PendingAiEditQuote | null;
  /** Addresses of the picture that the pending quote would send, and of its framed regions. */
  pendingQuotePreviewUrl: string;
  annotationThumbnails: string[];
  runningAiEdit: { requestId: string; label: string; canceling: boolean } | null;
  /** The project's tasks, the newest first. */
  aiTasks: CanvasAiEditTask[];
  /** The task that an action is working on. */
  busyAiTaskId: string | null;
  previewedAiTask: CanvasAiEditTask | null;
  previewZoom: number;
}

interface WorkState {
  /** Does long work on pixels beside the page; null where there are no workers. */
  pixelWorker: Worker | null;
  /** Long work on the picture, with its progress from 0 to 100. */
  processingState: { label: string; progress: number } | null;
  /** Painted but not yet in their layers, in the order in which they were painted. */
  unfinishedStrokes: readonly ActiveStroke[];
  /** Ends with the last of them: nobody leaves before it is saved. */
  pendingStroke: Promise<void> | null;
  saveInProgress: boolean;
  /** Where saves and AI edits go; null until the first save of a picture without a project. */
  currentProjectId: string | null;
  exportPopover: ExportPopoverState;
  editorToast: { text: string; tone: EditorToastTone } | null;
}

export type EditorToastTone = 'neutral' | 'success' | 'warning' | 'error';
export type ExportAction = 'export' | 'new' | 'replace';
export interface ExportPopoverState {
  open: boolean;
  format: PersonalCanvasExportFormat;
  workingAction: ExportAction | null;
  target: { kind: 'canvas' } | { kind: 'image'; layerId: string };
}

/** What starts anew with each picture. */
export const createPictureState = () =>
  ({
    activeTool: 'move',
    pointerOperation: null,
    selectionTrail: null,
    selectionDraft: null,
    cloneSamplingArmed: false,
    cloneSampleAnchor: null,
    cloneSourcePoint: null,
    cropDraft: null,
    cropAspect: 'free',
    layerClipboard: null,
    layerContextMenu: null,
    viewPan: { x: 0, y: 0 },
    overallPrompt: '',
    aiInputScope: 'selected-image',
    aiQuoting: false,
    regionAnnotations: [],
    annotationDraft: null,
    pendingAiQuote: null,
    previewedAiTask: null,
    previewZoom: 1,
    loadState: 'loading',
    loadError: '',
    rasterEngine: null,
    fileSearches: 0,
    histogram: null,
  }) satisfies Partial<EditorState>;

export function createInitialEditorState(props: PersonalCanvasEditorProps): EditorState {
  const canvas = createEditorState(props.initialDocument ?? createFirstDocument(props), props.initialHistory);
  return {
    ...canvas,
    ...createPictureState(),
    props,
    spacePanHeld: false,
    brushOptions: { size: 36, hardness: 62, opacity: 100 },
    smartFillOptions: { mode: 'auto', patchRadius: 3 },
    smartFillCancelRequested: false,
    selectionToolOptions: { mode: 'add', edgeRadius: 4, edgeSmooth: 1.5, edgeContrast: 18 },
    nextTextStyle: { ...defaultTextStyle },
    splitCompareOn: false,
    splitPosition: 0.5,
    panelWidths: defaultPanelWidths,
    openSections: { tools: false, selection: false, adjustments: false },
    aiQuality: 'high',
    pendingQuotePreviewUrl: '',
    annotationThumbnails: [],
    runningAiEdit: null,
    aiTasks: [],
    busyAiTaskId: null,
    pixelWorker: null,
    processingState: null,
    unfinishedStrokes: [],
    pendingStroke: null,
    saveInProgress: false,
    currentProjectId: props.projectId,
    exportPopover: { open: false, format: 'png', workingAction: null, target: { kind: 'canvas' } },
    editorToast: null,
  };
}

/** Stands in until the picture is open, which tells its real size. */
function createFirstDocument({ projectId, source }: PersonalCanvasEditorProps): PersonalCanvasDocument {
  const [width, height] = [Math.round(source.width) || 1, Math.round(source.height) || 1];
  return createPersonalCanvasDocument(projectId ?? createDraftProjectId(), width, height, source.source);
}
