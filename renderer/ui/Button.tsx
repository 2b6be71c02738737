import type { LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';
import styles from './Button.module.css';
import { classNames } from './classNames.ts';
import { Spinner } from './Spinner.tsx';

export interface ButtonProps extends ComponentProps<'button'> {
  /** `danger` is filled and belongs into dialogs; elsewhere deletions are `plain-danger`. */
  variant?: 'primary' | 'outlined' | 'tonal' | 'plain' | 'danger' | 'plain-danger';
  size?: 'small' | 'normal' | 'large' | 'tall';
  icon?: LucideIcon;
  /** A second line, such as the cost. */
  detail?: string;
  /** Shows the ring in the icon's place. Disable the button too when a press would start the same work again. */
  isBusy?: boolean;
  /** Why a press can't do its work now. The button stays usable, so that the press can explain itself. */
  blockedReason?: string | undefined;
}

export function Button({
  variant = 'outlined',
  size = 'normal',
  icon: Icon,
  detail,
  isBusy,
  blockedReason,
  className,
  children,
  ...props
}: ButtonProps) {
  const iconSize = size === 'small' ? 14 : 16;
  const spinnerSize = Icon ? iconSize : 12;
  return (
    <button
      type="button"
      title={blockedReason}
      aria-disabled={blockedReason ? true : undefined}
      aria-busy={isBusy || undefined}
      {...props}
      className={classNames(
        styles.button,
        styles[variant],
        styles[size],
        isBusy && !Icon && styles.squeezed,
        blockedReason && styles.blocked,
        className,
      )}
    >
      <span className={styles.label}>
        {isBusy ? <Spinner size={spinnerSize} /> : Icon && <Icon size={iconSize} aria-hidden />}
        {children}
      </span>
      {detail && <span className={styles.detail}>{detail}</span>}
    </button>
  );
}
