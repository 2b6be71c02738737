/*
 * Puts the video page together: it works out the model's name and fills the slots of the shared
 * workspace shell with the source, settings, template and result panes. The page owns no state;
 * values come down as props and the panes call the handlers they were given. The price line under
 * the title is built here too, from the same cost that the command buttons show.
 */
import { formatCredits } from '../../../shared/creditPricing.ts';
import { findBalance } from '../../page/walletPoints.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { Tag } from '../../ui/Tag.tsx';
import { videoModelDisplayName } from '../../works/displayNames.ts';
import { BalanceTag } from '../BalanceTag.tsx';
import { GenerationWorkspaceShell } from '../GenerationWorkspaceShell.tsx';
import { WorkflowRibbon } from '../WorkflowRibbon.tsx';
import { VideoCommandActions } from './VideoCommandActions.tsx';
import { VideoConfigPane } from './VideoConfigPane.tsx';
import type { VideoGenerationPageProps } from './VideoGenerationPageProps.ts';
import { VideoResultPane } from './VideoResultPane.tsx';
import { VideoSourcePane } from './VideoSourcePane.tsx';
import { VideoTemplateRow } from './VideoTemplateRow.tsx';

/** From one picture, the first frame, to a short product video. */
export function VideoGenerationPage(props: VideoGenerationPageProps) {
  const { providerId, modelId, modelOptions, layout, onLayoutChange } = props;
  // Provider and model id have to match together, as a model id alone could point at another
  // provider's entry.
  const model = modelOptions.find((option) => option.providerId === providerId && option.modelId === modelId);
  // The chosen model may be absent from the options, for example while the list is empty; the name
  // is then made from the two ids.
  const modelName = model?.displayName ?? videoModelDisplayName(providerId, modelId);
  return (
    <GenerationWorkspaceShell
      title={uiTexts.videoPage}
      modelName={modelName}
      subtitle={<PriceLine {...props} modelName={modelName} />}
      actions={<VideoCommandActions {...props} />}
      workflow={
        <WorkflowRibbon steps={props.workflowSteps} busy={props.generationActivityActive || props.isExporting} />
      }
      layout={layout}
      onLayoutChange={onLayoutChange}
      sourcePane={<VideoSourcePane {...props} />}
      configPane={<VideoConfigPane {...props} modelName={modelName} />}
      templatePane={
        <VideoTemplateRow selectedPresetId={props.selectedPresetId} onPresetSelect={props.onPresetSelect} />
      }
      resultPane={<VideoResultPane {...props} />}
    />
  );
}

interface PriceLineProps extends Pick<
  VideoGenerationPageProps,
  'estimatedCost' | 'settlementMode' | 'setupWarning' | 'wallet'
> {
  modelName: string;
}

function PriceLine({ modelName, estimatedCost, settlementMode, setupWarning, wallet }: PriceLineProps) {
  // False when there is no price. The test is against null, so a cost of 0 is still formatted as a
  // price.
  const cost = estimatedCost !== null && formatCredits(estimatedCost);
  // This text is built even without a price, but is then not shown, because the markup below tests
  // cost first.
  const price = settlementMode === 'completion_tokens' ? `最多预留 ${cost}，完成按实际用量结算` : `服务端报价 ${cost}`;
  // A setup warning takes the place of the balance, so only one of the two is seen at a time.
  return (
    <>
      <span className="visually-hidden">{modelName}</span>
      <span>{cost ? price : uiTexts.missingPrice}</span>
      {setupWarning ? (
        <Tag tone="danger">{setupWarning}</Tag>
      ) : (
        <BalanceTag balance={findBalance(wallet)} cost={estimatedCost} />
      )}
    </>
  );
}
