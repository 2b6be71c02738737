import { Gem, Monitor, RectangleHorizontal, RectangleVertical, Square } from 'lucide-react';
import type { KeyboardEvent, ReactNode } from 'react';
import { ChoiceCard } from '../../ui/ChoiceCard.tsx';
import { classNames } from '../../ui/classNames.ts';
import { moveFocus } from '../../ui/moveFocus.ts';
import { Tag } from '../../ui/Tag.tsx';
import { commerceAspectRatios } from '../../works/commerceAspectRatios.ts';
import styles from './optionGrids.module.css';

// Lists from which one value of the configuration is chosen.

interface OptionListProps {
  label: string;
  className?: string | undefined;
  children: ReactNode;
}

/** All four arrows walk through the options that can be chosen. */
export function moveListboxFocus(event: KeyboardEvent<HTMLElement>): void {
  moveFocus(event, '[role=option]', 'horizontal');
  moveFocus(event, '[role=option]', 'vertical');
}

/** The Tab key leaves the list at once, however many options are left. */
function leaveWithTab({ key, shiftKey, currentTarget }: KeyboardEvent<HTMLElement>): void {
  if (key !== 'Tab') return;
  const options = [...currentTarget.querySelectorAll<HTMLElement>('[role=option]:enabled')];
  options.at(shiftKey ? 0 : -1)?.focus({ preventScroll: true });
}

export function OptionList({ label, className, children }: OptionListProps) {
  return (
    <div
      role="listbox"
      aria-label={label}
      tabIndex={-1}
      className={classNames(styles.list, className)}
      onKeyDown={(event) => {
        leaveWithTab(event);
        moveListboxFocus(event);
      }}
    >
      {children}
    </div>
  );
}

export function RatioShapeIcon({ ratio }: { ratio: string }) {
  const [width = 1, height = 1] = ratio.split(':').map(Number);
  const value = width > 0 && height > 0 ? width / height : 1;
  if (value > 1.2) return <RectangleHorizontal size={16} aria-hidden />;
  return value < 0.82 ? <RectangleVertical size={16} aria-hidden /> : <Square size={16} aria-hidden />;
}

interface RatioGridProps {
  value: string;
  onSelect: (ratio: string) => void;
}

/** Every ratio that shops ask for; those that the model can't make say so. */
export function CommerceRatioGrid({
  supportedOptions,
  value,
  onSelect,
}: RatioGridProps & { supportedOptions: readonly string[] }) {
  return (
    <OptionList label="电商图片比例" className={styles.wide}>
      {commerceAspectRatios.map(({ ratio, title, usage, badge }) => {
        const isSupported = supportedOptions.includes(ratio);
        return (
          <ChoiceCard
            key={ratio}
            kind="option"
            mark={<RatioShapeIcon ratio={ratio} />}
            isChosen={ratio === value}
            isUnavailable={!isSupported}
            tooltip={isSupported ? `${title}：${usage}` : `当前模型暂不支持 ${ratio}`}
            name={
              <>
                {ratio}
                <span className={styles.title}>{title}</span>
                {badge && <Tag tone="accent">{badge}</Tag>}
              </>
            }
            hint={isSupported ? usage : '当前模型暂不支持，切换模型后可用'}
            onClick={() => onSelect(ratio)}
          />
        );
      })}
    </OptionList>
  );
}

export function VideoRatioGrid({ options, value, onSelect }: RatioGridProps & { options: readonly string[] }) {
  return (
    <OptionList label="视频比例">
      {options.map((ratio) => (
        <ChoiceCard
          key={ratio}
          kind="option"
          mark={<RatioShapeIcon ratio={ratio} />}
          isChosen={ratio === value}
          name={ratio}
          onClick={() => onSelect(ratio)}
        />
      ))}
    </OptionList>
  );
}

interface VideoResolutionGridProps {
  options: readonly string[];
  value: string;
  onSelect: (resolution: string) => void;
}

export function VideoResolutionGrid({ options, value, onSelect }: VideoResolutionGridProps) {
  return (
    <OptionList label="视频清晰度">
      {options.map((resolution) => (
        <ChoiceCard
          key={resolution}
          kind="option"
          icon={Monitor}
          isChosen={resolution === value}
          name={resolution.toUpperCase()}
          onClick={() => onSelect(resolution)}
        />
      ))}
    </OptionList>
  );
}

interface OutputCountGridProps {
  options: readonly number[];
  value: number;
  onSelect: (count: number) => void;
}

export function OutputCountGrid({ options, value, onSelect }: OutputCountGridProps) {
  return (
    <OptionList label="生成张数" className={styles.narrow}>
      {options.map((count) => (
        <ChoiceCard
          key={count}
          kind="option"
          isChosen={count === value}
          name={`${count}张`}
          onClick={() => onSelect(count)}
        />
      ))}
    </OptionList>
  );
}

interface QualityOptionGridProps {
  options: readonly { value: string; label: string }[];
  value: string;
  onSelect: (value: string) => void;
}

export function QualityOptionGrid({ options, value, onSelect }: QualityOptionGridProps) {
  return (
    <OptionList label="图片质量">
      {options.map((option) => (
        <ChoiceCard
          key={option.value}
          kind="option"
          icon={Gem}
          isChosen={option.value === value}
          name={option.label}
          onClick={() => onSelect(option.value)}
        />
      ))}
    </OptionList>
  );
}
