/*
 * Carries out what the user does with whole projects, and keeps the open one in step with the id
 * that the app remembers. The operations first ask the run guards, then work under the busy flag,
 * which also holds back auto-save. Those that replace the open project save its edits first or
 * refuse, except deletion, which drops the edits of the project it removes. Reads and saves go
 * through the shared queue, so that they follow earlier saves of the same project.
 */
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import type { CanvasQueueItem } from '../../../shared/records/workflow.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import type { CanvasContext } from '../CanvasContext.ts';
import { type CanvasUndoSnapshot, noSelection, type OpenCanvasProject, originalViewport } from '../CanvasState.ts';
import type { CanvasEditing } from '../createCanvasEditing.ts';
import type { RunGuards } from '../createRunGuards.ts';
import { buildInfiniteCanvasSavePayload } from './buildInfiniteCanvasSavePayload.ts';
import type { CanvasSaving } from './createCanvasSaving.ts';
import { createPreferredDraft } from './createInfiniteCanvasDraft.ts';
import { upgradeStoredProject } from './upgradeStoredProject.ts';

const longestTitle = 80;

/** Opens, creates, renames, copies and deletes projects. */
export function createCanvasProjects(
  { store, bridge, showCanvasMessage }: CanvasContext,
  { refuseWhileLocalGenerations, refuseDuringRunTransition }: RunGuards,
  editing: CanvasEditing,
  { saveQueue, saveInfiniteCanvas, saveOpenProject, refreshProjectList }: CanvasSaving,
) {
  // Replaces the open project and drops undo steps, selection and view, which belong to the
  // previous one. It saves nothing, so edits worth keeping must be stored before the call.
  function showProject(project: OpenCanvasProject, { isUpgraded = false } = {}): void {
    store.set({
      project,
      dirty: isUpgraded,
      undoStack: [],
      redoStack: [],
      ...noSelection,
      viewport: originalViewport,
      viewInitialized: false,
    });
    // A draft's id is unknown to the library, so the app is told null, which `followActiveProject`
    // ignores.
    store.get().props.onActiveProjectIdChange(project.draft ? null : project.id);
  }

  const showFreshDraft = (): void => showProject(createPreferredDraft(store.get().props));

  /** What was done stands, also when the list can't be read again. */
  const listAnew = (): Promise<void> => refreshProjectList().catch(() => undefined);

  /** One operation at a time; its failure is told. */
  async function whileBusy(operation: () => Promise<void>, failure: string): Promise<void> {
    store.set({ busy: true });
    try {
      await operation();
    } catch (error) {
      showCanvasMessage(errorMessage(error, failure));
    } finally {
      // Runs after an early `return` in the operation, too; otherwise the flag would stay set and
      // auto-save would keep waiting.
      store.set({ busy: false });
    }
  }

  /** The user may go on editing until another project is shown. */
  async function saveBeforeSwitching(): Promise<boolean> {
    // An edit made during a save leaves the project dirty, so one save may not be enough. False
    // means that the caller must not switch.
    while (store.get().dirty) {
      showCanvasMessage('正在保存当前无限画布并切换项目。');
      if (await saveInfiniteCanvas({ silent: true })) continue;
      showCanvasMessage('当前无限画布保存失败，未切换项目。');
      return false;
    }
    return true;
  }

  /** Null for any other kind of project, too. */
  async function readProject(projectId: string): Promise<ReturnType<typeof upgradeStoredProject> | null> {
    // Queued behind the saves already waiting for this project, so the read doesn't return an
    // older state.
    const stored = await saveQueue.enqueue(projectId, () => bridge.getCanvasProject(projectId));
    if (stored?.canvasKind !== 'infinite') return null;
    return upgradeStoredProject(stored, await readQueue(projectId));
  }

  /** A project opens without it, too. */
  async function readQueue(projectId: string): Promise<CanvasQueueItem[]> {
    try {
      return await bridge.listCanvasQueue(projectId);
    } catch {
      return [];
    }
  }

  async function openInfiniteCanvasProject(
    projectId: string,
    { silent = false, clearMissing = false } = {},
  ): Promise<void> {
    // Opening the project that is already open is allowed while local generations run.
    if (projectId !== store.get().project.id && refuseWhileLocalGenerations('切换项目')) return;
    if (refuseDuringRunTransition('切换项目')) return;
    await whileBusy(async () => {
      let read: Awaited<ReturnType<typeof readProject>>;
      // Edits made during the read would be lost by showing its result, and it would lack them if
      // this same project is being opened again. So they are saved and the project is read once
      // more.
      do {
        if (!(await saveBeforeSwitching())) return;
        read = await readProject(projectId);
      } while (store.get().dirty);
      if (!read) {
        showCanvasMessage('无限画布项目不存在。');
        // For an id that the app remembered there may be nothing useful on screen; otherwise the
        // current project stays open.
        if (clearMissing) showFreshDraft();
        return;
      }
      const { project, message } = read;
      // An upgraded project differs from the stored one, so it starts as dirty. Its message is
      // shown even on a silent opening.
      showProject(project, { isUpgraded: message !== undefined });
      if (message || !silent) showCanvasMessage(message ?? '已打开无限画布项目。');
    }, '打开无限画布失败。');
  }

  function newInfiniteCanvasProject(): void {
    if (refuseWhileLocalGenerations('新建项目') || refuseDuringRunTransition('新建项目')) return;
    // Unlike opening, this doesn't save by itself but leaves that to the user.
    if (store.get().dirty) return showCanvasMessage('当前无限画布有未保存更改，请先保存再新建。');
    showFreshDraft();
    showCanvasMessage(''); // it told of the other project
  }

  /** With the title from the form in the project's row. */
  async function renameInfiniteCanvasProject(projectId: string): Promise<void> {
    const title = store.get().titleDraft.trim();
    if (!title) {
      showCanvasMessage('项目名称不能为空。');
      return;
    }
    // `length` counts UTF-16 units, so most emoji count as two or more. 80 units pass, 81 don't.
    if (title.length > longestTitle) {
      showCanvasMessage(`项目名称不能超过${longestTitle}个字符。`);
      return;
    }
    if (refuseDuringRunTransition('重命名项目')) return;
    await whileBusy(async () => {
      const isOpen = projectId === store.get().project.id;
      // The open project may hold unsaved edits, so its name goes through the normal save. Another
      // one is changed in the library only.
      const stored = await (isOpen ? renameOpenProject(title) : renameStoredProject(projectId, title));
      // Null comes from a project that was deleted meanwhile; the form then stays open.
      if (!stored) return;
      await listAnew();
      store.set({ renamingProjectId: null, titleDraft: '' });
      showCanvasMessage(`项目已重命名为“${stored.title}”。`);
    }, '重命名项目失败。');
  }

  async function renameOpenProject(title: string): Promise<CanvasProject | null> {
    const { project, dirty } = store.get();
    // Must come before the save, which reads the title from the store when its turn comes.
    showTitle(title);
    try {
      return await saveOpenProject();
    } catch (error) {
      showTitle(project.title);
      // If the nodes are still the same array, the dirty flag goes back to what it was before the
      // renaming. If they were edited meanwhile it is left alone, so that those edits still get
      // saved.
      if (store.get().project.workflowNodes === project.workflowNodes) store.set({ dirty });
      throw error;
    }
  }

  /** A new name is no undo step, so none may take it back. */
  function showTitle(title: string): void {
    editing.changeProject({ title });
    const rename = (step: CanvasUndoSnapshot): CanvasUndoSnapshot => ({ ...step, title });
    store.set(({ undoStack, redoStack }) => ({ undoStack: undoStack.map(rename), redoStack: redoStack.map(rename) }));
  }

  function renameStoredProject(projectId: string, title: string): Promise<CanvasProject | null> {
    // Reading and saving are one entry in the queue, so no other queued save of this project can
    // come between them and be overwritten.
    return saveQueue.enqueue(projectId, async () => {
      const stored = await bridge.getCanvasProject(projectId);
      if (stored?.canvasKind !== 'infinite') throw new Error('找不到需要重命名的项目。');
      const { rememberView } = store.get().props.canvasPreferences;
      // `draft: false` makes the payload keep the id; without it the renaming would store a second
      // project.
      const renamed = { ...stored, title, draft: false };
      return bridge.saveCanvasProject(
        buildInfiniteCanvasSavePayload(renamed, rememberView ? stored.viewport : undefined),
      );
    });
  }

  async function duplicateInfiniteCanvasProject(projectId: string): Promise<void> {
    if (refuseWhileLocalGenerations('复制并切换项目') || refuseDuringRunTransition('复制项目')) return;
    await whileBusy(async () => {
      // The library copies what it has stored, so the open project's edits must be there first.
      if (!(await saveBeforeSwitching())) return;
      const copy = await bridge.duplicateCanvasProject(projectId);
      // Gives the queue the copy as its first result under the new id, for later saves to build
      // on.
      await saveQueue.enqueue(copy.id, async () => copy);
      // The user could go on editing while the copy was made. If those edits can't be saved, the
      // copy exists but isn't opened, and the list shows it.
      if (!(await saveBeforeSwitching())) return listAnew();
      showProject({ ...copy, draft: false });
      await listAnew();
      showCanvasMessage('已复制无限画布项目。');
    }, '复制无限画布项目失败。');
  }

  function confirmDeleteInfiniteCanvasProject(projectId: string): void {
    const { project, projects, props } = store.get();
    if (projectId === project.id && refuseWhileLocalGenerations('删除当前项目')) return;
    if (refuseDuringRunTransition('删除项目')) return;
    // The open project is searched as well, since a draft is not in the list.
    const title = [...projects, project].find(({ id }) => id === projectId)?.title;
    props.requestAppConfirmation({
      title: '删除无限画布项目？',
      message: title ?? '这个项目',
      detailLines: ['项目节点、连线和画布状态将被移除。', '此操作无法撤销。'],
      cancelLabel: '取消',
      confirmLabel: '删除项目',
      tone: 'danger',
      onCancel: () => showCanvasMessage('已取消删除项目。'),
      onConfirm: () => deleteInfiniteCanvasProject(projectId),
    });
  }

  async function deleteInfiniteCanvasProject(projectId: string): Promise<void> {
    await whileBusy(async () => {
      // No save that still waits may create it again.
      saveQueue.cancel(projectId);
      try {
        // A save that is already under way has to end before the deletion, or it could store the
        // project again afterwards.
        await saveQueue.flush();
        const message = await removeStoredProject(projectId);
        // Compared only now, because the deletion took time and another project may be open.
        if (store.get().project.id === projectId) showFreshDraft();
        await saveQueue.flush(); // of what was edited until now
        await listAnew();
        showCanvasMessage(message);
      } finally {
        // It is still there, or another computer may go on with it and bring it back.
        saveQueue.resume(projectId);
      }
    }, '删除无限画布项目失败。');
  }

  /** Answers what to tell the user. */
  async function removeStoredProject(projectId: string): Promise<string> {
    try {
      await bridge.deleteCanvasProject(projectId);
      return '无限画布项目已删除。';
    } catch (error) {
      const project = await bridge.getCanvasProject(projectId).catch(() => undefined);
      // Null proves that the record is gone, so only the cleanup failed and the deletion counts as
      // done. Undefined means that the lookup failed as well, and the first error is passed on.
      if (project !== null) throw error;
      return '项目已删除；部分受控本地缓存将在后续维护时重试清理。';
    }
  }

  /** The app remembers which project was open. Its answer to what it was told here changes nothing. */
  function followActiveProject(): void {
    const { props, project } = store.get();
    const { activeProjectId } = props;
    if (activeProjectId === null || activeProjectId === project.id) return;
    // Opens without the usual message, and falls back to a fresh draft if the remembered project
    // no longer exists.
    void openInfiniteCanvasProject(activeProjectId, { silent: true, clearMissing: true });
  }

  function start(): () => void {
    // Here a failure to read the list is shown, while `listAnew` swallows it after an operation
    // that has succeeded.
    refreshProjectList().catch((error: unknown) => showCanvasMessage(errorMessage(error, '读取无限画布项目失败。')));
    return store.watch(({ props }) => [props.activeProjectId], followActiveProject, true);
  }

  return {
    openInfiniteCanvasProject,
    newInfiniteCanvasProject,
    renameInfiniteCanvasProject,
    duplicateInfiniteCanvasProject,
    confirmDeleteInfiniteCanvasProject,
    deleteInfiniteCanvasProject,
    start,
  };
}
