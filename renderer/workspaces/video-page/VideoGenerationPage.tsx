import { formatUsdCents } from '../../../shared/creditPricing.ts';
import { uiTexts } from '../../app-shell/uiTexts.ts';
import { usePage, usePageState } from '../../app-shell/usePage.ts';
import { Tag } from '../../ui/Tag.tsx';
import { deriveVideoWorkspace } from '../deriveVideoWorkspace.ts';
import { GenerationWorkspaceShell } from '../GenerationWorkspaceShell.tsx';
import { hasActiveItems } from '../generationQueue.ts';
import { WorkflowRibbon } from '../WorkflowRibbon.tsx';
import { sequenceWorkflowSteps } from '../workspaceValues.ts';
import { VideoCommandActions } from './VideoCommandActions.tsx';
import { VideoConfigPane } from './VideoConfigPane.tsx';
import { VideoResultPane } from './VideoResultPane.tsx';
import { VideoSourcePane } from './VideoSourcePane.tsx';
import { VideoTemplateRow } from './VideoTemplateRow.tsx';

/** From one picture, the first frame, to a short product video. */
export function VideoGenerationPage() {
  const { navigation } = usePage();
  const layout = usePageState((state) => state.videoLayout);
  const modelName = usePageState((state) => deriveVideoWorkspace(state).modelName);
  return (
    <GenerationWorkspaceShell
      title={uiTexts.videoPage}
      modelName={modelName}
      subtitle={<PriceLine modelName={modelName} />}
      actions={<VideoCommandActions />}
      workflow={<VideoWorkflow />}
      layout={layout}
      onLayoutChange={(next) => navigation.setWorkspaceLayout('video', next)}
      sourcePane={<VideoSourcePane />}
      configPane={<VideoConfigPane />}
      templatePane={<VideoTemplateRow />}
      resultPane={<VideoResultPane />}
    />
  );
}

function PriceLine({ modelName }: { modelName: string }) {
  const { cost, settlementMode, setupWarning, hasEnoughBalance } = usePageState((state) => {
    const facts = deriveVideoWorkspace(state);
    return {
      cost: formatUsdCents(facts.cost),
      settlementMode: facts.settlementMode,
      setupWarning: facts.setupWarning,
      hasEnoughBalance: facts.availablePoints >= facts.cost,
    };
  });
  const isReady = !setupWarning && hasEnoughBalance;
  return (
    <>
      <span className="visually-hidden">{modelName}</span>
      <span>
        {settlementMode === 'completion_tokens' ? `最多预留 ${cost}，完成按实际用量结算` : `服务端报价 ${cost}`}
      </span>
      <Tag tone={isReady ? 'success' : 'danger'}>
        {setupWarning || (hasEnoughBalance ? '余额充足，请放心使用' : uiTexts.insufficientBalance)}
      </Tag>
    </>
  );
}

function VideoWorkflow() {
  const { isBusy, isGenerating, hasResults, areExported, hasFrame, isReady } = usePageState((state) => {
    const { activeFrame, isModelReady } = deriveVideoWorkspace(state);
    return {
      isBusy: state.isGeneratingVideo || hasActiveItems(state.videoQueue) || state.exportPhase === 'running',
      isGenerating: state.isGeneratingVideo,
      hasResults: state.videoResults.length > 0,
      areExported: state.areVideosExported,
      hasFrame: activeFrame !== undefined,
      isReady: activeFrame !== undefined && isModelReady,
    };
  });
  const steps = sequenceWorkflowSteps([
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
      active: isReady && (isGenerating || !hasResults),
    },
    {
      label: uiTexts.workflowExport,
      description: '导出视频素材',
      done: hasFrame && hasResults && areExported,
      active: hasFrame && hasResults && !areExported,
    },
  ]);
  return <WorkflowRibbon steps={steps} busy={isBusy} />;
}
