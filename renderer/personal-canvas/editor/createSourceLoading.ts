/*
 * Turns the editor's props into an open document with a raster engine, and publishes both in the
 * store. A change of picture or of `edition` starts a new load, which aborts the one before; a
 * change of project id alone at most updates `currentProjectId`. A load resets the picture state,
 * waits for the picture and a settled project, chooses the stored or a new document and fills the
 * engine layer by layer before it reports `ready`. The abort controller and the last edition
 * outlive the single load, so that one that was overtaken stops without touching the state.
 */
import { sameAssetPath } from '../../../shared/assetPathIdentity.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import { createPersonalCanvasDocument } from '../engine/document/createPersonalCanvasDocument.ts';
import { isOriginalLayer } from '../engine/document/layerEdits.ts';
import type { PersonalCanvasDocument } from '../engine/document/PersonalCanvasDocument.ts';
import { PersonalCanvasRasterEngine } from '../engine/PersonalCanvasRasterEngine.ts';
import { createRaster } from '../engine/pixels/RasterImage.ts';
import { isOwnWork } from '../project/isOwnWork.ts';
import { loadPicture } from './canvasPictures.ts';
import { createDraftProjectId } from './createDraftProjectId.ts';
import type { createView } from './createView.ts';
import type { EditorContext } from './EditorContext.ts';
import type { PersonalCanvasEditorProps } from './editorProps.ts';
import { createPictureState } from './EditorState.ts';
import { listMissingLayers } from './listMissingLayers.ts';
import { loadLayerPixels } from './loadLayerPixels.ts';

/** Tells one picture from another. */
export const findSourceKey = ({ source }: PersonalCanvasEditorProps): string =>
  `${source.imagePath}|${source.imageUrl}`;

/** Opens the picture that the editor is given, and the next one when that changes. */
export function createSourceLoading(
  { store, dispatch, showEditorToast }: EditorContext,
  view: ReturnType<typeof createView>,
) {
  const draftProjectId = createDraftProjectId();
  let loading = new AbortController();
  let { edition } = store.get().props;

  async function loadEditorSource(): Promise<void> {
    loading.abort();
    loading = new AbortController();
    // Each run keeps its own signal: `loading` may already belong to a later run when an await
    // below returns.
    const { signal } = loading;
    const { props: given, overallPrompt, aiInputScope, regionAnnotations, annotationDraft } = store.get();
    // Compared before `edition` is overwritten. From edition 1 to 2, the prompt, input scope and
    // annotations read above survive the reset; with another picture in the same edition they are
    // dropped.
    const isSameProject = given.edition !== edition;
    edition = given.edition;
    store.set({
      ...createPictureState(),
      ...(isSameProject && { overallPrompt, aiInputScope, regionAnnotations, annotationDraft }),
    });
    try {
      const { imagePath } = store.get().props.source;
      // Never closed: the document is drawn from it, also by a save that outlasts the editor.
      const [reading] = await Promise.allSettled([loadPicture(imagePath)]);
      // Its project may still be looked for: edits made until then would replace what is stored in it.
      await store.until(({ props }) => !props.isProvisional);
      // Neither wait above is given the signal, so an abort in the meantime is only noticed here.
      signal.throwIfAborted();
      const { props } = store.get();
      const { initialDocument, initialHistory: history, projectId: currentProjectId } = props;
      const hasWork = initialDocument?.layers.some((layer) => isOwnWork(layer, imagePath));
      // An unreadable picture is fatal only when the stored document holds no own work; otherwise
      // the load goes on with `picture` null.
      if (reading.status === 'rejected' && !hasWork) throw reading.reason;
      const picture = reading.status === 'fulfilled' ? reading.value : null;
      const document = chooseDocument(props, picture);
      const engine = await openEngine(picture, document, props, signal);
      dispatch({ type: 'document/replace', document, history, markDirty: false });
      // The document was replaced first, so whoever sees `ready` finds the engine and its document
      // together.
      store.set({ rasterEngine: engine, currentProjectId, loadState: 'ready' });
      view.fitSoon();
      const [missing] = listMissingLayers(store.get());
      if (missing) showEditorToast(`“${missing.name}”的图片暂时无法读取，其余内容可以照常编辑。`, 'warning');
    } catch (error) {
      // An aborted run ends silently, as the state now belongs to the next run or to a closed
      // editor.
      if (!signal.aborted) store.set({ loadState: 'error', loadError: errorMessage(error, '图片加载失败。') });
    }
  }

  function chooseDocument(props: PersonalCanvasEditorProps, picture: ImageBitmap | null): PersonalCanvasDocument {
    const { initialDocument, projectId, source } = props;
    const { width, height } = picture ?? initialDocument ?? source;
    // A stored document is used only at exactly the picture's size: one of 800 × 600 over a
    // picture of 1600 × 1200 gives way to a new document. Without a picture, its size is compared
    // with itself, so it stays.
    if (initialDocument?.width === width && initialDocument.height === height) return initialDocument;
    const origin = source.source ?? {};
    return createPersonalCanvasDocument(projectId ?? draftProjectId, width, height, {
      infiniteProjectId: origin.infiniteProjectId ?? origin.projectId,
      nodeId: origin.nodeId,
      runId: origin.runId,
      stepId: origin.stepId,
      outputIndex: origin.outputIndex,
      originalPath: origin.originalPath ?? source.imagePath,
      provider: origin.provider ?? origin.providerId,
      model: origin.model ?? origin.modelId,
      graphRevision: origin.graphRevision,
    });
  }

  /** The same picture can go on in a copy of its project, which has no paid edits of its own yet. */
  function followProject(): void {
    const { rasterEngine, props } = store.get();
    // Without an engine there is nothing to do: the load sets the id itself when it ends.
    if (rasterEngine && props.projectId) store.set({ currentProjectId: props.projectId });
  }

  function start(): () => void {
    const stopWatching = store.watch(
      ({ props }) => [findSourceKey(props), props.edition],
      () => void loadEditorSource(),
      true,
    );
    const stopFollowing = store.watch(({ props }) => [props.projectId], followProject);
    return () => {
      stopWatching();
      stopFollowing();
      // The watchers are stopped by now, so no new load begins; the abort keeps a running one from
      // putting its engine back.
      loading.abort();
      store.set({ rasterEngine: null, loadState: 'loading' });
    };
  }

  return { start };
}

/** Loads the layers one after another, so that a large project doesn't decode dozens of pictures at once. */
async function openEngine(
  picture: ImageBitmap | null,
  document: PersonalCanvasDocument,
  { source, onLoadLayerRaster }: PersonalCanvasEditorProps,
  signal: AbortSignal,
): Promise<PersonalCanvasRasterEngine> {
  const original = document.layers.find(isOriginalLayer);
  if (!original) throw new Error('修图项目缺少原始图片图层。');
  const engine = new PersonalCanvasRasterEngine(picture ?? createRaster(document.width, document.height));
  // The original layer takes the engine's proxy as its raster, so the loop below doesn't load its
  // pixels.
  engine.setRaster(original.id, engine.proxy);
  for (const layer of document.layers) {
    if (picture && layer.kind === 'image' && sameAssetPath(layer.sourcePath, source.imagePath)) {
      engine.setImageSource(layer.id, picture); // decoding the largest photos once more takes most of a second
    } else if (layer !== original) {
      await loadLayerPixels(engine, layer, onLoadLayerRaster);
    }
    // Checked after each layer, the last one included, so an overtaken load never returns an
    // engine.
    signal.throwIfAborted();
  }
  return engine;
}
