/*
 * Lists image models as option cards with their description, scenes, capabilities and tags, and
 * reports the model that is clicked. The selection belongs to the parent and is matched by id.
 * Models that aren't enabled stay visible with a reason but can't be chosen.
 */
import { Check, TriangleAlert } from 'lucide-react';
import type { ImageModelOption } from '../../../shared/buildImageModelOptions.ts';
import choice from '../../ui/ChoiceCard.module.css';
import { classNames } from '../../ui/classNames.ts';
import { moveFocus } from '../../ui/moveFocus.ts';
import { Tag } from '../../ui/Tag.tsx';
import { capabilityLabel, listSupportedInputModes } from '../../works/generationModes.ts';
import styles from './ImageModelSelector.module.css';

interface ImageModelSelectorProps {
  /**
   * An empty list shows emptyMessage above an empty listbox.
   */
  models: readonly ImageModelOption[];
  /** "provider:model" */
  selectedModelId: string;
  onSelect: (model: ImageModelOption) => void;
  label?: string;
  emptyMessage?: string;
}

export function ImageModelSelector({
  models,
  selectedModelId,
  onSelect,
  label = '图片模型选择',
  emptyMessage = '暂无可用的图片模型',
}: ImageModelSelectorProps) {
  // Key presses bubble from the cards to the listbox, which passes them to moveFocus together with
  // the selector of the options. Its tabIndex of -1 keeps the listbox itself out of the Tab order.
  return (
    <section aria-label={label}>
      {models.length === 0 && <p>{emptyMessage}</p>}
      <div
        role="listbox"
        aria-label="可选图片模型"
        tabIndex={-1}
        className={styles.list}
        onKeyDown={(event) => moveFocus(event, '[role=option]', 'vertical')}
      >
        {models.map((model) => (
          <ModelCard key={model.id} model={model} isSelected={model.id === selectedModelId} onSelect={onSelect} />
        ))}
      </div>
    </section>
  );
}

interface ModelCardProps {
  model: ImageModelOption;
  isSelected: boolean;
  onSelect: (model: ImageModelOption) => void;
}

/**
 * The native disabled attribute blocks clicks, so onSelect receives only enabled models.
 */
function ModelCard({ model, isSelected, onSelect }: ModelCardProps) {
  // Missing details have fallbacks: no recommended scenes reads 通用图片生成, and a missing or blank
  // disabledReason gives a general sentence. Two scenes, 主图 and 海报, would read 主图、海报. Tags are
  // optional, and their row is left out when there are none.
  const { name, enabled, recommended, description, recommendedScenes, capabilities, tags, disabledReason } = model;
  return (
    <button
      type="button"
      role="option"
      aria-selected={isSelected}
      disabled={!enabled}
      aria-disabled={!enabled}
      className={classNames('quiet', choice.card, isSelected && choice.chosen, styles.card)}
      onClick={() => onSelect(model)}
    >
      <span className={styles.head}>
        <strong>{name}</strong>
        {recommended && <Tag tone="accent">推荐</Tag>}
        {!enabled && <Tag>暂未开放</Tag>}
        {isSelected && <Check size={14} role="img" aria-label="当前使用" />}
      </span>
      <span>{description}</span>
      <span>适合：{recommendedScenes.join('、') || '通用图片生成'}</span>
      <span role="group" aria-label={`${name} 支持能力`} className={styles.tags}>
        {listSupportedInputModes(capabilities).map((capability) => (
          <Tag key={capability}>{capabilityLabel(capability)}</Tag>
        ))}
      </span>
      {tags && tags.length > 0 && (
        <span role="group" aria-label={`${name} 特点`} className={styles.tags}>
          {tags.map((tag) => (
            <span key={tag}>#{tag}</span>
          ))}
        </span>
      )}
      {!enabled && (
        <span className={styles.reason}>
          <TriangleAlert size={14} aria-hidden />
          {disabledReason?.trim() || '模型规格、价格或授权尚未完成核验'}
        </span>
      )}
    </button>
  );
}
