import type { CanvasProject, CanvasRepairSource } from '../../../shared/records/canvas.ts';
import { createStore, type Store } from '../../utils/createStore.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import { onReceivedWorks } from '../../page/receivedWorks.ts';
import { createDraftProjectId } from '../editor/createDraftProjectId.ts';
import type { HistoryStacks } from '../engine/history/HistoryCommand.ts';
import { isOriginalLayer } from '../engine/document/layerEdits.ts';
import type { PersonalCanvasDocument } from '../engine/document/PersonalCanvasDocument.ts';
import { isOwnWork } from '../project/isOwnWork.ts';
import { emptyPersonalCanvasHistory, leavePixelsStored, loadSavedHistory } from '../project/loadPersistedHistory.ts';
import {
  ensureSourceNaturalSize,
  openRepairProjectForSource,
  saveMigratedProject,
} from '../project/openRepairProject.ts';
import { withPersonalCanvasRead, withPersonalCanvasTimeout } from '../project/personalCanvasTimeouts.ts';
import { projectToDocument } from '../project/projectToDocument.ts';
import { refreshInfiniteCanvasSource } from '../project/refreshInfiniteCanvasSource.ts';
import {
  hasSameOriginal,
  isRepairProject,
  repairSourceKey,
  repairSourceOfProject,
  withPictureSize,
} from '../project/repairSources.ts';
import { createEditableImageDocumentForSource, ensureEditableSourceImageLayer } from '../project/sourceDocument.ts';
import { createBlankSource } from './createBlankProject.ts';
import { newProjectOptions, type RepairViewProps, resolvePersonalCanvasEntryMode } from './RepairViewProps.ts';

const loadingLimit = 60_000;
const refreshLimit = 2000;
/** Stands for a side of a picture whose size isn't known yet. */
const unknownSide = 1024;

/** What the retouch view shows. */
export interface RepairState {
  /** The newest that the page has given. */
  props: RepairViewProps;
  /** Counts what was opened: each time it gets an editor of its own. */
  opening: number;
  /** Counts what other computers have changed in it. */
  edition: number;
  /** While it is "loading" with a document, the editor shows the picture and takes no edits yet. */
  status: 'idle' | 'loading' | 'ready' | 'error';
  message: string;
  project: CanvasProject | null;
  /** Made by the older, free canvas; can only be looked at. */
  legacyProject: CanvasProject | null;
  /** The picture that the retouch began with. */
  source: CanvasRepairSource | null;
  /** The source as the infinite canvas shows it now; its picture can be a former result of this retouch. */
  currentSource: CanvasRepairSource | null;
  document: PersonalCanvasDocument | null;
  history: HistoryStacks;
  hasUnsavedEdits: boolean;
}

export type RepairStore = Store<RepairState>;

const nothingOpen = {
  status: 'idle',
  message: '',
  edition: 0,
  project: null,
  legacyProject: null,
  source: null,
  currentSource: null,
  document: null,
  history: emptyPersonalCanvasHistory,
  hasUnsavedEdits: false,
} as const;

export type RepairSession = ReturnType<typeof createRepairSession>;

/** Opens what the page names: the project of a picture, or a project by its id. */
export function createRepairSession(initialProps: RepairViewProps) {
  const store: RepairStore = createStore<RepairState>({ props: initialProps, opening: 0, ...nothingOpen });
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** Closes what is open, and ends the opening before this one. */
  function close(): void {
    clearTimeout(timer);
    store.set(({ opening }) => ({ ...nothingOpen, opening: opening + 1 }));
  }

  /** What it answers tells whether this opening still counts. */
  function startOpening(): () => boolean {
    close();
    const { opening } = store.get();
    store.set({ status: 'loading' });
    timer = setTimeout(() => {
      const message = '修图项目加载超时。项目若已创建，可返回项目列表直接打开。';
      if (store.get().status === 'loading') store.set({ status: 'error', message });
    }, loadingLimit);
    return () => opening === store.get().opening;
  }

  /** Brings a project's document up to date and shows it. */
  async function show(
    project: CanvasProject,
    source: CanvasRepairSource,
    refresh: Promise<CanvasRepairSource>,
    isWanted: () => boolean,
  ): Promise<void> {
    const [currentSource, history, [shown, document]] = await Promise.all([
      refresh,
      loadSavedHistory(project, leavePixelsStored),
      migrate(project, source),
    ]);
    if (!isWanted()) return;
    store.set({ project: shown, source, currentSource, document, history, status: 'ready', message: '' });
  }

  async function openSource(given: CanvasRepairSource): Promise<void> {
    const isWanted = startOpening();
    try {
      const { naturalWidth, naturalHeight } = given;
      const sides = [naturalWidth, naturalHeight].map((side) => (side > 0 ? side : unknownSide)) as [number, number];
      store.set({
        source: given,
        document: createEditableImageDocumentForSource(createDraftProjectId(), given, ...sides),
      });

      const source = await withPersonalCanvasRead(ensureSourceNaturalSize(given), () => {
        if (isWanted()) store.set({ message: '正在读取原图，耗时较长，请稍候…' });
      });
      if (!isWanted()) return;
      const { props } = store.get();
      if (source !== given) props.onSourceChange(source);
      const opened = await openRepairProjectForSource(source, newProjectOptions(props));
      if (!isWanted()) return;
      // An infinite canvas may show a former result of this very project; the project goes on from its own picture.
      const { imagePath } = repairSourceOfProject(opened.project) ?? source;
      const refresh = readCurrentSource(opened.source).then((shown) =>
        hasSameOriginal(shown, opened.source) ? shown : opened.source,
      );
      await show(opened.project, { ...opened.source, imagePath }, refresh, isWanted);
      if (isWanted()) store.get().props.onActiveProjectIdChange(opened.project.id);
    } catch (error) {
      if (isWanted()) store.set({ status: 'error', message: errorMessage(error, '创建修图项目失败。') });
    }
  }

  async function openProject(projectId: string, isWanted = startOpening()): Promise<void> {
    try {
      const stored = await withPersonalCanvasRead(window.lensmora.getCanvasProject(projectId), () => {
        if (isWanted()) store.set({ message: '正在读取项目，耗时较长，请稍候…' });
      });
      if (!isWanted()) return;
      if (!stored) throw new Error('修图项目不存在或已被删除。');
      if (!isRepairProject(stored)) return store.set({ legacyProject: stored, status: 'ready', message: '' });
      const project = withPictureSize(stored);
      const source = repairSourceOfProject(project) ?? (await replaceLostPicture(project));
      if (!isWanted()) return;
      await show(project, source, readCurrentSource(source), isWanted);
    } catch (error) {
      if (isWanted()) store.set({ status: 'error', message: errorMessage(error, '打开修图项目失败。') });
    }
  }

  function open(): void {
    const { props, project } = store.get();
    const { source, activeProjectId } = props;
    const mode = resolvePersonalCanvasEntryMode(source, activeProjectId);
    if (mode === 'source') void openSource(source!);
    else if (mode === 'hub') close();
    else if (project?.id !== activeProjectId) void openProject(activeProjectId!);
  }

  function handleDirtyChange(hasUnsavedEdits: boolean): void {
    store.set({ hasUnsavedEdits });
    store.get().props.onDirtyChange(hasUnsavedEdits);
  }

  function takeOverReceived(ids: readonly string[], copyIds: Readonly<Record<string, string>>): void {
    const { project, hasUnsavedEdits } = store.get();
    // With edits it stays: their next save makes a project of its own.
    if (!project || hasUnsavedEdits || !ids.includes(project.id)) return;
    const copyId = copyIds[project.id];
    void (copyId ? goOnInCopy(project, copyId) : openAnew(project));
  }

  /** In the same editor, where somebody may be writing what an AI edit shall do. */
  async function openAnew({ id }: CanvasProject): Promise<void> {
    const { opening } = store.get();
    const isWanted = (): boolean => opening === store.get().opening && !store.get().hasUnsavedEdits;
    await openProject(id, isWanted);
    if (isWanted()) store.set(({ edition }) => ({ edition: edition + 1 }));
  }

  /** For work that was saved here, but not yet in the cloud when the other computer's changes arrived. */
  async function goOnInCopy({ id }: CanvasProject, copyId: string): Promise<void> {
    const copy = await window.lensmora.getCanvasProject(copyId).catch(() => null);
    if (!copy || store.get().project?.id !== id) return;
    goOnIn(store, withPictureSize(copy));
  }

  function backToRepairHub(): void {
    close();
    const { props } = store.get();
    props.onSourceChange(null);
    props.onActiveProjectIdChange(null);
  }

  function start(): () => void {
    const stopFollowing = store.watch(
      ({ props: { source, activeProjectId } }) => {
        // The project of a picture is known only after its opening, and opens nothing anew.
        return [repairSourceKey(source), source ? null : activeProjectId];
      },
      open,
      true,
    );
    const stopReceiving = onReceivedWorks(takeOverReceived);
    return () => {
      stopFollowing();
      stopReceiving();
      close();
      store.get().props.onDirtyChange(false); // also when the editor has failed
    };
  }

  return { store, handleDirtyChange, backToRepairHub, start };
}

/** What is open belongs to another project from now on. */
export function goOnIn({ get, set }: RepairStore, project: CanvasProject): void {
  set({ project });
  const { props } = get();
  props.onActiveProjectIdChange(project.id);
  props.onSourceChange(null); // it would lead back to the former one
}

const readCurrentSource = (source: CanvasRepairSource): Promise<CanvasRepairSource> =>
  withPersonalCanvasTimeout(refreshInfiniteCanvasSource(source), refreshLimit, '同步修图来源超时。').catch(
    () => source,
  );

/** Whoever deletes the picture for good keeps the texts, strokes and paid edits that were laid over it. */
async function replaceLostPicture(project: CanvasProject): Promise<CanvasRepairSource> {
  if (!projectToDocument(project).layers.some((layer) => isOwnWork(layer)))
    throw new Error('修图项目缺少原始图片来源。');
  return createBlankSource(project.id, project.width, project.height, project.title);
}

/** Brings documents of older projects up to date, which show their picture in a fixed layer. */
async function migrate(
  project: CanvasProject,
  source: CanvasRepairSource,
): Promise<[CanvasProject, PersonalCanvasDocument]> {
  const stored = projectToDocument(project);
  const { document, migrated } = ensureEditableSourceImageLayer(stored, source);
  if (!migrated) return [project, document];
  // The fixed layer was hidden before: the user has deleted the picture's own layer since.
  if (stored.layers.find(isOriginalLayer)?.visible === false) return [project, stored];
  return [withPictureSize(await saveMigratedProject(project, document, source)), document];
}
