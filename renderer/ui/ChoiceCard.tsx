import { Check, type LucideIcon } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import styles from './ChoiceCard.module.css';
import { classNames } from './classNames.ts';

interface ChoiceCardProps extends Omit<ComponentProps<'button'>, 'name' | 'title' | 'role' | 'children'> {
  name: ReactNode;
  hint?: ReactNode;
  icon?: LucideIcon;
  /** Stands in the icon's place. */
  mark?: ReactNode;
  isChosen: boolean;
  /** Can't be chosen now; let the hint say why. */
  isUnavailable?: boolean;
  /** `option` in a list box, `radio` in a radio group; alone it is a button that stays pressed. */
  kind?: 'option' | 'radio' | 'button';
  tooltip?: string;
  checkTooltip?: string;
}

export function ChoiceCard({
  name,
  hint,
  icon: Icon,
  mark,
  isChosen,
  isUnavailable,
  kind = 'button',
  tooltip,
  checkTooltip,
  className,
  ...props
}: ChoiceCardProps) {
  const state = { option: 'aria-selected', radio: 'aria-checked', button: 'aria-pressed' }[kind];
  return (
    <button
      type="button"
      role={kind}
      title={tooltip}
      disabled={isUnavailable}
      {...{ [state]: isChosen }}
      {...props}
      className={classNames(styles.card, isChosen && styles.chosen, className)}
    >
      {kind === 'radio' && <span className={styles.ring} />}
      {Icon ? <Icon size={16} aria-hidden /> : mark}
      <span className={styles.texts}>
        <span className={styles.name}>{name}</span>
        {hint && <span className={styles.hint}>{hint}</span>}
      </span>
      {isChosen && kind !== 'radio' && (
        <Check size={14} aria-hidden className={styles.check}>
          {checkTooltip && <title>{checkTooltip}</title>}
        </Check>
      )}
    </button>
  );
}
