import type { CanvasProject, CanvasProjectSaveRequest } from '../../../shared/records/canvas.ts';
import { combineStops } from '../../utils/combineStops.ts';
import { nameConflictCopy } from '../../../shared/nameConflictCopy.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import { keepReferences } from '../../utils/keepReferences.ts';
import { createAutoSave } from '../../page/createAutoSave.ts';
import { describeDivision } from '../../page/describeDivision.ts';
import { saveBeforeLeaving } from '../../page/leavingSaves.ts';
import { clampAutoSaveDelay } from '../../page/pageStorage.ts';
import type { CanvasContext } from '../CanvasContext.ts';
import type { CanvasUndoSnapshot } from '../CanvasState.ts';
import { isWorkflowFollowed } from '../runs/runSelection.ts';
import { buildInfiniteCanvasSavePayload } from './buildInfiniteCanvasSavePayload.ts';
import { createSerialSaveQueue } from './createSerialSaveQueue.ts';
import { hasSameContent, isOverruled, mergeCanvasProjects, mergeIntoStep } from './mergeCanvasProjects.ts';

/** In milliseconds: until then the next product is made as the workflow was before. */
const pauseWhileRunning = 500;
/** In milliseconds: whoever types nothing for so long has finished the sentence, or has gone. */
const longestThought = 30_000;

interface SaveOptions {
  /** Shown once the project is stored. */
  message?: string;
  /** Keeps a failure to itself. */
  silent?: boolean;
  /** For a save behind something that cost credits. */
  refreshStatus?: boolean;
}

/**
 * Everything that reads or writes a project, in the order of the calls. It outlives the canvas: one that is opened again
 * at once reads what the closed one has stored.
 */
const saveQueue = createSerialSaveQueue<CanvasProject | null>();

export type CanvasSaving = ReturnType<typeof createCanvasSaving>;

/** Brings the user's edits to the library, one save after another. */
export function createCanvasSaving({ store, bridge, localGenerations, showCanvasMessage }: CanvasContext) {
  /** The last answer of the library that the open project is based on. */
  let lastBase: CanvasProject | null = null;
  /** The same, while the user's edits overrule some of it that was made elsewhere. */
  let overruled: CanvasProject | null = null;
  let typingEnd: ReturnType<typeof setTimeout> | undefined;
  const autoSave = createAutoSave({
    getPause: () => {
      const { dirty, busy, saveStatus, runTransitionActive, props } = store.get();
      const { enabled, delayMs } = props.autoSaveSettings;
      const isFollowed = isWorkflowFollowed(store.get());
      const isReady = (enabled || isFollowed) && dirty && !busy && saveStatus !== 'saving' && !runTransitionActive;
      if (!isReady) return null;
      return isFollowed ? pauseWhileRunning : clampAutoSaveDelay(delayMs);
    },
    save: () => saveInfiniteCanvas(),
  });

  async function refreshProjectList(): Promise<void> {
    const projects = await bridge.listCanvasProjects();
    store.set({ projects: projects.filter(({ canvasKind }) => canvasKind === 'infinite') });
  }

  /** What the queue knows may be newer: a canvas that was closed can save after the next one has. */
  function findBase(known: CanvasProject | null): CanvasProject | null {
    const { id, graphRevision } = store.get().project;
    const isBase = (stored: CanvasProject | null) => stored?.id === id && stored.graphRevision === graphRevision;
    if (isBase(known)) lastBase = known;
    return isBase(lastBase) ? lastBase : known;
  }

  /**
   * As it is now. What was changed elsewhere since `known`, by a retouched picture for instance, is taken over first. A
   * project that was deleted elsewhere is stored as a new one: the user still works on it.
   */
  async function storeOpenProject(known: CanvasProject | null, isSecondTry = false): Promise<CanvasProject> {
    const { project, viewport, props } = store.get();
    const typedNodeId = (isWorkflowFollowed(store.get()) && store.get().typedNodeId) || undefined;
    const payload = buildInfiniteCanvasSavePayload(
      { ...project, workflowSettings: { ...project.workflowSettings, typedNodeId } },
      props.canvasPreferences.rememberView ? viewport : undefined,
    );
    const save = async (request: CanvasProjectSaveRequest): Promise<CanvasProject> => {
      if (overruled?.id === project.id && !hasSameContent(overruled, project)) await keepOverruled(overruled);
      const stored = await bridge.saveCanvasProject(request);
      adoptStoredProject(project, stored);
      return stored;
    };
    try {
      return await save(payload);
    } catch (error) {
      if (project.draft) throw error;
      const stored = await bridge.getCanvasProject(project.id);
      if (!stored) return save({ ...payload, id: undefined });
      // With these edits, if only the disk has refused them: what comes from elsewhere next is based on them.
      saveQueue.remember(project.id, stored);
      if (stored.graphRevision === project.graphRevision) throw error;
      adoptStoredProject(known ?? stored, stored);
      if (isSecondTry || store.get().project.id !== project.id) throw error;
      return storeOpenProject(stored, true);
    }
  }

  /** What somebody else has made is about to be saved over: it stays as a project of its own. */
  async function keepOverruled({ viewport, ...theirs }: CanvasProject): Promise<void> {
    const title = nameConflictCopy(theirs.title);
    await bridge.saveCanvasProject(buildInfiniteCanvasSavePayload({ ...theirs, title, draft: true }, viewport));
    overruled = null;
    store.get().props.showToast?.(describeDivision(theirs.title, title, '那里'));
  }

  /** Takes over what the library holds of the open project. What the user has changed since `base` stays, unsaved. */
  function adoptStoredProject(base: CanvasProject, answer: CanvasProject): void {
    const { project, props } = store.get();
    if (project.id !== base.id) return; // the user has gone on to another one
    lastBase = answer;
    const stored = keepReferences(base, answer);
    const isChanged = !hasSameContent(project, base);
    const content = isChanged ? mergeCanvasProjects(base, project, stored) : {};
    const isStillOverruled = overruled?.id === answer.id || isOverruled(base, project, stored);
    overruled = isChanged && isStillOverruled ? answer : null;
    for (const generation of localGenerations.values()) {
      if (generation.projectId === project.id) generation.projectId = stored.id;
    }
    const addNews = (step: CanvasUndoSnapshot) => ({ ...step, ...mergeIntoStep(base, step, stored) });
    store.set(({ undoStack, redoStack }) => ({
      project: keepReferences(project, { ...stored, ...content, draft: false }),
      dirty: isChanged,
      // As if it had been there before the user's own steps: taking these back leaves it where it is.
      ...(!hasSameContent(base, stored) && { undoStack: undoStack.map(addNews), redoStack: redoStack.map(addNews) }),
    }));
    props.onDirtyChange(store.get().dirty);
    props.onActiveProjectIdChange(stored.id);
  }

  const saveOpenProject = (): Promise<CanvasProject | null> =>
    saveQueue.enqueue(store.get().project.id, (known) => storeOpenProject(findBase(known)));

  /** Null when it failed, which the user is told, or when the project was deleted meanwhile. */
  async function saveInfiniteCanvas({
    message,
    silent,
    refreshStatus,
  }: SaveOptions = {}): Promise<CanvasProject | null> {
    store.set({ saveStatus: 'saving' });
    try {
      const stored = await saveOpenProject();
      store.set({ saveStatus: stored ? 'saved' : 'idle' });
      if (!stored) return null;
      if (message) showCanvasMessage(message);
      if (refreshStatus) void store.get().props.onRefreshStatus();
      refreshProjectList().catch(() => undefined);
      return stored;
    } catch (error) {
      store.set({ saveStatus: 'failed' });
      if (!silent) showCanvasMessage(errorMessage(error, '保存无限画布失败。'));
      return null;
    }
  }

  /** The save button. */
  async function saveCanvasNow(): Promise<void> {
    if (store.get().runTransitionActive) {
      showCanvasMessage('正在切换工作流运行状态，当前项目已在启动前完成检查点保存。');
      return;
    }
    store.set({ busy: true });
    await saveInfiniteCanvas({ message: '无限画布已保存。' });
    store.set({ busy: false });
  }

  /** The open project as the library has it, for whatever the main process does with it. Null when it can't be saved. */
  async function ensureCanvasSaved(): Promise<CanvasProject | null> {
    const { project, dirty } = store.get();
    return project.draft || dirty ? saveInfiniteCanvas() : project;
  }

  /** Lets the main process change the stored project. The user's own edits stay. */
  async function changeStoredProject(change: () => Promise<CanvasProject>): Promise<void> {
    await saveQueue.enqueue(store.get().project.id, async (newest) => {
      const { project, dirty } = store.get();
      const known = findBase(newest);
      const stored = await change();
      const base = dirty && known ? known : project;
      if (stored.id === base.id) adoptStoredProject(base, stored);
      return stored;
    });
  }

  /** What needs a text waits while it is typed. */
  function noteTyping(nodeId: string, isTyping: boolean): void {
    if (isTyping) {
      clearTimeout(typingEnd);
      typingEnd = setTimeout(noteTyping, longestThought, nodeId, false);
    }
    const { typedNodeId, project } = store.get();
    if ((typedNodeId === nodeId) === isTyping) return;
    store.set({ typedNodeId: isTyping ? nodeId : null });
    const isKnown = project.workflowSettings.typedNodeId !== undefined;
    if (isKnown || isWorkflowFollowed(store.get())) void saveInfiniteCanvas({ silent: true });
  }

  /** The last save of a canvas that is being closed. Only the user may give up edits that can't be saved. */
  function saveLeftEdits(): void {
    const { dirty, project, props } = store.get();
    if (!dirty) return;
    const settle = (): void => props.onDirtyChange(false);
    if (project.draft && project.workflowNodes.length === 0 && project.workflowEdges.length === 0) {
      settle();
      return;
    }
    const save = (): Promise<void> => saveOpenProject().then(settle, askWhatToDo);
    const askWhatToDo = (error: unknown): void =>
      props.requestAppConfirmation({
        title: '无限画布尚未保存',
        message: errorMessage(error, '保存无限画布失败。'),
        detailLines: [`“${project.title}”的最后修改仍保留着，可以重试保存。`],
        cancelLabel: '重试',
        confirmLabel: '放弃修改',
        tone: 'danger',
        // Whoever only closes the question gives nothing up. It must be over before it is asked again.
        onCancel: () => void setTimeout(save),
        onConfirm: settle,
      });
    void save();
  }

  function start(): () => void {
    return combineStops(
      saveBeforeLeaving(async () => {
        if (store.get().dirty && !(await saveInfiniteCanvas())) throw new Error('无限画布保存失败，请重试。');
      }),
      store.watch(
        ({ dirty }) => [dirty],
        () => store.get().props.onDirtyChange(store.get().dirty),
      ),
      store.watch(
        ({ project, viewport, dirty, busy, saveStatus, runTransitionActive, props: { autoSaveSettings } }) => [
          project,
          viewport,
          dirty,
          busy,
          saveStatus,
          runTransitionActive,
          autoSaveSettings.enabled,
          autoSaveSettings.delayMs,
        ],
        autoSave.noteChange,
      ),
      autoSave.start(),
      saveLeftEdits,
    );
  }

  return {
    saveQueue,
    refreshProjectList,
    saveOpenProject,
    saveInfiniteCanvas,
    saveCanvasNow,
    ensureCanvasSaved,
    changeStoredProject,
    noteTyping,
    start,
  };
}
