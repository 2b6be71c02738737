import { type LucideIcon, X } from 'lucide-react';
import { type ReactNode, useId, useRef } from 'react';
import { Button } from './Button.tsx';
import { classNames } from './classNames.ts';
import styles from './Dialog.module.css';
import { IconButton } from './IconButton.tsx';
import { uiTexts } from './uiTexts.ts';
import { useEscape } from './useEscape.ts';
import { useModal } from './useModal.ts';

const widths = {
  alert: 440,
  deletion: 520,
  feedback: 520,
  checkout: 560,
  confirmation: 640,
  shortcuts: 720,
  queue: 920,
  assistant: 1040,
  tutorial: 1180,
};

interface DialogProps {
  width: keyof typeof widths;
  /** `alertdialog` for a question that interrupts. */
  role?: 'dialog' | 'alertdialog';
  /** Accessible name, when it is not the title. */
  label?: string;
  /** A line above the title: what this belongs to. */
  eyebrow?: string;
  eyebrowIcon?: LucideIcon;
  /** Makes it a short question: the icon stands beside the words, and nothing divides them from the buttons. */
  cautionIcon?: LucideIcon;
  title: ReactNode;
  subtitle?: ReactNode;
  /** More that stands above the scrolling body. */
  head?: ReactNode;
  /** At the left of the buttons. */
  note?: ReactNode;
  /** `size="large"`, the primary one last; mark the safe one with `data-safe`: it gets the focus. */
  buttons?: ReactNode;
  /** Makes it a decision: the dialog ends by this button, or by one that cancels and has the focus. */
  decision?: { label: string; isDangerous?: boolean | undefined; isBlocked?: boolean; onTake: () => void };
  cancelLabel?: string;
  /** While it is busy it can't be closed. */
  isBusy?: boolean;
  closeLabel?: string;
  /** The close button is the safe one. */
  isCloseSafe?: boolean;
  /** Only its buttons end it. */
  ignoresEscape?: boolean;
  /** A press beside it closes it, as with something that was only looked at. */
  closesOutside?: boolean;
  /** Other listeners of the page hear Escape too. */
  sharesEscape?: boolean;
  /** Asked when it goes: whether the focus goes back to where it was before. */
  returnsFocus?: () => boolean;
  onClose: () => void;
  className?: string;
  children?: ReactNode;
}

/** Open while it is drawn; what lies behind it can't be reached. */
export function Dialog({
  width,
  role = 'dialog',
  label,
  eyebrow,
  eyebrowIcon: EyebrowIcon,
  cautionIcon: CautionIcon,
  title,
  subtitle,
  head,
  note,
  buttons,
  decision,
  cancelLabel = uiTexts.cancel,
  isBusy,
  closeLabel = '关闭',
  isCloseSafe,
  ignoresEscape,
  closesOutside,
  sharesEscape,
  returnsFocus,
  onClose,
  className,
  children,
}: DialogProps) {
  const dialogRef = useRef<HTMLDivElement>(null);
  const id = useId();
  const close = () => {
    if (!isBusy) onClose();
  };
  useModal(dialogRef, isBusy, returnsFocus);
  useEscape(ignoresEscape ? () => undefined : close, sharesEscape);
  return (
    <div
      role="presentation"
      className={styles.scrim}
      onMouseDown={(event) => {
        if (closesOutside && event.target === event.currentTarget) close();
      }}
    >
      <div
        ref={dialogRef}
        role={role}
        aria-modal
        aria-label={label}
        aria-labelledby={label ? undefined : `${id}-title`}
        aria-describedby={subtitle ? `${id}-subtitle` : undefined}
        tabIndex={-1}
        className={classNames(styles.dialog, CautionIcon && styles.question, className)}
        style={{ width: widths[width] }}
      >
        <header className={styles.header}>
          {CautionIcon && <CautionIcon size={20} className={styles.caution} aria-hidden />}
          {eyebrow && (
            <p className={classNames('eyebrow', styles.eyebrow)}>
              {EyebrowIcon && <EyebrowIcon size={14} aria-hidden />}
              {eyebrow}
            </p>
          )}
          <h2 id={`${id}-title`} className={styles.title}>
            {title}
          </h2>
          {subtitle && (
            <div id={`${id}-subtitle`} className="muted">
              {subtitle}
            </div>
          )}
          <IconButton
            icon={X}
            label={closeLabel}
            data-safe={isCloseSafe}
            className={styles.close}
            disabled={isBusy}
            onClick={close}
          />
          {head}
        </header>
        <div className={styles.body}>{children}</div>
        {(note || buttons || decision) && (
          <footer className={styles.footer}>
            <div className={classNames('quiet', styles.note)}>{note}</div>
            {buttons}
            {decision && (
              <>
                <Button size="large" data-safe disabled={isBusy} onClick={onClose}>
                  {cancelLabel}
                </Button>
                <Button
                  size="large"
                  variant={decision.isDangerous ? 'danger' : 'primary'}
                  isBusy={isBusy}
                  disabled={isBusy || decision.isBlocked}
                  onClick={decision.onTake}
                >
                  {decision.label}
                </Button>
              </>
            )}
          </footer>
        )}
      </div>
    </div>
  );
}
