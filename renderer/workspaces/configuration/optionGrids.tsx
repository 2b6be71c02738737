/*
 * Builds the listboxes from which a ratio, resolution, count or quality is picked. OptionList is
 * the common frame and handles the keys, while the cards inside it handle the clicks.
 * CommerceRatioGrid fills the frame from a fixed catalogue; the other grids go through
 * NamedOptions, which asks a `describe` callback for the look of each option. The selection lives
 * with the caller: a card counts as chosen when its option equals `value`, and a click only calls
 * onSelect.
 */
import { Gem, Monitor, RectangleHorizontal, RectangleVertical, Square } from 'lucide-react';
import type { ComponentProps, KeyboardEvent, ReactNode } from 'react';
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
  // Each call covers one axis, so the list needs both for its four arrows.
  moveFocus(event, '[role=option]', 'horizontal');
  moveFocus(event, '[role=option]', 'vertical');
}

/** The Tab key leaves the list at once, however many options are left. */
function leaveWithTab({ key, shiftKey, currentTarget }: KeyboardEvent<HTMLElement>): void {
  if (key !== 'Tab') return;
  // `:enabled` matches form controls that aren't disabled, so this relies on the options being
  // elements such as buttons.
  const options = [...currentTarget.querySelectorAll<HTMLElement>('[role=option]:enabled')];
  // The default action of Tab isn't prevented. Focus is put on the last option, or on the first
  // with Shift, and the browser then moves on from there, out of the list. With no enabled option
  // nothing is focused and Tab works as usual.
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
  // '16:9' gives 16 and 9. The defaults fill in only for missing parts: a word without a colon
  // gives NaN for the width and 1 for the height.
  const [width = 1, height = 1] = ratio.split(':').map(Number);
  // NaN fails the comparison just as zero does, so a word or a broken ratio counts as 1 and gets
  // the square.
  const value = width > 0 && height > 0 ? width / height : 1;
  // Nearly square ratios count as square: 5:4 is 1.25 and lies flat, 4:5 is 0.8 and stands
  // upright, but 6:5 is exactly 1.2 and stays a square.
  if (value > 1.2) return <RectangleHorizontal size={16} aria-hidden />;
  return value < 0.82 ? <RectangleVertical size={16} aria-hidden /> : <Square size={16} aria-hidden />;
}

interface CommerceRatioGridProps {
  supportedOptions: readonly string[];
  value: string;
  onSelect: (ratio: string) => void;
}

/** Every ratio that shops ask for; those that the model can't make say so. */
export function CommerceRatioGrid({ supportedOptions, value, onSelect }: CommerceRatioGridProps) {
  return (
    <OptionList label="电商图片比例" className={styles.wide}>
      {commerceAspectRatios.map(({ ratio, title, usage, badge }) => {
        // Ratios are compared as text, so both lists have to spell them alike. An unsupported
        // ratio can still be the chosen one, for instance when `value` was set before the model
        // changed.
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

interface OptionGridProps<Value> {
  options: readonly Value[];
  value: Value;
  onSelect: (value: Value) => void;
}

interface NamedOptionsProps<Value> extends OptionGridProps<Value> {
  label: string;
  className?: string | undefined;
  /**
   * The result is spread into the card before key, kind, isChosen and onClick, so it can't replace
   * them. The option itself serves as the key and has to be unique in its list.
   */
  describe: (option: Value) => Pick<ComponentProps<typeof ChoiceCard>, 'name' | 'icon' | 'mark'>;
}

/** Options that need no more than their names. */
const NamedOptions = <Value extends string | number>(props: NamedOptionsProps<Value>) => (
  <OptionList label={props.label} className={props.className}>
    {props.options.map((option) => (
      <ChoiceCard
        {...props.describe(option)}
        key={option}
        kind="option"
        isChosen={option === props.value}
        onClick={() => props.onSelect(option)}
      />
    ))}
  </OptionList>
);

export const VideoRatioGrid = (props: OptionGridProps<string>) => (
  <NamedOptions
    {...props}
    label="视频比例"
    describe={(ratio) => ({ name: ratio, mark: <RatioShapeIcon ratio={ratio} /> })}
  />
);

/**
 * Only the shown name is in capitals: 720p reads 720P, and onSelect still gets 720p.
 */
export const VideoResolutionGrid = (props: OptionGridProps<string>) => (
  <NamedOptions
    {...props}
    label="视频清晰度"
    describe={(resolution) => ({ name: resolution.toUpperCase(), icon: Monitor })}
  />
);

export const OutputCountGrid = (props: OptionGridProps<number>) => (
  <NamedOptions {...props} label="生成张数" className={styles.narrow} describe={(count) => ({ name: `${count}张` })} />
);

interface QualityOptionGridProps {
  options: readonly { value: string; label: string }[];
  value: string;
  onSelect: (value: string) => void;
}

/**
 * NamedOptions takes plain values, so the pairs are reduced to their values and the label is found
 * again by value. Should two pairs share a value, the first label would show for both.
 */
export const QualityOptionGrid = ({ options, ...props }: QualityOptionGridProps) => (
  <NamedOptions
    {...props}
    label="图片质量"
    options={options.map(({ value }) => value)}
    describe={(value) => ({ name: options.find((option) => option.value === value)?.label, icon: Gem })}
  />
);
