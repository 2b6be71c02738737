/*
 * Saves the open project, exports its picture and passes on AI edits. Saving and exporting take
 * the state that the editor has shown, by which they tell whether that project is still open. A
 * save runs from saveRepairProject through storeEdits, which deals with a changed revision, to
 * writeEdits, which stores tiles and history pictures before the project that names them. The
 * variable sent lets storeEdits recognise edits that arrived in spite of an error. The exports
 * create a version first, then hand the picture to a file, the gallery or the infinite canvas.
 */
import { sameAssetPath } from '../../../shared/assetPathIdentity.ts';
import type {
  CanvasAiEditResult,
  CanvasProject,
  CanvasRepairSource,
  CanvasVersionReason,
} from '../../../shared/records/canvas.ts';
import { nameConflictCopy } from '../../../shared/nameConflictCopy.ts';
import type { ImageMimeType } from '../../../shared/records/images.ts';
import { keepReferences } from '../../utils/keepReferences.ts';
import { describeDivision } from '../../page/describeDivision.ts';
import { readExportFolder } from '../../page/pageStorage.ts';
import { stripExtension } from '../../../shared/fileNames.ts';
import type {
  AiEditRunRequest,
  EditorTile,
  PersonalCanvasEditorSaveRequest,
  PersonalCanvasEditorSaveResult,
  PersonalCanvasExportFormat,
  PersonalCanvasExportRequest,
} from '../editor/editorProps.ts';
import { cloneDocument } from '../engine/document/cloneDocument.ts';
import { isSameContent, writeContent } from '../engine/document/documentText.ts';
import { isOriginalLayer } from '../engine/document/layerEdits.ts';
import type { PersonalCanvasDocument } from '../engine/document/PersonalCanvasDocument.ts';
import { documentToProjectNodes } from '../project/documentToProjectNodes.ts';
import { encodeHistoryPatchPng } from '../project/historyPatchPng.ts';
import { nameNeededTiles } from '../project/nameNeededTiles.ts';
import type { PersistedPersonalCanvasHistory } from '../project/PersistedPersonalCanvasHistory.ts';
import { forgetOpenedProjects } from '../project/openRepairProject.ts';
import { toPersistedSelection } from '../project/persistedSelection.ts';
import type { RepairTile } from '../project/PersonalCanvasNode.ts';
import { persistHistory } from '../project/persistHistory.ts';
import { refreshInfiniteCanvasSource } from '../project/refreshInfiniteCanvasSource.ts';
import { hasSameOriginal, withPictureSize } from '../project/repairSources.ts';
import { goOnIn, type RepairSession, type RepairState } from './createRepairSession.ts';
import { drawCardPicture } from './drawCardPicture.ts';
import { readBytes, readPicture, savePng } from './savePng.ts';

/**
 * None of the three is null here. source has the paths that a save writes; currentSource has the
 * other facts and is what a replacement has to match.
 */
interface OpenRepair {
  project: CanvasProject;
  source: CanvasRepairSource;
  currentSource: CanvasRepairSource;
}

/** What the editor does with the open project beyond its own window. */
export function createRepairActions({ store }: Pick<RepairSession, 'store'>) {
  const { get, set } = store;
  /** What the last save asked the library to store. */
  let sent: Edits | null = null;

  /** The project that the editor has shown: an export goes on when the user leaves it, or opens another one. */
  function requireOpen(shown: RepairState, failure = '修图项目尚未准备完成。'): OpenRepair {
    // In the same opening the newest state counts, since a save may have raised the revision after
    // the editor took its own. Otherwise the snapshot is used, never the project that is open now.
    const { project, source, currentSource, status } = isOpen(shown) ? get() : shown;
    if (!project || !source || !currentSource || status !== 'ready') throw new Error(failure);
    return { project, source, currentSource };
  }

  const isOpen = ({ opening }: RepairState): boolean => opening === get().opening;

  const createRepairActionVersion = async (
    { id: projectId }: CanvasProject,
    reason: CanvasVersionReason,
  ): Promise<void> => {
    await window.lensmora.createCanvasProjectVersion({ projectId, reason });
  };

  async function saveRepairProject(
    request: PersonalCanvasEditorSaveRequest,
    shown = get(),
  ): Promise<PersonalCanvasEditorSaveResult> {
    // Nobody leaves unsaved edits but to give them up, and the next project has its own.
    if (!isOpen(shown)) throw new Error('修图项目已经关闭。');
    const saved = await storeEdits(requireOpen(shown), request);
    if (request.reason === 'manual') {
      // The id from the answer, not from the shown project: edits that were divided off are in
      // another one, and the thumbnail and the version belong there.
      const { projectId } = saved;
      const { imagePath: thumbnailPath } = await savePng(projectId, 'thumbnail', request.previewBlob);
      await window.lensmora.createCanvasProjectVersion({ projectId, reason: 'manualSave', thumbnailPath });
    }
    return saved;
  }

  /**
   * Against the state that the edits are based on: what another computer has stored since keeps the project, and the
   * edits go on in one of their own.
   */
  async function storeEdits(
    open: OpenRepair,
    request: PersonalCanvasEditorSaveRequest,
    isSecondTry = false,
  ): Promise<PersonalCanvasEditorSaveResult> {
    const { project } = open;
    try {
      // The await matters: without it a rejection would go straight to the caller, past the catch
      // below.
      return await writeEdits(open, request);
    } catch (error) {
      const stored = await window.lensmora.getCanvasProject(project.id);
      // The library still has the revision that the edits are based on, say 5 and 5, so the
      // failure has another cause and is passed on. With 6 in the library, the steps below find
      // out what has changed.
      if (stored?.graphRevision === project.graphRevision) throw error;
      // The library takes edits before it writes its file, which fails on a full disk.
      const hasEdits = stored !== null && sent !== null && hasSameEdits(stored, sent);
      // keepReferences is used as a comparison: it answers its first argument itself where both
      // are alike. With the same crop and nodes, only other parts of the project have changed, and
      // the edits can go on top.
      const isUntouched =
        stored && hasSameCrop(project, stored) && keepReferences(project.nodes, stored.nodes) === project.nodes;
      const isSameWork = stored && (hasEdits || isUntouched);
      // With the same work, the next try starts from the stored revision. Otherwise it starts from
      // a new project that divide makes, and the stored one isn't written to.
      const base = withPictureSize(isSameWork ? stored : await divide(project, stored));
      if (get().project?.id === project.id) goOnIn(store, base);
      // The edits were taken once more and the write failed again, so trying goes on no longer.
      // This comes after goOnIn, so that an editor still open on the project has the newer
      // revision for its next save.
      if (hasEdits && isSecondTry) throw error;
      // Only the project is exchanged; both sources stay. hasEdits goes along as isSecondTry,
      // which ends the repetition if the same thing happens again.
      const result = await storeEdits({ ...open, project: base }, request, hasEdits);
      // A notice is due only when another state keeps the project. After a deletion there is no
      // second project to tell apart.
      if (isSameWork || !stored) return result;
      return { ...result, notice: describeDivision(project.title, base.title) };
    }
  }

  /** A project that was deleted elsewhere keeps its title. */
  function divide(project: CanvasProject, stored: CanvasProject | null): Promise<CanvasProject> {
    // Without an id and a revision the save makes a new project, as the first save of a blank one
    // does. Its content is that from before the edits, which the next try writes into it.
    const { id: _id, thumbnailPath: _thumbnail, graphRevision: _revision, ...content } = project;
    const title = stored ? nameConflictCopy(project.title) : project.title;
    return window.lensmora.saveCanvasProject({ ...content, title });
  }

  async function writeEdits(
    { project, source, currentSource }: OpenRepair,
    request: PersonalCanvasEditorSaveRequest,
  ): Promise<PersonalCanvasEditorSaveResult> {
    const { id: projectId, title, graphRevision } = project;
    const { layerIds: absentIds, tiles: absentTiles } = request.absent ?? { layerIds: [], tiles: [] };
    // Tiles come first, because the nodes and the history below name the paths that this answers.
    // The absent ones are saved in the same go, for the history to refer to.
    const savedTiles = await saveTiles(projectId, [...request.tiles, ...absentTiles]);
    const tiles = groupSavedTiles(request.document, savedTiles);
    // These tiles come with their paths and need no saving. Without this step the layer would be
    // stored without them, as withSavedTiles replaces its whole list.
    for (const [layerId, missing] of request.missingTiles ?? []) {
      tiles.set(layerId, [...(tiles.get(layerId) ?? []), ...missing]);
    }
    // The id is set anew because divided edits go into a project other than the one that the
    // document came from.
    const document = withSavedTiles({ ...request.document, projectId }, tiles);
    // Needs the finished tile paths, so it can't run beside the saving above. An absent layer
    // without tiles is entered with an empty list.
    const history = await persistHistory(
      nameNeededTiles(request.history, document, new Map(absentIds.map((id) => [id, tiles.get(id) ?? []]))),
      project.personalCanvasHistory as PersistedPersonalCanvasHistory | undefined,
      async (pixels, width, height) => {
        const bytes = await encodeHistoryPatchPng(pixels, width, height);
        const picture = { projectId, role: 'history', mimeType: 'image/png', bytes } as const;
        return (await window.lensmora.saveCanvasManagedImage(picture)).imagePath;
      },
    );
    const cropRect = document.cropRect ? { ...document.cropRect } : undefined;
    // The project stays that of the picture it began with, whatever the infinite canvas has generated since.
    const { imagePath, originalPath } = source;
    // The order decides: the paths of source come after currentSource and win. documentRevision is
    // what readSavedState reads on the next opening and what hasSameEdits compares.
    const repairSource = { ...currentSource, imagePath, originalPath, cropRect, documentRevision: document.revision };
    // Noted before the request, so that storeEdits can compare it with the library even when the
    // answer is an error.
    sent = { nodes: documentToProjectNodes(document, repairSource, tiles), repairSource };
    // graphRevision tells which state the edits are based on. A refusal ends in the catch of
    // storeEdits.
    const saved = await window.lensmora.saveCanvasProject({
      ...sent,
      id: projectId,
      graphRevision,
      canvasKind: 'personal',
      title,
      width: document.width,
      height: document.height,
      background: 'transparent',
      personalCanvasHistory: history,
      gridEnabled: false,
      snapEnabled: false,
      thumbnailDataUrl: await drawCardPicture(request.previewBlob),
    });
    forgetOpenedProjects();
    // The user may have gone on to another picture meanwhile.
    if (get().project?.id === projectId) {
      // The crop goes into both sources, since a later replacement passes them on. The history is
      // the one the editor works with; its stored form is in the saved project.
      set((state) => ({
        project: withPictureSize(saved),
        document,
        history: request.history,
        source: state.source && { ...state.source, cropRect },
        currentSource: state.currentSource && { ...state.currentSource, cropRect },
      }));
    }
    return { projectId, document };
  }

  async function exportThroughBridge(
    { blob, format, fileName }: PersonalCanvasExportRequest,
    shown = get(),
  ): Promise<void> {
    // The version is made first: if that fails, or the project isn't ready, no file is written.
    await createRepairActionVersion(requireOpen(shown).project, 'export');
    await window.lensmora.exportCanvasBinary({
      bytes: await readBytes(blob),
      title: stripExtension(fileName),
      mimeType: exportMimeType(format),
      format,
      startDir: readExportFolder() || undefined,
    });
  }

  async function saveAsNewGalleryImage({ blob }: PersonalCanvasExportRequest, shown = get()): Promise<void> {
    const { project, currentSource } = requireOpen(shown, '修图来源尚未准备完成。');
    // Taken over into the gallery item, so that the result names the same provider, model, job and
    // preset as its source.
    const { providerId, modelId, jobId, presetId } = currentSource;
    await createRepairActionVersion(project, 'newResult');
    const { imagePath } = await savePng(project.id, 'render', blob);
    const title = resultTitle(currentSource);
    const item = { imagePath, mediaType: 'image', title, providerId, modelId, jobId, presetId } as const;
    get().props.onGalleryItemAdded(await window.lensmora.addGalleryItem(item));
  }

  /** Shows the result in the infinite canvas, in place of the picture that it was made from. */
  async function replaceSourceNode({ blob }: PersonalCanvasExportRequest, shown = get()): Promise<void> {
    const failure = '当前图片不是无限画布结果，不能替换来源节点。';
    const { project, source, currentSource: knownSource } = requireOpen(shown, failure);
    // Checked before a version or a picture is stored, so a refused replacement leaves nothing
    // behind.
    if (knownSource.kind !== 'infiniteCanvas') throw new Error(failure);
    await createRepairActionVersion(project, 'replace');
    const { imagePath: resultPath } = await savePng(project.id, 'render', blob);
    // Asked right before the commit, as the canvas may have been saved while the version and the
    // picture were being stored.
    const currentSource = await findCurrentRevision(knownSource);
    const { graphRevision, galleryItem } = await window.lensmora.commitCanvasRepairResult({
      repairProjectId: project.id,
      resultPath,
      title: resultTitle(currentSource),
      mode: 'replace',
      source: currentSource,
    });
    // From now on, the canvas shows this retouch over what it had generated last.
    const shownSource = { ...source, originalPath: currentSource.originalPath, graphRevision };
    // What a further replacement has to match.
    const replacedSource = { ...currentSource, imagePath: resultPath, graphRevision };
    // When another project has been opened meanwhile, its sources must not be overwritten by
    // these.
    if (isOpen(shown)) set({ source: shownSource, currentSource: replacedSource });
    // The replacement stands, whatever becomes of this; the next save stores the revision as well.
    await resaveRepairSource(project.id, shownSource).catch(() => undefined);
    if (galleryItem) get().props.onGalleryItemAdded(galleryItem);
  }

  async function resaveRepairSource(projectId: string, source: CanvasRepairSource): Promise<void> {
    const stored = await window.lensmora.getCanvasProject(projectId);
    // Another computer's state is not the one that is open.
    if (!stored || stored.graphRevision !== get().project?.graphRevision) return;
    // The id and the revision stay in, so this save is made against the state that has just been
    // read.
    const { thumbnailPath: _thumbnail, personalCanvasHistory: _history, ...project } = stored;
    // A source without a crop keeps the stored one; otherwise this save would drop the user's
    // crop.
    const repairSource = { ...source, cropRect: source.cropRect ?? stored.repairSource?.cropRect };
    const saved = await window.lensmora.saveCanvasProject({ ...project, repairSource });
    // Takes over the new revision. With the former one, the next save would be treated as based on
    // an outdated state.
    if (get().project?.id === projectId) set({ project: withPictureSize(saved) });
  }

  async function confirmAiEditThroughBridge(request: AiEditRunRequest): Promise<CanvasAiEditResult> {
    const { quote, prompt, sourceBlob, referenceBlob, maskBlob, attachment } = request;
    // Four fields are taken out to be sent only when they hold something: spreading undefined or
    // an empty string adds no key. The rest of the attachment goes on as it is.
    const { selection, targetLayerId, overallPrompt, annotations, ...place } = attachment;
    return window.lensmora.confirmCanvasAiEdit({
      quoteId: quote.quoteId,
      confirmationToken: quote.confirmationToken,
      expectedPoints: quote.estimatedPoints,
      prompt,
      source: await readPicture(sourceBlob),
      ...(referenceBlob && { reference: await readPicture(referenceBlob) }),
      ...(maskBlob && { mask: await readPicture(maskBlob) }),
      attachment: {
        ...place,
        ...(selection && { selection: toPersistedSelection(selection) }),
        ...(targetLayerId && { targetLayerId }),
        ...(overallPrompt && { overallPrompt }),
        ...(annotations?.length && { annotations }),
      },
    });
  }

  return {
    saveRepairProject,
    exportThroughBridge,
    saveAsNewGalleryImage,
    replaceSourceNode,
    confirmAiEditThroughBridge,
  };
}

/**
 * The part of a project that storeEdits compares to tell whose work the library holds.
 */
type Edits = Pick<CanvasProject, 'nodes' | 'repairSource'>;

/**
 * The cheap comparisons come first: revisions 6 and 7 answer false before any node is written out
 * as text.
 */
const hasSameEdits = (a: Edits, b: Edits): boolean =>
  a.repairSource?.documentRevision === b.repairSource?.documentRevision &&
  hasSameCrop(a, b) &&
  isSameContent(writeContent(a.nodes), writeContent(b.nodes));

function hasSameCrop(a: Edits, b: Edits): boolean {
  // An absent crop and null count as the same. Two separate objects with equal numbers are alike
  // as well, since keepReferences then answers the first.
  const crop = a.repairSource?.cropRect ?? null;
  return keepReferences(crop, b.repairSource?.cropRect ?? null) === crop;
}

/** The infinite canvas may have been saved since. Only another picture in this place keeps a result from it. */
async function findCurrentRevision(source: CanvasRepairSource): Promise<CanvasRepairSource> {
  // A failed lookup counts as no news, and the known source is used. So is it when the node shows
  // another picture by now, because the commit must not carry a revision that belongs to that one.
  const shown = await refreshInfiniteCanvasSource(source).catch(() => source);
  return sameAssetPath(shown.imagePath, source.imagePath) && hasSameOriginal(shown, source) ? shown : source;
}

const resultTitle = ({ title }: CanvasRepairSource): string => `${title || '图片'} · 修复结果`;

/**
 * The names differ from the types in part, as "jpg" becomes "image/jpeg". What is none of the
 * three named formats is treated as PNG.
 */
export function exportMimeType(format: PersonalCanvasExportFormat): ImageMimeType | 'image/vnd.adobe.photoshop' {
  if (format === 'psd') return 'image/vnd.adobe.photoshop';
  if (format === 'jpg') return 'image/jpeg';
  return format === 'webp' ? 'image/webp' : 'image/png';
}

/** All layers at the same time, each with one request. */
function saveTiles(projectId: string, tiles: readonly EditorTile[]) {
  // Tiles of layers a, b, a make two groups, a with two tiles and b with one. Without tiles no
  // request is made.
  const layers = [...Map.groupBy(tiles, ({ layerId }) => layerId)];
  return Promise.all(
    layers.map(async ([layerId, pieces]) => {
      const pictures = await Promise.all(
        pieces.map(async ({ x, y, width, height, blob }) => ({ x, y, width, height, ...(await readPicture(blob)) })),
      );
      // One failed layer rejects the whole, though requests for the others may still go through.
      return window.lensmora.saveCanvasRepairTiles({ projectId, layerId, tiles: pictures });
    }),
  );
}

/** The saved tiles of every painted layer, also of those that have none any more. */
export function groupSavedTiles(
  document: PersonalCanvasDocument,
  answers: readonly { layerId: string; tiles: readonly RepairTile[] }[],
): Map<string, readonly RepairTile[]> {
  const painted = document.layers.filter((layer) => layer.kind === 'raster' && !isOriginalLayer(layer));
  // A later entry replaces an earlier one with the same id. With painted layers a and b and an
  // answer for a, a gets its tiles and b an empty list. Answers for layers outside the document
  // are kept too, which the history of absent layers needs.
  return new Map([
    ...painted.map(({ id }) => [id, []] as const),
    ...answers.map(({ layerId, tiles }) => [layerId, tiles] as const),
  ]);
}

function withSavedTiles(
  document: PersonalCanvasDocument,
  saved: ReadonlyMap<string, readonly RepairTile[]>,
): PersonalCanvasDocument {
  // The document of the request stays untouched; only the copy gets the stored paths.
  const copy = cloneDocument(document);
  for (const layer of copy.layers) {
    if (layer.kind !== 'raster' || isOriginalLayer(layer)) continue;
    // Each tile is copied, so that the document shares no tile object with the map, from which the
    // project's nodes are made as well.
    layer.tiles = (saved.get(layer.id) ?? []).map((tile) => ({ ...tile }));
    // Derived from the tiles in the same step, so that both lists keep the same length and order.
    layer.tilePaths = layer.tiles.map(({ imagePath }) => imagePath);
  }
  return copy;
}
