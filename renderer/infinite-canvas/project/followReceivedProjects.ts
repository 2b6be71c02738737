import { onReceivedWorks } from '../../page/receivedWorks.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';

type FollowedCanvas = Pick<CanvasCore, 'store' | 'bridge' | 'showCanvasMessage' | 'projects' | 'saving' | 'runner'>;

/** Takes over what the user's other computers change: the list, and the open project with its queue. */
export function followReceivedProjects(canvas: FollowedCanvas): () => void {
  const { store, bridge, showCanvasMessage, projects, saving, runner } = canvas;

  async function takeOver(ids: readonly string[]): Promise<void> {
    await saving.refreshProjectList();
    const { project, projects: stored, dirty } = store.get();
    const { id, title, draft } = project;
    if (draft || !ids.includes(id)) return;
    if (stored.some((summary) => summary.id === id)) {
      await saving.changeStoredProject(async () => {
        const received = await bridge.getCanvasProject(id);
        return received ?? Promise.reject(new Error('The project was deleted.'));
      });
      await runner.reloadCanvasQueue(id);
      // Results are chosen and retouched there too, long after their run.
      await Promise.all(Object.keys(store.get().stepsByRunId).map(runner.reloadRunSteps));
    } else if (!dirty) {
      // With edits it stays: their next save makes a project of its own.
      projects.newInfiniteCanvasProject();
      showCanvasMessage(`“${title}”已在另一台电脑上删除。`);
    }
  }

  return onReceivedWorks((ids) => {
    takeOver(ids).catch(() => undefined);
  });
}
