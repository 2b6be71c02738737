/*
 * Draws a button whose only content is an icon, so `label` serves as both tooltip and accessible
 * name. While `isBusy` holds, a spinner of the same `iconSize` takes the icon's place.
 */
import type { LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';
import { classNames } from './classNames.ts';
import styles from './IconButton.module.css';
import { Spinner } from './Spinner.tsx';

interface IconButtonProps extends ComponentProps<'button'> {
  icon: LucideIcon;
  /** Tooltip and accessible name. */
  label: string;
  /** `picture` stands on a picture. */
  variant?: 'plain' | 'picture';
  size?: 'small' | 'normal' | 'large';
  iconSize?: number;
  isDanger?: boolean;
  isBusy?: boolean;
}

export function IconButton({
  icon: Icon,
  label,
  variant = 'plain',
  size = 'normal',
  iconSize = size === 'small' || variant === 'picture' ? 14 : 16,
  isDanger,
  isBusy,
  className,
  ...props
}: IconButtonProps) {
  // `isBusy` changes only the icon and `aria-busy`; to refuse presses meanwhile, pass `disabled`
  // too. The spread lets callers replace `type` or `title`, while `className` is merged.
  return (
    <button
      type="button"
      title={label}
      aria-label={label}
      aria-busy={isBusy || undefined}
      {...props}
      className={classNames(styles.button, styles[size], styles[variant], isDanger && styles.danger, className)}
    >
      {isBusy ? <Spinner size={iconSize} /> : <Icon size={iconSize} aria-hidden />}
    </button>
  );
}
