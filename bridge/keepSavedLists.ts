import { ipcChannels } from '../shared/ipcChannels.ts';
import { canvasLists, type CanvasProject, type CanvasProjectSaveRequest } from '../shared/records/canvas.ts';
import type { PageMessaging } from './createLensmoraApi.ts';

/** A workflow is saved after every edit, and can be large: only the lists that the edit has changed travel, and none back. */
export function keepSavedLists(messaging: PageMessaging): PageMessaging {
  let saved: CanvasProject | undefined;

  async function save(request: CanvasProjectSaveRequest, isWhole = false): Promise<CanvasProject> {
    const { id, graphRevision, nodes, workflowNodes = [], workflowEdges = [] } = request;
    const isNext = !isWhole && saved?.id === id && saved?.graphRevision === graphRevision;
    const lists = canvasLists.filter((list) => isNext && request[list] === saved?.[list]);
    const changed = { ...request, ...Object.fromEntries(lists.map((list) => [list, []])) };
    const kept = { lists, savedAt: saved?.updatedAt ?? '' };
    try {
      const answer = (await messaging.invoke(ipcChannels.canvasSaveProject, changed, kept)) as CanvasProject;
      saved = { ...answer, nodes, workflowNodes, workflowEdges };
      return saved;
    } catch (error) {
      if (lists.length > 0) return save(request, true);
      throw error;
    }
  }

  return {
    ...messaging,
    invoke(channel, ...args) {
      const [request] = args as [CanvasProjectSaveRequest];
      // The retouch editor goes on drawing in the lists that it has sent.
      const isWorkflow = channel === ipcChannels.canvasSaveProject && request.canvasKind === 'infinite';
      return isWorkflow ? save(request) : messaging.invoke(channel, ...args);
    },
  };
}
