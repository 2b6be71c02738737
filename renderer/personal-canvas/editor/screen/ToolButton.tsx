/*
 * Draws one tool as a button with an icon, a label and a description; it keeps no state, so the
 * caller says whether it is pressed and what a click does.
 */
import type { LucideIcon } from 'lucide-react';
import styles from './ToolButton.module.css';

interface ToolButtonProps {
  icon: LucideIcon;
  label: string;
  description: string;
  active: boolean;
  /** A press while it is active puts the tool down. */
  toggleable?: boolean;
  disabled?: boolean;
  onClick: () => void;
}

export function ToolButton({
  icon: Icon,
  label,
  description,
  active,
  toggleable = true,
  disabled,
  onClick,
}: ToolButtonProps) {
  // Serves as both tooltip and spoken name. The hint that another click leaves the tool is added
  // only while the tool is active and can be put down.
  const name = `${label}：${description}${active && toggleable ? '；再次点击退出' : ''}`;
  return (
    <button
      type="button"
      title={name}
      aria-label={name}
      aria-pressed={active}
      disabled={disabled}
      className={styles.button}
      onClick={onClick}
    >
      <Icon size={18} aria-hidden />
      <strong>{label}</strong>
      <span className={styles.description}>{description}</span>
    </button>
  );
}
