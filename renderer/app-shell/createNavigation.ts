/*
 * Changes which page, gallery mode and canvas project are shown, and keeps the lasting part of
 * that in the page storage. Moves that could lose work first check for a running canvas node, then
 * pass the actual change to `guardPersonalCanvasLeave` as a callback. The plain setters below them
 * ask nothing, so their callers must have done so. `start` adds the watchers that store or restore
 * state when it changes, and returns the function that ends them.
 */
import type { CanvasRepairSource } from '../../shared/records/canvas.ts';
import { resolveTutorialDestination } from '../settings/tutorial/resolveTutorialDestination.ts';
import type { TutorialDestination } from '../settings/tutorial/TutorialTopic.ts';
import type { ImagePreviewRecord } from '../works/previewRecords.ts';
import type { AppPage, AppState, GalleryViewMode, WorkspaceLayout } from '../page/AppState.ts';
import { combineStops } from '../utils/combineStops.ts';
import type { PageCore } from '../page/createPageCore.ts';
import {
  activeProjectStorageKeys,
  clampPageLayout,
  recallActiveProjects,
  storeGalleryViewMode,
  storePageLayout,
  storeSidebarCollapsed,
  writeOptionalKey,
} from '../page/pageStorage.ts';

/** A node that runs in the canvas would lose its result with the canvas. */
export const isCanvasNodeRunning = ({ page, galleryViewMode, isInfiniteGenerationActive }: AppState): boolean =>
  isInfiniteGenerationActive && page === 'gallery' && galleryViewMode === 'infiniteCanvas';

/** Moves between the pages and arranges them. */
export function createNavigation({ store, bridge, notices: { showToast }, questions }: PageCore) {
  // It receives the move as a callback, so whatever belongs to the move must stand inside it. Code
  // after the call can't count on the move having happened.
  const { guardPersonalCanvasLeave } = questions;
  /** When a node runs there, the user is told that it would be lost. */
  function isCanvasBusy(): boolean {
    // Reads the store at the moment of the call. Since a true answer also shows a toast, callers
    // ask this last, when a move is really wanted.
    if (!isCanvasNodeRunning(store.get())) return false;
    showToast('单节点生成仍在处理中；请等待完成或先取消，再离开无限画布。', 'warn');
    return true;
  }

  function navigateToPage(page: AppPage): void {
    // The page is compared first, so pressing the entry of the current page does nothing and shows
    // no warning.
    if (page === store.get().page || isCanvasBusy()) return;
    guardPersonalCanvasLeave(() => store.set({ page }));
  }

  // Has no test for the current page, unlike `navigateToPage`: from another tab of the personal
  // page it must still switch to the recharge tab. Tab and page change in one step.
  function openRechargePage(): void {
    if (isCanvasBusy()) return;
    guardPersonalCanvasLeave(() => store.set({ personalCenterTab: 'recharge', page: 'personal' }));
  }

  // Switches and stores without asking. A caller that may be leaving unsaved work has to use
  // `changeGalleryViewMode` or a guard of its own.
  function setGalleryViewMode(galleryViewMode: GalleryViewMode): void {
    store.set({ galleryViewMode });
    storeGalleryViewMode(galleryViewMode);
  }

  function changeGalleryViewMode(mode: GalleryViewMode): void {
    const current = store.get().galleryViewMode;
    if (mode === current || isCanvasBusy()) return;
    // Only leaving the personal canvas needs the question. The infinite canvas is already covered
    // by `isCanvasBusy`.
    if (current === 'personalCanvas') guardPersonalCanvasLeave(() => setGalleryViewMode(mode));
    else setGalleryViewMode(mode);
  }

  /** A draft counts as no project: its id doesn't last. */
  function setActiveCanvasProject(canvas: keyof AppState['activeCanvasProjects'], projectId: string | null): void {
    // For example 'draft-7' becomes null, while 'p1' and null pass through unchanged.
    const id = projectId?.startsWith('draft-') ? null : projectId;
    store.set(({ activeCanvasProjects }) => ({ activeCanvasProjects: { ...activeCanvasProjects, [canvas]: id } }));
    // With the preference off, the state changes but the stored key is left as it was.
    if (store.get().preferences.canvas.reopenLastProject) writeOptionalKey(activeProjectStorageKeys[canvas], id);
  }
  const setActivePersonalCanvasProject = (id: string | null): void => setActiveCanvasProject('personal', id);
  const setActiveInfiniteCanvasProject = (id: string | null): void => setActiveCanvasProject('infinite', id);

  function openPersonalCanvasRepair(repairSource: CanvasRepairSource): void {
    if (isCanvasBusy()) return;
    // All steps wait for the guard. The project is cleared and the mode switched before the page
    // changes, so the gallery comes up on the personal canvas with no project and with the picture
    // to repair. The last step also closes the preview.
    guardPersonalCanvasLeave(() => {
      setActivePersonalCanvasProject(null);
      setGalleryViewMode('personalCanvas');
      store.set({ repairSource, page: 'gallery', imagePreview: null });
    });
  }

  function retouchPreview({ filePath, title, repairSource }: ImagePreviewRecord): void {
    if (!filePath) return showToast('当前图片没有可修复的本地原图。', 'warn');
    // Used only when the record brings no `repairSource` of its own. Nothing here measures the
    // file, so width and height stay 0.
    const picture = { imagePath: filePath, originalPath: filePath, naturalWidth: 0, naturalHeight: 0 };
    openPersonalCanvasRepair(repairSource ?? { kind: 'standalone', ...picture, title });
  }

  /** The manual is opened from the settings, where no unsaved work can be left behind. */
  function openTutorialDestination(destination: TutorialDestination): void {
    const { page, galleryViewMode } = resolveTutorialDestination(destination);
    if (galleryViewMode) setGalleryViewMode(galleryViewMode);
    // Spreading false adds nothing, so the tab is reset to the overview only when the destination
    // is the personal page.
    store.set({ isTutorialOpen: false, page, ...(page === 'personal' && { personalCenterTab: 'overview' }) });
    // Waits a frame so that the new page can be drawn first, then focuses the sidebar entry that
    // carries this page id. If there is no such entry, nothing happens.
    requestAnimationFrame(() => {
      document.querySelector<HTMLElement>(`[data-app-page='${page}']`)?.focus({ preventScroll: true });
    });
  }

  // Changes only the state; the watcher in `start` does the storing.
  const toggleSidebar = (): void =>
    store.set(({ isSidebarCollapsed }) => ({ isSidebarCollapsed: !isSidebarCollapsed }));

  function setWorkspaceLayout(page: 'image' | 'video', layout: WorkspaceLayout): void {
    // Clamped once, so that the state and the storage hold the same layout.
    const clamped = clampPageLayout(layout);
    store.set(page === 'image' ? { imageLayout: clamped } : { videoLayout: clamped });
    storePageLayout(page, clamped);
  }

  // Besides storing the sidebar state, this closes the configuration panel on a page change and
  // recalls the user's last projects when the user id changes. A request from the bridge to open
  // the settings goes through `navigateToPage` and so meets the same checks as a click.
  function start(): () => void {
    return combineStops(
      store.watch(
        ({ isSidebarCollapsed }) => [isSidebarCollapsed],
        () => storeSidebarCollapsed(store.get().isSidebarCollapsed),
      ),
      store.watch(
        ({ page }) => [page],
        () => store.set({ configPanel: null }),
      ),
      store.watch(
        ({ session }) => [session?.userId],
        () => {
          const { session, preferences } = store.get();
          // The user id also changes at sign-out, when there is nobody whose projects could be
          // recalled.
          if (!session) return;
          const activeCanvasProjects = recallActiveProjects(session.userId);
          if (preferences.canvas.reopenLastProject) store.set({ activeCanvasProjects });
        },
      ),
      bridge.onOpenSettings(() => navigateToPage('settings')),
    );
  }

  return {
    navigateToPage,
    openRechargePage,
    setGalleryViewMode,
    changeGalleryViewMode,
    setActivePersonalCanvasProject,
    setActiveInfiniteCanvasProject,
    openPersonalCanvasRepair,
    retouchPreview,
    openTutorialDestination,
    toggleSidebar,
    setWorkspaceLayout,
    start,
  };
}
