import type { LucideIcon } from 'lucide-react';
import { Fragment, useLayoutEffect, useRef } from 'react';
import { classNames } from './classNames.ts';
import { computeAnchoredPopoverPlacement, type Rectangle } from './computeAnchoredPopoverPlacement.ts';
import styles from './Menu.module.css';
import { moveFocus } from './moveFocus.ts';
import { useEscape } from './useEscape.ts';
import { useOutsidePointer } from './useOutsidePointer.ts';

export interface MenuEntry {
  /** Names the group of entries that begins here. */
  head?: string;
  label: string;
  /** Explains the entry in smaller type. */
  detail?: string;
  title?: string;
  icon?: LucideIcon;
  /** The key that does the same. */
  keyHint?: string;
  /** Put it last. */
  isDanger?: boolean;
  disabled?: boolean;
  onSelect: () => void;
}

interface MenuProps {
  /** Accessible name. */
  label: string;
  /** A line above the entries, such as what they apply to. */
  head?: string;
  /** The box of the button that opened the menu, or the point of the pointer. */
  anchor: Rectangle;
  /** A button that closes the menu when it is pressed again. */
  opener?: Element;
  entries: readonly MenuEntry[];
  onClose: () => void;
}

const margin = 8;

/** Open while it is drawn. It lies above everything, also above a dialog. */
export function Menu({ label, head, anchor, opener, entries, onClose }: MenuProps) {
  const menuRef = useRef<HTMLDivElement>(null);
  const { top, right, bottom, left } = anchor;

  useLayoutEffect(() => {
    const { activeElement } = document;
    menuRef.current?.showPopover();
    menuRef.current?.querySelector<HTMLElement>('button:enabled')?.focus();
    return () => {
      if (activeElement instanceof HTMLElement) activeElement.focus({ preventScroll: true });
    };
  }, []);

  useLayoutEffect(() => {
    const menu = menuRef.current;
    if (!menu) return;
    const placement = computeAnchoredPopoverPlacement({
      anchor: { top, right, bottom, left },
      panelWidth: menu.offsetWidth,
      panelHeight: menu.scrollHeight,
      preferredMaxHeight: innerHeight,
      boundary: { top: margin, right: innerWidth - margin, bottom: innerHeight - margin, left: margin },
      gap: bottom > top ? 8 : 0,
    });
    menu.style.top = `${placement.top}px`;
    menu.style.left = `${placement.left}px`;
    menu.style.maxHeight = `${placement.maxHeight}px`;
  }, [top, right, bottom, left]);

  useEscape(onClose);
  useOutsidePointer((target) => Boolean(menuRef.current?.contains(target) || opener?.contains(target)), onClose);

  return (
    <div
      ref={menuRef}
      popover="manual"
      role="menu"
      aria-label={label}
      tabIndex={-1}
      className={classNames('floating', styles.menu)}
      onKeyDown={(event) => moveFocus(event, '[role=menuitem]', 'vertical')}
    >
      {head && <div className={classNames('faint', styles.head)}>{head}</div>}
      {entries.map(
        ({ head: groupHead, label: name, detail, title, icon: Icon, keyHint, isDanger, disabled, onSelect }) => (
          <Fragment key={name}>
            {groupHead && <div className={classNames('faint', styles.head)}>{groupHead}</div>}
            <button
              type="button"
              role="menuitem"
              title={title}
              disabled={disabled}
              className={classNames(styles.entry, isDanger && 'danger')}
              onClick={() => {
                onClose();
                onSelect();
              }}
            >
              {Icon && <Icon size={16} aria-hidden />}
              <span className={styles.name}>{name}</span>
              {detail && <small className={styles.detail}>{detail}</small>}
              {keyHint && <small className={styles.key}>{keyHint}</small>}
            </button>
          </Fragment>
        ),
      )}
    </div>
  );
}
