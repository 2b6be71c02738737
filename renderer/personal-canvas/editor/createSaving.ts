/*
 * Sends the document, its history, a preview and the pixel tiles to the host's `onSave`, and takes
 * the stored references back into the store. Saves are started by the auto-save timer, by hand, or
 * by leaving the editor, and share one promise, so that two never run at once. Editing goes on
 * during a save, so the result counts as the saved state only if no edit came in between. The ways
 * out therefore repeat saving until nothing is unsaved, or give up and keep the editor open.
 */
import { combineStops } from '../../utils/combineStops.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import { createAutoSave } from '../../page/createAutoSave.ts';
import { personalCanvasSaveBeforeNavigationEvent } from '../../page/requestPersonalCanvasSaveBeforeNavigation.ts';
import { trimHistory } from '../engine/history/HistoryCommand.ts';
import type { PersonalCanvasDocument } from '../engine/document/PersonalCanvasDocument.ts';
import type { PersonalCanvasRasterEngine } from '../engine/PersonalCanvasRasterEngine.ts';
import { cropRasterToDocumentRect } from '../engine/pixels/rasterRegions.ts';
import { encodeRasterAs } from './canvasPictures.ts';
import { collectRepairTiles } from './collectRepairTiles.ts';
import type { EditorContext } from './EditorContext.ts';
import type { PersonalCanvasEditorSaveRequest } from './editorProps.ts';
import { listAbsentLayers } from './listAbsentLayers.ts';

type SaveReason = PersonalCanvasEditorSaveRequest['reason'];

/**
 * Lower limit for the delay in the settings, in milliseconds: 200 there still waits 500.
 */
const shortestDelay = 500;
const flushPasses = 4;

/** Brings the user's edits to the project, and lets nobody leave before they are there. */
export function createSaving({ store, dispatch, showEditorToast }: EditorContext) {
  let inFlightSave: Promise<boolean> | null = null;
  const autoSave = createAutoSave({
    // Null stands for nothing to save by itself: switched off, no edits, or a picture that is not
    // ready.
    getPause: () => {
      const { loadState, dirty, props } = store.get();
      const { enabled, delayMs } = props.autoSaveSettings;
      return enabled && dirty && loadState === 'ready' ? Math.max(shortestDelay, delayMs) : null;
    },
    save: () => savePersonalCanvas('auto'),
  });

  // A stroke that is still being computed counts as an edit before `dirty` knows of it.
  const hasUnsavedEdits = (): boolean => {
    const { dirty, pendingStroke } = store.get();
    return dirty || pendingStroke !== null;
  };
  const isSaved = (): boolean => !hasUnsavedEdits() && !inFlightSave;

  /** Joins a save that is under way. */
  function savePersonalCanvas(reason: SaveReason): Promise<boolean> {
    // A second caller gets the running promise, and its own reason is dropped. The field is
    // cleared after a failure, too, or later calls would be handed the old result for ever.
    // `finally` runs after this assignment even when `save` ends at once.
    inFlightSave ??= save(reason).finally(() => {
      inFlightSave = null;
      autoSave.cancel();
      store.set({ saveInProgress: false });
      autoSave.noteChange();
    });
    return inFlightSave;
  }

  /** Whoever asks for a save hears of it, also while one runs by itself or the picture is still opening. */
  async function saveByHand(): Promise<void> {
    if (store.get().loadState === 'loading') {
      await store.until(({ loadState }) => loadState !== 'loading');
      if (store.get().rasterEngine) showEditorToast('已保存。', 'success'); // nothing could be edited yet
      return;
    }
    // Joining an automatic save would lose the reason `manual`, and with it the messages the user
    // waits for.
    await store.until(({ saveInProgress }) => !saveInProgress);
    await savePersonalCanvas('manual');
  }

  async function save(reason: SaveReason): Promise<boolean> {
    // Taken before the first await: this is the state that gets stored, whatever the user does
    // meanwhile. `undoStack` is kept to notice such edits later.
    const { props, rasterEngine, document, undoStack, redoStack } = store.get();
    if (!props.onSave) return true;
    if (!rasterEngine) return false;
    store.set({ saveInProgress: true });
    try {
      const history = trimHistory({ undoStack, redoStack });
      const absentLayers = listAbsentLayers(rasterEngine, document, history);
      const missingTiles = new Map(rasterEngine.missingTiles); // those found meanwhile are not among the tiles
      // `onSave` is called after all three are ready; if one fails, the whole save fails and
      // nothing is handed over. Absent layers are collected through a copy of the document that
      // holds just them.
      const [previewBlob, tiles, absentTiles] = await Promise.all([
        renderPreviewPng(rasterEngine, document),
        collectRepairTiles(rasterEngine, document),
        collectRepairTiles(rasterEngine, { ...document, layers: absentLayers }),
      ]);
      const stored = await props.onSave({
        projectId: store.get().currentProjectId,
        title: props.source.title || '修复图片',
        document,
        history,
        previewBlob,
        tiles,
        ...(absentLayers.length > 0 && { absent: { layerIds: absentLayers.map(({ id }) => id), tiles: absentTiles } }),
        missingTiles,
        reason,
      });
      // Read afresh, as the state from before the awaits may be outdated by now.
      const latest = store.get();
      if (latest.rasterEngine !== rasterEngine) return true; // the picture was closed meanwhile
      if (stored.projectId) {
        store.set({ currentProjectId: stored.projectId });
        latest.props.onProjectIdChange(stored.projectId);
      }
      // Every edit, undo and redo makes a new list.
      if (latest.undoStack === undoStack) {
        // Skipped if the list is another one: the document would otherwise pass for saved without
        // the newest edit. It stays unsaved then, and a later save takes the edit along.
        dispatch(
          stored.document
            ? { type: 'document/sync-saved', document: adoptStoredReferences(latest.document, stored.document) }
            : { type: 'document/mark-saved' },
        );
      }
      // Asked after the dispatch, so edits made during the save are still reported as unsaved.
      latest.props.onDirtyChange(hasUnsavedEdits());
      if (stored.notice) showEditorToast(stored.notice, 'warning');
      else if (reason === 'manual') showEditorToast('已保存，并更新最新版本。', 'success');
      return true;
    } catch (error) {
      // An automatic save fails without a message here; its caller learns of it from the false.
      if (reason === 'manual') showEditorToast(errorMessage(error, '保存失败，请重试。'), 'error');
      return false;
    }
  }

  /** Whether everything is stored in the end: the user may go on editing meanwhile. */
  async function flushPendingSaves(): Promise<boolean> {
    if (!store.get().rasterEngine) return true;
    // An edit during the first pass leaves the document unsaved, so a second pass stores it.
    // Someone who never stops editing gets false after four passes instead of an endless wait.
    for (let pass = 0; pass < flushPasses && !isSaved(); pass += 1) {
      // Waits for the stroke under way, so that its result is part of this save. Null passes
      // straight through.
      await store.get().pendingStroke;
      if (!(await savePersonalCanvas('auto'))) return false;
    }
    return isSaved();
  }

  async function exitEditor(): Promise<void> {
    if (!(await flushPendingSaves())) {
      showEditorToast('项目尚未保存，请等待写入完成后再返回。', 'error');
      return;
    }
    const { props } = store.get();
    props.onDirtyChange(false);
    props.onExit();
  }

  async function saveBeforeNavigation(): Promise<boolean> {
    if (!store.get().rasterEngine || isSaved()) return true;
    // The first flush stores what is open, the manual save then runs with its own reason and
    // messages, and the last flush catches edits made during it. The first failure ends the chain
    // with false.
    return (await flushPendingSaves()) && (await savePersonalCanvas('manual')) && (await flushPendingSaves());
  }

  // The sender gets its answer through the `complete` callback in the event's detail; without one,
  // nothing is saved.
  function answerSaveRequest(event: Event): void {
    const { complete } = ((event as CustomEvent).detail ?? {}) as { complete?: (isSaved: boolean) => void };
    if (complete) void saveBeforeNavigation().then(complete);
  }

  /** The app asks whether its window closes; a yes finds the edits saved. */
  function holdUnload(event: BeforeUnloadEvent): void {
    if (!hasUnsavedEdits()) return;
    // The event cannot wait for a promise, so closing is held back and the save merely started. A
    // later try passes once nothing is unsaved.
    event.preventDefault();
    void flushPendingSaves();
  }

  function start(): () => void {
    window.addEventListener(personalCanvasSaveBeforeNavigationEvent, answerSaveRequest);
    window.addEventListener('beforeunload', holdUnload);
    // `undoStack` is watched besides `dirty`, which is already true after the first edit and would
    // not show the following ones.
    return combineStops(
      store.watch(
        ({ loadState, dirty, undoStack, props: { autoSaveSettings } }) => [
          loadState,
          dirty,
          undoStack,
          autoSaveSettings.enabled,
          autoSaveSettings.delayMs,
        ],
        autoSave.noteChange,
      ),
      store.watch(
        () => [hasUnsavedEdits()],
        () => store.get().props.onDirtyChange(hasUnsavedEdits()),
      ),
      autoSave.start(),
      () => window.removeEventListener(personalCanvasSaveBeforeNavigationEvent, answerSaveRequest),
      () => window.removeEventListener('beforeunload', holdUnload),
    );
  }

  return { savePersonalCanvas, saveByHand, flushPendingSaves, exitEditor, start };
}

/** What the project's card shows: the cropped picture at proxy size. */
const renderPreviewPng = (engine: PersonalCanvasRasterEngine, document: PersonalCanvasDocument): Promise<Blob> =>
  encodeRasterAs(
    cropRasterToDocumentRect(engine.renderComposite(document), document.cropRect, document.width, document.height),
    'png',
  );

/** A save may end long after it began: only what it stored is taken over, not the selection or layer of that moment. */
function adoptStoredReferences(
  document: PersonalCanvasDocument,
  saved: PersonalCanvasDocument,
): PersonalCanvasDocument {
  // Goes through the present layers, so one deleted during the save does not come back, and one
  // added since stays as it is.
  const layers = document.layers.map((layer) => {
    const stored = saved.layers.find(({ id }) => id === layer.id);
    if (layer.kind !== 'raster' || stored?.kind !== 'raster') return layer;
    const { tiles, tilePaths, imagePath } = stored;
    return { ...layer, tiles, tilePaths, imagePath };
  });
  return { ...document, projectId: saved.projectId, layers };
}
