import { type ReactNode, useRef } from 'react';
import { classNames } from './classNames.ts';
import styles from './DisclosureMenu.module.css';
import { useCloseDetailsOnOutsidePointer } from './useCloseDetailsOnOutsidePointer.ts';

interface DisclosureMenuProps {
  /** What the button that opens the menu shows. */
  summary: ReactNode;
  variant?: 'plain' | 'tonal';
  /** The side on which menu and button line up. */
  align?: 'start' | 'end';
  children: (close: () => void) => ReactNode;
}

/** A menu that may also hold lists and forms. It closes with Escape and at every press outside it. */
export function DisclosureMenu({ summary, variant = 'plain', align = 'start', children }: DisclosureMenuProps) {
  const menuRef = useRef<HTMLDetailsElement>(null);
  const close = (): void => {
    if (menuRef.current) menuRef.current.open = false;
  };
  useCloseDetailsOnOutsidePointer(menuRef);
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- Escape closes it from anywhere inside
    <details
      ref={menuRef}
      className={styles.menu}
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || !event.currentTarget.open) return;
        event.stopPropagation();
        event.currentTarget.querySelector('summary')?.focus();
        close();
      }}
    >
      <summary className={classNames(styles.summary, styles[variant])}>{summary}</summary>
      <div className={classNames(styles.panel, styles[align])}>{children(close)}</div>
    </details>
  );
}
