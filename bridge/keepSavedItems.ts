import { ipcChannels } from '../shared/ipcChannels.ts';
import {
  canvasLists,
  type CanvasProject,
  type CanvasProjectSaveRequest,
  type KeptCanvasItems,
} from '../shared/records/canvas.ts';
import type { PageMessaging } from './createLensmoraApi.ts';

/** A workflow is saved after every edit, and can be large: only what the edit has changed travels, and nothing back. */
export function keepSavedItems(messaging: PageMessaging): PageMessaging {
  let saved: CanvasProject | undefined;

  async function save(request: CanvasProjectSaveRequest, isWhole = false): Promise<CanvasProject> {
    const { id, graphRevision, nodes, workflowNodes = [], workflowEdges = [] } = request;
    const isNext = !isWhole && saved?.id === id && saved?.graphRevision === graphRevision;
    const [changed, kept] = isNext && saved ? leaveOut(request, saved) : [request, { places: {} }];
    try {
      const answer = (await messaging.invoke(ipcChannels.canvasSaveProject, changed, kept)) as CanvasProject;
      saved = { ...answer, nodes, workflowNodes, workflowEdges };
      return saved;
    } catch (error) {
      if (isNext) return save(request, true);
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

/** What is still the object that was saved has not changed. */
function leaveOut(
  request: CanvasProjectSaveRequest,
  saved: CanvasProject,
): [CanvasProjectSaveRequest, KeptCanvasItems] {
  const changed = { ...request };
  const kept: KeptCanvasItems = { savedAt: saved.updatedAt, places: {} };
  for (const list of canvasLists) {
    const items: unknown[] = request[list] ?? [];
    const known = new Map((saved[list] as unknown[]).map((item, place) => [item, place]));
    const news = items.filter((item) => !known.has(item));
    Object.assign(changed, { [list]: news });
    if (items !== saved[list]) kept.places[list] = items.map((item) => known.get(item) ?? null);
  }
  return [changed, kept];
}
