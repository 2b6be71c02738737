import { type ReactNode, type SyntheticEvent, useRef, useState } from 'react';
import { classNames } from './classNames.ts';
import styles from './DisclosureMenu.module.css';
import { isTextField } from './isTextField.ts';
import { moveFocus } from './moveFocus.ts';
import { useEscape } from './useEscape.ts';
import { useCloseDetailsOnOutsidePointer } from './useCloseDetailsOnOutsidePointer.ts';

interface DisclosureMenuProps {
  /** What the button that opens the menu shows. */
  summary: ReactNode;
  title?: string;
  variant?: 'plain' | 'tonal';
  /** `compact` stands on a node card. */
  size?: 'normal' | 'small' | 'compact';
  /** The side on which menu and button line up. */
  align?: 'start' | 'end';
  /** What is marked `data-closes-menu` closes it before it acts. */
  children: ReactNode;
}

const keepToItself = (event: SyntheticEvent): void => event.stopPropagation();

/**
 * A menu that may also hold lists and forms. It closes with Escape and at every press outside it, too. What holds it, such
 * as a node card, does not hear of its presses.
 */
export function DisclosureMenu({
  summary,
  title,
  variant = 'plain',
  size = 'normal',
  align = 'start',
  children,
}: DisclosureMenuProps) {
  const menuRef = useRef<HTMLDetailsElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  useCloseDetailsOnOutsidePointer(menuRef);
  const escape = (): void => {
    if (!menuRef.current) return;
    menuRef.current.querySelector('summary')?.focus();
    menuRef.current.open = false;
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions, jsx-a11y/click-events-have-key-events -- the buttons inside act
    <details
      ref={menuRef}
      className={styles.menu}
      onToggle={({ currentTarget }) => setIsOpen(currentTarget.open)}
      onPointerDown={keepToItself}
      onClick={keepToItself}
      onKeyDown={(event) => {
        if (!isTextField(event.target)) moveFocus(event, 'summary, button', 'vertical');
      }}
      onClickCapture={({ target, currentTarget }) => {
        if (target instanceof Element && target.closest('[data-closes-menu]')) currentTarget.open = false;
      }}
    >
      <summary title={title} className={classNames(styles.summary, styles[variant], styles[size])}>
        {summary}
      </summary>
      {isOpen && (
        <Panel className={classNames('floating', styles.panel, styles[align])} onEscape={escape}>
          {children}
        </Panel>
      )}
    </details>
  );
}

function Panel({ className, onEscape, children }: { className: string; onEscape: () => void; children: ReactNode }) {
  useEscape(onEscape);
  return <div className={className}>{children}</div>;
}
