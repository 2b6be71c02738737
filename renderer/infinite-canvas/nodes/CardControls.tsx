import type { ReactNode } from 'react';
import styles from './CardControls.module.css';

interface CardControlsProps {
  onSelect: () => void;
  children: ReactNode;
}

/** The fields of a card. Whoever uses one also selects the card, unless a key is held down that does so by itself. */
export const CardControls = ({ onSelect, children }: CardControlsProps) => (
  // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the fields are the controls
  <div
    data-card-action
    className={styles.controls}
    onPointerDown={({ ctrlKey, metaKey }) => {
      if (!ctrlKey && !metaKey) onSelect();
    }}
  >
    {children}
  </div>
);
