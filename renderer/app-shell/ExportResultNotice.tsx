/*
 * Shows one export result as a floating notice. The tone decides the icon, the style and how
 * urgently a screen reader announces it, and an optional detail is split at its line breaks into
 * separately rendered paths.
 */
import { CircleAlert, CircleCheck, X } from 'lucide-react';
import { classNames } from '../ui/classNames.ts';
import { easeOut, entrance } from '../ui/entrance.ts';
import { IconButton } from '../ui/IconButton.tsx';
import { PathText } from '../ui/PathText.tsx';
import type { ExportNotice } from '../page/AppState.ts';
import styles from './ExportResultNotice.module.css';

/**
 * Built once for the module, so the ref keeps its identity. React calls a ref callback again
 * whenever it receives a new function, which one made during rendering would be each time.
 */
const comeDown = entrance(
  { opacity: 0, transform: 'translateY(-10px)' },
  { duration: 300, easing: easeOut.quadratic },
  { duration: 120 },
);

/** Tells where an export went, or why it failed. */
export function ExportResultNotice({ notice, onClose }: { notice: ExportNotice; onClose: () => void }) {
  const { tone, title, message, detail } = notice;
  const hasSucceeded = tone === 'success';
  const Icon = hasSucceeded ? CircleCheck : CircleAlert;
  // The key joins all four fields, so a notice with any changed text gets a new element and the
  // entrance plays again. The same content keeps its element and stays still.
  return (
    <div
      key={[tone, title, message, detail].join('\n')}
      ref={comeDown}
      role={hasSucceeded ? 'status' : 'alert'}
      aria-live={hasSucceeded ? 'polite' : 'assertive'}
      className={classNames('floating', styles.notice, styles[tone])}
    >
      <Icon size={24} aria-hidden />
      <div className={styles.texts}>
        <strong className={styles.title}>{title}</strong>
        <p title={message}>{message}</p>
        {detail && (
          <em className={styles.detail} title={detail}>
            {detail.split('\n').map((path) => (
              <PathText key={path} path={path} keeps="folders" />
            ))}
          </em>
        )}
      </div>
      <IconButton icon={X} label="关闭提示" onClick={onClose} />
    </div>
  );
}
