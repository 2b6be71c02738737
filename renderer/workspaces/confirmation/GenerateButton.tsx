import { Aperture } from 'lucide-react';
import { Button } from '../../ui/Button.tsx';
import { classNames } from '../../ui/classNames.ts';
import styles from './GenerateButton.module.css';

interface GenerateButtonProps {
  label: string;
  cost: string;
  loading: boolean;
  disabled: boolean;
  /** With a reason the button can be pressed all the same, and then explains itself. */
  blockedReason?: string | undefined;
  onClick: () => void;
  onBlockedClick?: () => void;
}

/** The one button that costs something: a double click and a held key press it once. It breathes while its work goes on. */
export function GenerateButton({
  label,
  cost,
  loading,
  disabled,
  blockedReason,
  onClick,
  onBlockedClick,
}: GenerateButtonProps) {
  return (
    <Button
      variant="primary"
      size="tall"
      icon={Aperture}
      detail={cost}
      isBusy={loading}
      disabled={disabled && !blockedReason}
      blockedReason={disabled ? blockedReason : undefined}
      className={classNames(styles.generate, loading && styles.breathing)}
      onKeyDown={(event) => {
        if (event.repeat && event.key === 'Enter') event.preventDefault();
      }}
      onClick={({ detail }) => {
        if (detail < 2) (disabled ? onBlockedClick : onClick)?.();
      }}
    >
      {label}
    </Button>
  );
}
