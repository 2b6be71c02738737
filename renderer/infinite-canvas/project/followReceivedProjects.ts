import { onReceivedWorks } from '../../app-shell/receivedWorks.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';

type FollowedCanvas = Pick<CanvasCore, 'store' | 'bridge' | 'showCanvasMessage' | 'projects' | 'saving' | 'runner'>;

/** Takes over what the user's other computers change: the list, and the open project with its queue. */
export function followReceivedProjects(canvas: FollowedCanvas): () => void {
  const { store, bridge, showCanvasMessage, projects, saving, runner } = canvas;

  async function takeOver(ids: readonly string[]): Promise<void> {
    await saving.refreshProjectList();
    const { id, title, draft } = store.get().project;
    if (draft || !ids.includes(id)) return;
    if (await bridge.getCanvasProject(id)) {
      await saving.changeStoredProject(async () => {
        const stored = await bridge.getCanvasProject(id);
        return stored ?? Promise.reject(new Error('The project was deleted.'));
      });
      await runner.reloadCanvasQueue(id);
    } else if (!store.get().dirty) {
      // With edits it stays: their next save makes a project of its own.
      projects.newInfiniteCanvasProject();
      showCanvasMessage(`“${title}”已在另一台电脑上删除。`);
    }
  }

  return onReceivedWorks((ids) => void takeOver(ids).catch(() => undefined));
}
