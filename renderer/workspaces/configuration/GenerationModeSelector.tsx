/*
 * Offers one card for each input mode that the model's capabilities support, or a note when there
 * are none. A card stands for a kind of input, not for one capability: a click reports the variant
 * that fits the wanted number of images. The parent holds the chosen value.
 */
import { Image, Images, type LucideIcon, Type } from 'lucide-react';
import type { ImageGenerationCapability } from '../../../shared/domesticImageModels.ts';
import { ChoiceCard } from '../../ui/ChoiceCard.tsx';
import {
  capabilityInputKind,
  type CapabilityInputKind,
  generationCapabilityInfo,
  listSupportedInputModes,
  maxGenerationOutputCount,
  resolveCapabilityForOutputCount,
} from '../../works/generationModes.ts';
import styles from './GenerationModeSelector.module.css';
import { OptionList } from './optionGrids.tsx';

interface GenerationModeSelectorProps {
  capabilities: readonly ImageGenerationCapability[];
  /**
   * While it is undefined, no card is marked as chosen.
   */
  value?: ImageGenerationCapability;
  seriesOutputCount?: number;
  disabled?: boolean;
  /** Receives the variant that makes the wanted number of images. */
  onChange: (capability: ImageGenerationCapability) => void;
}

/**
 * The Record type makes the compiler demand an icon for every input kind.
 */
const icons: Record<CapabilityInputKind, LucideIcon> = { text: Type, product: Image, multi_ref: Images };

export function GenerationModeSelector({
  capabilities,
  value,
  seriesOutputCount = 1,
  disabled = false,
  onChange,
}: GenerationModeSelectorProps) {
  const modes = listSupportedInputModes(capabilities);
  return (
    <section aria-label="生成模式选择">
      <h3 className="visually-hidden">生成模式</h3>
      <p className="quiet">
        三种模式均可在“张数”中选择 1–{maxGenerationOutputCount} 张，系统会自动采用单张或批量执行。
      </p>
      {modes.length === 0 ? (
        <p className="quiet">该模型当前没有可用的生成模式</p>
      ) : (
        <OptionList label="当前模型支持的生成模式" className={styles.modes}>
          {modes.map((mode) => {
            const { label, description, inputKind } = generationCapabilityInfo[mode];
            // Without a variant for this count the card is shown as unavailable, and a click on it
            // does nothing. The chosen mark compares input kinds, so it stays on the same card
            // when the value switches to another variant of that kind.
            const variant = resolveCapabilityForOutputCount(mode, seriesOutputCount, capabilities);
            return (
              <ChoiceCard
                key={mode}
                kind="option"
                icon={icons[inputKind]}
                isChosen={value !== undefined && capabilityInputKind(value) === inputKind}
                isUnavailable={disabled || !variant}
                name={label}
                hint={description}
                onClick={() => variant && onChange(variant)}
              />
            );
          })}
        </OptionList>
      )}
    </section>
  );
}
