import {
  infiniteCanvasTemplateLayoutVersion,
  upgradeLegacyInfiniteCanvasTemplateLayout,
} from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import { upgradeLegacyInfiniteCanvasTextNodeTitles } from '../../../shared/infiniteCanvas/upgradeInfiniteCanvasGraph.ts';
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import type { OpenCanvasProject } from '../CanvasState.ts';

/** Brings projects of older versions up to date. The message tells what has changed. */
export function upgradeStoredProject(stored: CanvasProject): { project: OpenCanvasProject; message?: string } {
  const titles = upgradeLegacyInfiniteCanvasTextNodeTitles(stored.workflowNodes);
  const project = { ...stored, workflowNodes: titles.nodes, draft: false };
  const layout = upgradeLegacyInfiniteCanvasTemplateLayout(titles.nodes);
  if (!layout.upgraded) {
    return titles.upgraded ? { project, message: '已将旧版“提示词提取”节点更新为“文本节点”。' } : { project };
  }
  const workflowSettings = {
    ...stored.workflowSettings,
    templateLayoutVersion: infiniteCanvasTemplateLayoutVersion,
  };
  return {
    // The view is fitted to the new places.
    project: { ...project, workflowNodes: layout.nodes, workflowSettings, viewport: undefined },
    message: '已整理旧模板布局，节点出图后也不会互相覆盖。',
  };
}
