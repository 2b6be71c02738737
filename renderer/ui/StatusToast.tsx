/*
 * Draws one notice with an icon for its tone, its message on one line and a button that calls
 * `onClose`. It sets no timer, so how long it stays is up to the caller.
 */
import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from 'lucide-react';
import { classNames } from './classNames.ts';
import { easeOut, entrance } from './entrance.ts';
import { IconButton } from './IconButton.tsx';
import { Spinner } from './Spinner.tsx';
import styles from './StatusToast.module.css';

export type ToastTone = 'normal' | 'success' | 'warn' | 'error';

const icons = { normal: Info, success: CircleCheck, warn: TriangleAlert, error: CircleAlert };
/**
 * Made once for the module, so the ref stays the same function and React doesn't call it anew at
 * each render.
 */
const comeDown = entrance(
  { opacity: 0, transform: 'translateY(-6px)' },
  { duration: 280, easing: easeOut.quadratic },
  { duration: 120 },
);

interface StatusToastProps {
  message: string;
  tone: ToastTone;
  /** Something is being worked on: an ordinary message then shows the ring. */
  loading: boolean;
  onClose: () => void;
}

export function StatusToast({ message, tone, loading, onClose }: StatusToastProps) {
  const Icon = icons[tone];
  const isUrgent = tone === 'error' || tone === 'warn';
  // The key makes a new element when tone or message changes, so the ref runs again for it; a
  // change of `loading` alone keeps the element.
  return (
    <div
      key={tone + message}
      ref={comeDown}
      role={isUrgent ? 'alert' : 'status'}
      aria-live={isUrgent ? 'assertive' : 'polite'}
      className={classNames(styles.toast, styles[tone])}
    >
      {loading && tone === 'normal' ? <Spinner /> : <Icon size={16} aria-hidden />}
      <span className="one-line" title={message}>
        {message}
      </span>
      <IconButton icon={X} label="关闭提示" size="small" onClick={onClose} />
    </div>
  );
}
