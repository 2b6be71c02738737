import { combineStops } from '../../utils/combineStops.ts';
import { createStore } from '../../utils/createStore.ts';
import { personalCanvasReducer } from '../engine/history/personalCanvasReducer.ts';
import { createAiEdits } from './ai-edit/createAiEdits.ts';
import { createAiTaskActions } from './ai-edit/createAiTaskActions.ts';
import { createAiTaskList } from './ai-edit/createAiTaskList.ts';
import { createRegionAnnotations } from './ai-edit/createRegionAnnotations.ts';
import { keepQuotePictures } from './ai-edit/keepQuotePictures.ts';
import { createArtboard } from './createArtboard.ts';
import { createEditorToast } from './createEditorToast.ts';
import { createHistoryCommands } from './createHistoryCommands.ts';
import { createLayerCommands } from './createLayerCommands.ts';
import { createPanelLayout } from './createPanelLayout.ts';
import { createSaving } from './createSaving.ts';
import { createSelectionTrail } from './createSelectionTrail.ts';
import { createShortcuts } from './createShortcuts.ts';
import { createSourceLoading } from './createSourceLoading.ts';
import { createToolSwitch } from './createToolSwitch.ts';
import { createView } from './createView.ts';
import { createExporting } from './export/createExporting.ts';
import { keepCropFrame } from './keepCropFrame.ts';
import { lookForMissingFiles } from './lookForMissingFiles.ts';
import { createAdjustments } from './layers/createAdjustments.ts';
import { createImageLayers } from './layers/createImageLayers.ts';
import { createTextLayers } from './layers/createTextLayers.ts';
import { createPointerTools } from './pointer-tools/createPointerTools.ts';
import { startPixelWorker } from './startPixelWorker.ts';
import type { EditorContext } from './EditorContext.ts';
import type { PersonalCanvasEditorProps } from './editorProps.ts';
import { createInitialEditorState, type EditorState } from './EditorState.ts';

export type Editor = ReturnType<typeof createEditor>;
export type EditorCore = ReturnType<typeof createEditorCore>;

/**
 * The retouch editor without its looks: one state, and the controllers that change it.
 *
 * The core opens, shows, saves and exports the picture. Whatever works on it is built on the core and added below:
 * - pointer tools (`pointer-tools/`): enter a new tool in `editorTools.ts`, give it a button in `ToolSidebar.tsx`, and
 *   let `createPointerTools` say what a press does while it is the `activeTool`;
 * - text, image and adjustment layers (`layers/`), each with the panel that the sidebar shows for it;
 * - AI edits (`ai-edit/`), with the cards that the AI panel lists.
 */
export function createEditor(props: PersonalCanvasEditorProps) {
  const core = createEditorCore(props);
  const annotations = createRegionAnnotations(core);
  const aiTaskList = createAiTaskList(core);
  const textLayers = createTextLayers(core);
  const pointerTools = createPointerTools(core, textLayers, annotations);
  const shortcuts = createShortcuts({ ...core, annotations });

  /** Opens the picture and brings the editor to life, until the returned function is called. */
  function start(): () => void {
    const { artboard, view, panels, saving, loading } = core;
    const parts = [artboard, view, panels, saving, aiTaskList, pointerTools, shortcuts, loading];
    return combineStops(
      startPixelWorker(core),
      keepCropFrame(core),
      keepQuotePictures(core),
      lookForMissingFiles(core),
      ...parts.map((part) => part.start()),
    );
  }

  return {
    ...core,
    pointerTools,
    textLayers,
    imageLayers: createImageLayers(core),
    adjustments: createAdjustments(core),
    annotations,
    aiTaskActions: createAiTaskActions(core, aiTaskList),
    aiEdits: createAiEdits(core, aiTaskList),
    start,
  };
}

function createEditorCore(props: PersonalCanvasEditorProps) {
  const store = createStore<EditorState>(createInitialEditorState(props));
  const context: EditorContext = {
    store,
    dispatch: (action) => store.set((state) => personalCanvasReducer(state, action)),
    elements: {
      canvasArea: null,
      artboard: null,
      splitCompare: null,
      interaction: null,
      brushCursor: null,
      annotationText: null,
      layerText: null,
    },
    ...createEditorToast(store),
  };
  const artboard = createArtboard(context);
  const view = createView(context);
  const panels = createPanelLayout(context);
  const tools = createToolSwitch(context, artboard, view);
  const selectionTrail = createSelectionTrail(context);
  const history = createHistoryCommands(context, view, selectionTrail);
  const layers = createLayerCommands(context, artboard);
  const saving = createSaving(context);
  const exporting = createExporting(context, saving);
  const loading = createSourceLoading(context, view);
  return { ...context, artboard, view, panels, tools, selectionTrail, history, layers, saving, exporting, loading };
}
