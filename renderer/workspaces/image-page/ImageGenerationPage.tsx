/*
 * Composes the image page by filling the slots of the shared workspace shell with the source,
 * configuration, template, result and command parts. The page itself holds no local state: layout
 * comes from page state and changes go back through navigation. Two helpers derive what the header
 * shows, a price line with the balance or a problem, and a four-step progress ribbon worked out
 * afresh from the current input, settings, results and export state.
 */
import { formatCredits } from '../../../shared/creditPricing.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { usePage, usePageState } from '../../page/usePage.ts';
import { useImageWorkspace } from '../useImageWorkspace.ts';
import { Tag } from '../../ui/Tag.tsx';
import { BalanceTag } from '../BalanceTag.tsx';
import { GenerationWorkspaceShell } from '../GenerationWorkspaceShell.tsx';
import { hasActiveItems } from '../../works/generationQueue.ts';
import { listVisibleImageWorks } from '../deriveImageWorkspace.ts';
import { WorkflowRibbon } from '../WorkflowRibbon.tsx';
import { sequenceWorkflowSteps } from '../../works/workspaceValues.ts';
import { ImageCommandActions } from './ImageCommandActions.tsx';
import { ImageConfigPane } from './ImageConfigPane.tsx';
import { ImageResultPane } from './ImageResultPane.tsx';
import { ImageSourcePane } from './ImageSourcePane.tsx';
import { ImageTemplateRow } from './ImageTemplateRow.tsx';

/** The product's main screen: product pictures in, a template and settings, finished shots out. */
export function ImageGenerationPage() {
  const { navigation } = usePage();
  const layout = usePageState((state) => state.imageLayout);
  const modelName = useImageWorkspace((facts) => facts.displayName);
  return (
    <GenerationWorkspaceShell
      title={uiTexts.packageTitle}
      modelName={modelName}
      subtitle={<PriceLine modelName={modelName} />}
      actions={<ImageCommandActions />}
      workflow={<ImageWorkflow />}
      layout={layout}
      onLayoutChange={(next) => navigation.setWorkspaceLayout('image', next)}
      sourcePane={<ImageSourcePane />}
      configPane={<ImageConfigPane />}
      templatePane={<ImageTemplateRow />}
      resultPane={<ImageResultPane />}
    />
  );
}

/** What one picture costs, and whether the balance is enough. */
function PriceLine({ modelName }: { modelName: string }) {
  // The quote matters only for server-managed models; for others its loading and error states are
  // ignored below.
  const quote = usePageState((state) => state.domesticQuote);
  // A model without a domestic record counts as open, so the closed notice needs a record that
  // explicitly has enabled set to false.
  const { isServerManaged, isOpen, isPriced, unitCost, singleCost, balance } = useImageWorkspace((facts) => ({
    isServerManaged: facts.isServerManaged,
    isOpen: facts.domesticModel?.enabled ?? true,
    isPriced: facts.isPriced,
    unitCost: facts.unitCost,
    singleCost: facts.singleCost,
    balance: facts.balance,
  }));
  // Server-managed models show the cost of the whole request, the others the cost of one unit.
  const price = isServerManaged ? `服务端报价 ${singleCost} 积分` : `${uiTexts.unitPrice} ${formatCredits(unitCost)}`;
  const missingPrice = isServerManaged && quote.isLoading ? '正在获取服务端报价' : uiTexts.missingPrice;
  // The closed notice is assigned last and so replaces a quote error when both apply. Any problem
  // takes the place of the balance tag, while the price text beside it stays. Without a problem,
  // an unpriced model passes null as the cost, so the balance is not compared with a number that
  // means nothing.
  let problem = isServerManaged && quote.error ? '报价暂不可用' : '';
  if (isServerManaged && !isOpen) problem = '暂未开放';
  return (
    <>
      <span className="visually-hidden">{modelName}</span>
      <span>{isPriced ? price : missingPrice}</span>
      {problem ? (
        <Tag tone="danger">{problem}</Tag>
      ) : (
        <BalanceTag balance={balance} cost={isPriced ? singleCost : null} />
      )}
    </>
  );
}

function ImageWorkflow() {
  // resultCount includes results hidden from the result pane, so hiding pictures does not undo the
  // generate step. areExported compares the stored export mark with the signature of the visible
  // works, so once that signature changes the export step opens again.
  const { isBusy, isGenerating, resultCount, areExported, hasTemplate, hasPrompt } = usePageState((state) => ({
    isBusy: state.isGeneratingImages || hasActiveItems(state.imageQueue) || state.exportPhase === 'running',
    isGenerating: state.isGeneratingImages,
    resultCount: state.imageResults.length,
    areExported: state.exportedImages === listVisibleImageWorks(state).signature,
    hasTemplate: state.imagePresetIds.length > 0,
    hasPrompt: state.imagePrompt.trim() !== '',
  }));
  const { isTextMode, hasImage, isConfigured } = useImageWorkspace((facts) => ({
    isTextMode: facts.isTextMode,
    hasImage: facts.activeImage !== undefined,
    isConfigured: facts.isConfigured,
  }));
  // Text mode starts from a prompt that is not blank, and an uploaded picture does not count; the
  // other modes start from the active image, whatever the prompt says.
  const hasInput = isTextMode ? hasPrompt : hasImage;
  const isReady = hasInput && isConfigured && hasTemplate;
  // Example: with a picture, a configured model and a template but no results, the first two steps
  // are done and the third is active. The export step does not depend on isReady, so dropping the
  // template after a run can mark both step two and step four as active before the list goes to
  // sequenceWorkflowSteps.
  const steps = sequenceWorkflowSteps([
    {
      label: isTextMode ? '输入提示词' : '上传商品图',
      description: isTextMode ? '文生图无需上传商品图' : '可上传多张图片进行独立批处理',
      done: hasInput,
      active: !hasInput,
    },
    { label: '配置参数', description: '选择模型与生成参数', done: isReady, active: hasInput && !isReady },
    {
      label: '生成图像',
      description: 'AI 生成优质商品图',
      done: isReady && resultCount > 0,
      active: isReady && (isGenerating || resultCount === 0),
    },
    {
      label: '导出素材',
      description: '下载图片或专业素材',
      done: hasInput && resultCount > 0 && areExported,
      active: hasInput && resultCount > 0 && !areExported,
    },
  ]);
  // The busy flag is wider than the state of the generate step: it also covers active queue items
  // and a running export.
  return <WorkflowRibbon steps={steps} busy={isBusy} />;
}
