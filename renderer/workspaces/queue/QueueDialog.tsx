import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '../../ui/Button.tsx';
import { classNames } from '../../ui/classNames.ts';
import { Dialog } from '../../ui/Dialog.tsx';
import { EmptyState } from '../../ui/EmptyState.tsx';
import styles from './QueueDialog.module.css';

/** What can be done in the dialog of either queue. */
export interface QueueActions {
  onClose: () => void;
  onAddImages: () => void;
  onAddCurrent: () => void;
  onStartDrafts: () => void;
  onClearTerminal: () => void;
  onEdit: (id: string) => void;
  onRemove: (id: string) => void;
  onRetry: (id: string) => void;
  onPromptChange: (id: string, prompt: string) => void;
}

interface QueueDialogProps extends Pick<QueueActions, 'onStartDrafts' | 'onClearTerminal' | 'onClose'> {
  title: string;
  subtitle: string;
  closeLabel: string;
  sharesEscape?: boolean;
  counts: { label: string; count: number; isDanger?: boolean }[];
  /** What the ways to add an entry have in common. */
  adding: { title: string; note: string };
  addCards: {
    icon: LucideIcon;
    name: string;
    hint: string;
    tooltip?: string;
    isUnavailable?: boolean;
    onClick: () => void;
  }[];
  empty: { title: string; hint: string };
  /** Beside the start button. */
  note: string;
  startableCount: number;
  hasFinishedItems: boolean;
  /** One `QueueItemCard` for each entry. */
  children: ReactNode[];
}

/** Where the entries of a generation queue are prepared, started and cleared away. */
export function QueueDialog({
  counts,
  adding,
  addCards,
  empty,
  note,
  startableCount,
  hasFinishedItems,
  onStartDrafts,
  onClearTerminal,
  children,
  ...texts
}: QueueDialogProps) {
  const head = (
    <>
      <div className={styles.state}>
        <ul className={styles.counts} aria-live="polite">
          {counts.map(({ label, count, isDanger }) => (
            <li key={label} className={classNames(isDanger && styles.danger)}>
              <strong>{count}</strong> {label}
            </li>
          ))}
        </ul>
        <span className={styles.steps}>1 添加 · 2 调整 · 3 开始</span>
      </div>
      <section>
        <div className="visually-hidden">
          <h3>{adding.title}</h3>
          <p>{adding.note}</p>
        </div>
        <div className={styles.cards}>
          {addCards.map(({ icon: Icon, name, hint, tooltip, isUnavailable, onClick }) => (
            <button
              key={name}
              type="button"
              title={tooltip}
              disabled={isUnavailable}
              className={styles.card}
              onClick={onClick}
            >
              <Icon size={20} aria-hidden />
              <span>
                <strong>{name}</strong>
                <small>{hint}</small>
              </span>
            </button>
          ))}
        </div>
      </section>
    </>
  );
  return (
    <Dialog
      width="queue"
      {...texts}
      eyebrow="当前会话队列"
      head={head}
      className={styles.dialog}
      note={
        <div className={styles.foot}>
          {hasFinishedItems && (
            <Button variant="plain" onClick={onClearTerminal}>
              清理已结束记录
            </Button>
          )}
          <span>{note}</span>
        </div>
      }
      buttons={
        <Button size="large" variant="primary" disabled={startableCount === 0} onClick={onStartDrafts}>
          开始 {startableCount} 项
        </Button>
      }
    >
      {children.length > 0 ? (
        <div className={styles.list}>{children}</div>
      ) : (
        <EmptyState {...empty} className={styles.empty} />
      )}
    </Dialog>
  );
}
