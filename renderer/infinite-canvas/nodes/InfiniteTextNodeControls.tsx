/*
 * Lets a text node choose its model and take a question, and shows the answer below once there is
 * one. The model list is first narrowed to those a text node can use, and the node's stored
 * provider and model are looked up in it. Changes go out through `onChange` as partial nodes; the
 * answer is only read and copied here. Heights are estimated from the text and the card's width
 * instead of being measured.
 */
import { Check, Copy, TriangleAlert } from 'lucide-react';
import { modelKey } from '../../../shared/imageModelChoices.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { IconButton } from '../../ui/IconButton.tsx';
import { useCopy } from '../../ui/useCopy.ts';
import type { PromptModel } from '../../page/promptModels.ts';
import type { DisplayedCanvasNode } from '../runs/displayedNodes.ts';
import { isTextNodeModel } from '../runs/textNodeModels.ts';
import { CardControls } from './CardControls.tsx';
import { CardFields, CardSelect } from './CardField.tsx';
import { generatedTextHeight } from './cardPartSizes.ts';
import { estimateCardTextLines, estimateTextBlockHeight, maxCardTextLines } from './cardTextEstimates.ts';
import { CardTextArea } from './CardTextArea.tsx';
import styles from './InfiniteTextNodeControls.module.css';

interface InfiniteTextNodeControlsProps {
  node: DisplayedCanvasNode;
  /**
   * Feeds the height estimates. The question field is held between 144 and 316: an estimate of 90
   * gives 144, 200 stays 200, and 500 gives 316.
   */
  nodeWidth: number;
  promptModels: readonly PromptModel[];
  onSelect: () => void;
  onChange: (patch: Partial<WorkflowNode>) => void;
}

/**
 * Keyed by the outcome texts of `useCopy`, which also label the button, so a changed text there
 * has to be changed here too.
 */
const copyIcons = { '': Copy, 已复制: Check, 复制失败: TriangleAlert };

/** A question for a text model, and its answer. */
export function InfiniteTextNodeControls({
  node,
  nodeWidth,
  promptModels,
  onSelect,
  onChange,
}: InfiniteTextNodeControlsProps) {
  const { prompt = '', generatedPrompt, promptProviderId = '', promptModelId = '' } = node;
  const models = promptModels.filter(isTextNodeModel);
  // Unset ids still give a key, which then matches no model and leads to the first one.
  const chosenKey = modelKey({ providerId: promptProviderId, modelId: promptModelId });
  // Falling back on the first model changes only what is shown; the node keeps its stored ids
  // until the user picks. With no usable model at all, `model` is undefined and the select is
  // disabled with a notice.
  const model = models.find((candidate) => modelKey(candidate) === chosenKey) ?? models[0];
  return (
    <CardControls onSelect={onSelect}>
      <CardFields>
        <CardSelect
          label="文本模型"
          span={6}
          value={model ? modelKey(model) : ''}
          options={
            model
              ? models.map((option) => ({ value: modelKey(option), label: option.displayName }))
              : [{ value: '', label: '提示词服务不可用' }]
          }
          disabled={!model}
          onChange={(key) => {
            // A key that matches no model leaves the node alone. Provider and model id are written
            // together, as neither names a model by itself.
            const chosen = models.find((candidate) => modelKey(candidate) === key);
            if (chosen) onChange({ promptProviderId: chosen.providerId, promptModelId: chosen.modelId });
          }}
        />
      </CardFields>
      <div>
        <span className={styles.caption}>输入内容</span>
        <CardTextArea
          aria-label="输入内容"
          placeholder="输入问题、改写要求或需要生成的文本"
          value={prompt}
          height={Math.min(316, Math.max(144, estimateTextBlockHeight(prompt, nodeWidth)))}
          onChange={(text) => onChange({ prompt: text, manualPromptEdited: true })}
        />
      </div>
      {generatedPrompt?.trim() && <GeneratedText text={generatedPrompt} width={nodeWidth} />}
    </CardControls>
  );
}

/**
 * Drawn only for text that holds more than white space. The text is shown as it came but copied
 * without the blanks at its ends.
 */
function GeneratedText({ text, width }: { text: string; width: number }) {
  const { outcome, copy } = useCopy();
  // The wheel is kept for the text only when its estimated lines exceed the limit; exactly
  // `maxCardTextLines` still fits. `undefined` drops the attribute altogether, where false would
  // be written out as a value.
  const isScrolling = estimateCardTextLines(text, width) > maxCardTextLines;
  return (
    <div data-grows className={styles.generated} style={{ flexBasis: generatedTextHeight(text, width) }}>
      <header>
        生成文本
        <IconButton
          icon={copyIcons[outcome]}
          iconSize={12}
          label={outcome || '复制'}
          onClick={() => copy(text.trim())}
        />
      </header>
      <p data-keeps-wheel={isScrolling || undefined}>{text}</p>
    </div>
  );
}
