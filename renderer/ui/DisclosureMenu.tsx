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
  /** What is marked `data-closes-menu` closes it before it acts. */
  children: ReactNode;
}

/** A menu that may also hold lists and forms. It closes with Escape and at every press outside it, too. */
export function DisclosureMenu({ summary, variant = 'plain', align = 'start', children }: DisclosureMenuProps) {
  const menuRef = useRef<HTMLDetailsElement>(null);
  useCloseDetailsOnOutsidePointer(menuRef);
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- what lies inside acts and closes it
    <details
      ref={menuRef}
      className={styles.menu}
      onClickCapture={({ target, currentTarget }) => {
        if (target instanceof Element && target.closest('[data-closes-menu]')) currentTarget.open = false;
      }}
      onKeyDown={(event) => {
        const menu = event.currentTarget;
        if (event.key !== 'Escape' || !menu.open) return;
        event.stopPropagation();
        menu.querySelector('summary')?.focus();
        menu.open = false;
      }}
    >
      <summary className={classNames(styles.summary, styles[variant])}>{summary}</summary>
      <div className={classNames(styles.panel, styles[align])}>{children}</div>
    </details>
  );
}
