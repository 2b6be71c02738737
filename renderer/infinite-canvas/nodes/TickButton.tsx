import { Check } from 'lucide-react';
import { Spinner } from '../../ui/Spinner.tsx';
import styles from './TickButton.module.css';

interface TickButtonProps {
  /** Says what a press does, or what the tick means. */
  label: string;
  isTicked: boolean;
  /** The choice is being stored. */
  isPending?: boolean;
  disabled?: boolean;
  onClick: () => void;
}

/** Lies in the corner of a picture that takes part, or doesn't. */
export const TickButton = ({ label, isTicked, isPending = false, disabled = false, onClick }: TickButtonProps) => (
  <button
    type="button"
    title={label}
    aria-label={label}
    aria-pressed={isTicked}
    disabled={disabled || isPending}
    className={styles.tick}
    onClick={onClick}
  >
    {isPending ? <Spinner size={12} /> : isTicked && <Check size={12} aria-hidden />}
  </button>
);
