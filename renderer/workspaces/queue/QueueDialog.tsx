/*
 * Draws the frame common to both generation queues: status counts, cards for adding entries, the
 * list, and the buttons that start, retry and clear. The caller passes the entries twice, as data
 * in items and as finished cards in children, and both must have the same order and length. From
 * the data the dialog works out on every render how many drafts can start, what a retry would cost
 * and which notice to show. It also scrolls to the entry that matters and reports the end of
 * typing when it goes away.
 */
import type { LucideIcon } from 'lucide-react';
import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { formatCredits } from '../../../shared/creditPricing.ts';
import type { Obstacle } from '../../../shared/obstacles.ts';
import type { GenerationJob } from '../../../shared/records/generation.ts';
import { Button } from '../../ui/Button.tsx';
import choice from '../../ui/ChoiceCard.module.css';
import { classNames } from '../../ui/classNames.ts';
import { Dialog } from '../../ui/Dialog.tsx';
import { EmptyState } from '../../ui/EmptyState.tsx';
import {
  countItems,
  isEdited,
  isTerminalStatus,
  isUnpaid,
  queueStatusLabel,
  readItemPrice,
  shownStatus,
} from '../../works/generationQueue.ts';
import type { AnyQueueItem, GenerationQueueStatus } from '../../works/queueRecords.ts';
import styles from './QueueDialog.module.css';
import type { QueueItemActions } from './QueueItemCard.tsx';
import { WaitingNotice } from './WaitingNotice.tsx';

/** What the dialog of either queue is given. */
export interface QueueProps<Item extends AnyQueueItem> extends QueueItemActions {
  items: readonly Item[];
  /** The history, which knows what the cloud is still making. */
  jobs?: readonly GenerationJob[];
  /** What the entries wait for. */
  obstacle?: Obstacle | null;
  onClose: () => void;
  onAddImages: () => void;
  onAddCurrent: () => void;
  onStartDrafts: () => void;
  /** Orders again what has lacked credits, or has a new price. */
  onRetryUnpaid?: () => void;
  onClearTerminal: () => void;
}

interface QueueDialogProps<Item extends AnyQueueItem> extends Pick<
  QueueProps<Item>,
  'items' | 'jobs' | 'obstacle' | 'onStartDrafts' | 'onRetryUnpaid' | 'onTyping' | 'onClearTerminal' | 'onClose'
> {
  title: string;
  subtitle: string;
  closeLabel: string;
  sharesEscape?: boolean;
  /**
   * Returns what is missing, or null for a complete entry. The result is used directly as a filter
   * condition, so any non-empty message makes a draft count as incomplete.
   */
  validateItem: (item: Item) => string | null;
  /** Counted only where there are any. */
  rareStatuses: GenerationQueueStatus[];
  /** What the ways to add an entry have in common. */
  adding: { title: string; note: string };
  /**
   * The name doubles as the React key, so two cards of one dialog must not share it.
   */
  addCards: {
    icon: LucideIcon;
    name: string;
    hint: string;
    tooltip?: string;
    isUnavailable?: boolean;
    onClick: () => void;
  }[];
  /**
   * Shown in place of the list when there are no cards.
   */
  empty: { title: string; hint: string };
  /** Beside the start button: with drafts that lack something, and without. */
  notes: { incomplete: (count: number) => string; complete: string };
  /** One `QueueItemCard` for each entry. */
  children: ReactNode[];
}

/** Where the entries of a generation queue are prepared, started and cleared away. */
export function QueueDialog<Item extends AnyQueueItem>({
  items,
  jobs,
  obstacle,
  validateItem,
  rareStatuses,
  adding,
  addCards,
  empty,
  notes,
  onStartDrafts,
  onRetryUnpaid,
  onTyping,
  onClearTerminal,
  children,
  ...texts
}: QueueDialogProps<Item>) {
  // Its child elements are addressed by index in items. A card that rendered nothing, or an extra
  // element between the cards, would make the scrolling below hit the wrong entry.
  const listRef = useRef<HTMLDivElement>(null);
  // Is -1 when every entry has ended; the first unpaid entry is then looked for instead.
  const firstOpen = items.findIndex(({ status }) => !isTerminalStatus(status));
  /** The list begins with what has ended: the first open or else unpaid entry comes into view, and later the first new one. */
  const firstNew = useRef(firstOpen < 0 ? items.findIndex(isUnpaid) : firstOpen);
  // A layout effect, so that the list is already scrolled when it is first painted. It depends on
  // the length alone: a status change or an edit must not move the list under the user's hands.
  useLayoutEffect(() => {
    // Does nothing when there is no such child: for index -1, for an empty queue without a list
    // element, and after a removal.
    listRef.current?.children[firstNew.current]?.scrollIntoView();
    // The present length is the index that the next appended entry will get. With 5 entries of
    // which the one at index 3 is the first open, the dialog opens at index 3 and stores 5; when
    // two more are added, the length becomes 7 and index 5, the first new one, comes into view.
    firstNew.current = items.length;
  }, [items.length]);
  // An effect event sees the latest onTyping without being a dependency. The cleanup below can
  // therefore run on unmount alone, and not each time the parent passes a new function.
  const stopTyping = useEffectEvent(() => onTyping?.(null));
  useEffect(() => () => stopTyping(), []); // a field that goes with the dialog doesn't tell
  // A draft that is open for editing on the page is neither startable nor incomplete. With 5
  // drafts, one of them being edited and one without a prompt, this gives 4 drafts, 1 incomplete
  // and 3 startable.
  const drafts = items.filter((item) => item.status === 'draft' && !isEdited(item));
  const incompleteCount = drafts.filter(validateItem).length;
  const startableCount = drafts.length - incompleteCount;
  const unpaidItems = items.filter(isUnpaid);
  // The total shown on the retry button, so the user sees the price of all unpaid entries before
  // ordering them again.
  const unpaidPrice = unpaidItems.reduce((sum, item) => sum + readItemPrice(item), 0);
  const shownItems = items.map((item) => {
    const status = shownStatus(item, jobs, obstacle);
    // There is no separate count for waiting entries, so they are added to the queued ones: 2
    // queued and 1 waiting are shown as 3 queued.
    return { status: status === 'waiting' ? 'queued' : status };
  });
  // Counts what is shown, not what is stored, so that the figures agree with the statuses on the
  // cards.
  const counts = countItems(shownItems);
  const shownStatuses = rareStatuses.filter((status) => counts[status] > 0);
  // The notice takes the place of the three-step hint only if an obstacle exists and something is
  // queued or running. With drafts alone nothing is held up yet, and the hint stays.
  const head = (
    <>
      <div className={classNames('quiet', styles.state)}>
        <ul className={styles.counts} aria-live="polite">
          <li>
            <strong>{counts.total}</strong> 全部
          </li>
          <li>
            <strong>{counts.draft}</strong> 草稿
          </li>
          {(['queued', 'running', 'completed', ...shownStatuses] as const).map((status) => (
            <li key={status} className={classNames(status === 'failed' && styles.danger)}>
              <strong>{counts[status]}</strong> {queueStatusLabel(status)}
            </li>
          ))}
        </ul>
        {obstacle && counts.queued + counts.running > 0 ? (
          <WaitingNotice obstacle={obstacle} />
        ) : (
          <span className={styles.steps}>1 添加 · 2 调整 · 3 开始</span>
        )}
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
              className={classNames(choice.card, styles.card)}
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
  // The rest object brings the title, the subtitle, the close label and onClose to the dialog. The
  // button for clearing appears only if more entries have ended than are unpaid: with 3 ended and
  // 2 unpaid it is there, with 2 and 2 it is not. The start button counts only complete drafts and
  // is disabled at 0, while incomplete ones don't block the others.
  return (
    <Dialog
      width="queue"
      {...texts}
      eyebrow="当前会话队列"
      head={head}
      className={styles.dialog}
      note={
        <>
          {shownItems.filter(({ status }) => isTerminalStatus(status)).length > unpaidItems.length && (
            <Button variant="plain" onClick={onClearTerminal}>
              清理已结束记录
            </Button>
          )}
          <span>{incompleteCount > 0 ? notes.incomplete(incompleteCount) : notes.complete}</span>
        </>
      }
      buttons={
        <>
          {unpaidItems.length > 0 && (
            <Button size="large" onClick={onRetryUnpaid}>
              重试未扣费的 {unpaidItems.length} 项（{formatCredits(unpaidPrice)}）
            </Button>
          )}
          <Button size="large" variant="primary" disabled={startableCount === 0} onClick={onStartDrafts}>
            开始 {startableCount} 项
          </Button>
        </>
      }
    >
      {children.length > 0 ? (
        <div ref={listRef} className={styles.list}>
          {children}
        </div>
      ) : (
        <EmptyState {...empty} className={styles.empty} />
      )}
    </Dialog>
  );
}
