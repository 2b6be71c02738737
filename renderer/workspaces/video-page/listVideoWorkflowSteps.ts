/*
 * Turns the page state into the four steps shown to the user: import, configure, generate and
 * export. The flags build on each other, from a frame to a ready model to results, and
 * `sequenceWorkflowSteps` makes the final list from them.
 */
import type { AppState } from '../../page/AppState.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { deriveVideoWorkspace, signVisibleVideos } from '../deriveVideoWorkspace.ts';
import { sequenceWorkflowSteps, type WorkflowStep } from '../../works/workspaceValues.ts';

/** Where the user stands on the way from a picture to an exported video. */
export function listVideoWorkflowSteps(state: AppState): WorkflowStep[] {
  const { activeFrame, isModelReady } = deriveVideoWorkspace(state);
  // Compares signatures, so an earlier export stops counting once the signature of the visible
  // videos differs from the one kept.
  const areExported = state.exportedVideos === signVisibleVideos(state);
  const hasFrame = activeFrame !== undefined;
  const isReady = hasFrame && isModelReady;
  const hasResults = state.videoResults.length > 0;
  // With a frame, a ready model and no results, the first two steps are done and generating is
  // active. Generating again with results at hand makes that step both done and active.
  return sequenceWorkflowSteps([
    {
      label: uiTexts.workflowImport,
      description: '上传商品图，作为图生视频首帧参考',
      done: hasFrame,
      active: !hasFrame,
    },
    {
      label: uiTexts.workflowConfigure,
      description: '选择视频模型、比例和时长',
      done: isReady,
      active: hasFrame && !isReady,
    },
    {
      label: uiTexts.workflowGenerate,
      description: 'AI 生成商品视频',
      done: isReady && hasResults,
      active: isReady && (state.isGeneratingVideo || !hasResults),
    },
    {
      label: uiTexts.workflowExport,
      description: '导出视频素材',
      done: hasFrame && hasResults && areExported,
      active: hasFrame && hasResults && !areExported,
    },
  ]);
}
