/*
 * Provides a toolbar and the settings inside it, each a button with a popover for its choices. The
 * parent holds openPanel, and a setting is open when its own panel equals it. The button asks for
 * a toggle, while the popover and its heading ask to close. Because a popover can close in the
 * middle of a press on its button, the press and the click are compared before toggling.
 */
import { ChevronDown, ChevronUp, type LucideIcon } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import { AnchoredConfigPopover } from '../../ui/AnchoredConfigPopover.tsx';
import { classNames } from '../../ui/classNames.ts';
import { ConfigPopoverHeading } from './ConfigPopoverHeading.tsx';
import styles from './ConfigSettings.module.css';

/** The settings of a generation in one control. */
export function ConfigSettings({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div role="toolbar" aria-label={label} className={styles.settings}>
      {children}
    </div>
  );
}

interface ConfigSettingProps<Panel extends string> {
  /** Of its popover. */
  id: string;
  /**
   * Panel is generic, so each page can use its own set of names and the compiler checks them
   * against openPanel and onToggle.
   */
  panel: Panel;
  openPanel: Panel | null;
  icon: LucideIcon;
  caption: string;
  value: string;
  title?: string;
  size: 'compact' | 'wide';
  /** Why there is nothing to choose. */
  fixedReason?: string | undefined;
  onToggle: (panel: Panel) => void;
  onClose: () => void;
  children: ReactNode;
}

/** One setting. A press opens its choice below it. */
export function ConfigSetting<Panel extends string>(props: ConfigSettingProps<Panel>) {
  // A fixedReason disables the button, becomes its tooltip and removes the chevron.
  const { id, panel, openPanel, icon: Icon, caption, value, title = caption, size, fixedReason } = props;
  const { onToggle, onClose, children } = props;
  const anchorRef = useRef<HTMLButtonElement>(null);
  // Remembers across renders whether the popover was open when the pointer went down, since the
  // click may be handled by a later render.
  const wasOpenAtPress = useRef(false);
  const isOpen = panel === openPanel;
  const Chevron = isOpen ? ChevronUp : ChevronDown;
  return (
    <>
      <button
        ref={anchorRef}
        type="button"
        title={fixedReason}
        disabled={Boolean(fixedReason)}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        aria-controls={id}
        className={styles.setting}
        onPointerDown={() => (wasOpenAtPress.current = isOpen)}
        onClick={({ detail: presses }) => {
          // A field of the popover that loses the focus to the button commits and closes, before the press has ended.
          const isClosedAlready = presses > 0 && wasOpenAtPress.current && !isOpen;
          // If the popover was open at the press and has closed by the click, toggling would open
          // it again, so the click is dropped. A click from the keyboard has a detail of 0 and
          // always toggles, because the remembered press may be an old one.
          if (!isClosedAlready) onToggle(panel);
        }}
      >
        <Icon size={18} aria-hidden />
        <span className={styles.texts}>
          <span className={classNames('one-line', styles.caption)}>{caption}</span>
          <strong className="one-line">
            <bdi>{value}</bdi>
          </strong>
        </span>
        {!fixedReason && <Chevron size={14} aria-hidden />}
      </button>
      {isOpen && (
        <AnchoredConfigPopover id={id} anchorRef={anchorRef} ariaLabel={`${title}选择`} size={size} onClose={onClose}>
          <ConfigPopoverHeading title={title} onCollapse={onClose} />
          <div className={styles.body}>{children}</div>
        </AnchoredConfigPopover>
      )}
    </>
  );
}
