/*
 * Four checks run in order: images, videos, export, unsaved canvases. The first that applies
 * decides the message, so a user with several obstacles learns of them one at a time.
 */
import { hasUnfinishedItems } from '../works/generationQueue.ts';
import type { AppState } from './AppState.ts';
import { listDirtyCanvasLabels } from './listDirtyCanvasLabels.ts';

/** Why an update must wait; empty when it need not. */
export function updateInstallBlockedReason(state: AppState): string {
  if (state.isGeneratingImages || hasUnfinishedItems(state.imageQueue, state.historyJobs)) {
    return '图片生成队列仍有任务，请等待任务完成或移除待生成项目后再安装更新。';
  }
  if (state.isGeneratingVideo || hasUnfinishedItems(state.videoQueue, state.historyJobs)) {
    return '视频生成队列仍有任务，请等待任务完成或移除待生成项目后再安装更新。';
  }
  if (state.exportPhase === 'running') return '导出任务正在运行，请等待导出完成后再安装更新。';
  const dirty = listDirtyCanvasLabels(state);
  // Labels A and B give "A、B有未保存更改…"; no labels give the empty string.
  return dirty.length > 0 ? `${dirty.join('、')}有未保存更改，请先保存后再安装更新。` : '';
}
