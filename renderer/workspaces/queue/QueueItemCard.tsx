/*
 * Draws one queue entry of either kind: picture, editable prompt, facts, status and the buttons
 * that its state allows. Two statuses meet here: the stored one in item decides whether the entry
 * may be touched, and the shown one decides what the user reads. The card tells its parent when
 * the cursor enters or leaves the prompt, which matters because a queued entry isn't to start
 * while its prompt is being typed. How the entry ended comes from the caller as children, built
 * with the two small components at the end.
 */
import { CircleCheck, CircleX, Clock, ImageIcon, type LucideIcon, Trash2, TriangleAlert } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { Button } from '../../ui/Button.tsx';
import { classNames } from '../../ui/classNames.ts';
import fieldStyles from '../../ui/Field.module.css';
import { IconButton } from '../../ui/IconButton.tsx';
import { Picture } from '../../ui/Picture.tsx';
import { Spinner } from '../../ui/Spinner.tsx';
import { Tag } from '../../ui/Tag.tsx';
import { isEdited, queueStatusLabel, type ShownStatus } from '../../works/generationQueue.ts';
import styles from './QueueItemCard.module.css';
import type { AnyQueueItem } from '../../works/queueRecords.ts';

/**
 * Statuses without an icon here get the clock, except for running, which has a spinner.
 */
const statusIcons: Partial<Record<ShownStatus, LucideIcon>> = {
  completed: CircleCheck,
  partial: TriangleAlert,
  failed: TriangleAlert,
  canceled: CircleX,
};

/**
 * Each callback takes the entry's id, so one set of functions can serve all cards of a queue.
 */
export interface QueueItemActions {
  onEdit: (id: string) => void;
  onRemove: (id: string) => void;
  onRetry: (id: string) => void;
  onPromptChange: (id: string, prompt: string) => void;
  /** Names the entry in whose prompt the cursor is, as long as it is there. */
  onTyping?: (id: string | null) => void;
}

interface QueueItemCardProps extends QueueItemActions {
  item: AnyQueueItem;
  /** What the user reads: an entry whose run was cut off is being made as long as the cloud works on it. */
  status: ShownStatus;
  /** Accessible name. */
  label?: string;
  /** Counted from 1. */
  position: number;
  imageLabel: string;
  /** Stands below the icon where there is no picture. */
  noImageText: string;
  name: string;
  kind: string;
  /**
   * The value comes from the parent, which has to store each change reported by onPromptChange;
   * otherwise the field would jump back to the old text.
   */
  prompt: { label: string; accessibleName?: string; value: string; maxLength: number };
  /**
   * The texts serve as React keys, so they must differ from each other within one card.
   */
  facts: string[];
  /** What keeps a draft from starting. */
  problem: string | null;
  removeLabel: string;
  /** How it ended. */
  children?: ReactNode;
}

/** One entry of a queue dialog, with all that it will run with. */
export function QueueItemCard({
  item,
  status,
  label,
  position,
  imageLabel,
  noImageText,
  name,
  kind,
  prompt,
  facts,
  problem,
  removeLabel,
  onPromptChange,
  onTyping,
  onEdit,
  onRetry,
  onRemove,
  children,
}: QueueItemCardProps) {
  const { id, snapshot } = item;
  const { sourceImage: image } = snapshot;
  // Only for the hint in this card's footer; the parent learns of the cursor through onTyping.
  const [isTyping, setIsTyping] = useState(false);
  // The stored status, unlike the shown one. When it is 'running', the buttons for editing and
  // removing are gone. When only the shown status is 'running' or 'waiting', the card says that
  // the entry goes on by itself, puts this in place of the children, and so hides an earlier error
  // message, but still allows removal.
  const isRunning = item.status === 'running';
  // While the entry is being adjusted on the page, its prompt is locked here and the edit button
  // is hidden, so that the same entry isn't changed in two places.
  const isOpen = isEdited(item);
  // A waiting entry is shown as such and can't be edited here, although the queue dialog counts it
  // as queued.
  const isEditable = !isOpen && (status === 'draft' || status === 'queued');
  const StatusIcon = statusIcons[status] ?? Clock;
  // Other statuses don't mention the problem, as it only keeps a draft from starting. The wording
  // of the message matters too: the prompt field is marked invalid when it contains '提示词', so a
  // validator's message about the prompt has to include that word.
  const shownProblem = status === 'draft' ? problem : null;
  return (
    <article aria-label={label} className={styles.item}>
      <div className={styles.thumbnail}>
        {image?.previewDataUrl ? (
          <Picture src={image.previewDataUrl} alt={imageLabel} fit="cover" loading="lazy" className={styles.picture} />
        ) : (
          <span className={classNames('quiet', styles.noPicture)}>
            <ImageIcon size={20} aria-hidden />
            {noImageText}
          </span>
        )}
        <span className={styles.position}>{position}</span>
      </div>
      <div className={styles.content}>
        <header className={styles.header}>
          <strong title={name} className="one-line">
            {name}
          </strong>
          <Tag tone="line">{kind}</Tag>
          <small className={styles.model}>{snapshot.modelDisplayName}</small>
          <span className={classNames('quiet', styles.status)} data-status={status}>
            {status === 'running' ? <Spinner size={14} /> : <StatusIcon size={14} aria-hidden />}
            {queueStatusLabel(status)}
          </span>
        </header>
        <label className={classNames(styles.prompt, isEditable && fieldStyles.box)}>
          <span className="visually-hidden">{prompt.label}</span>
          <textarea
            aria-label={prompt.accessibleName}
            placeholder={isEditable ? prompt.label : undefined}
            rows={1}
            value={prompt.value}
            maxLength={prompt.maxLength}
            readOnly={!isEditable}
            aria-invalid={problem?.includes('提示词') || undefined}
            onChange={(event) => onPromptChange(id, event.target.value)}
            onFocus={() => {
              // Lets the footer explain why a queued entry doesn't start yet.
              setIsTyping(true);
              onTyping?.(id);
            }}
            onBlur={({ currentTarget, relatedTarget }) => {
              // When the whole window loses focus, the browser fires blur but leaves the field as
              // the active element. Reporting the end of typing here would let a half-written
              // entry start while the user looks something up in another window.
              if (document.activeElement === currentTarget) return; // only the window was left
              // Going from the prompt of entry A to that of entry B clears A's hint here, and B's
              // focus handler then reports B. The parent gets A followed by B, with no null in
              // between.
              setIsTyping(false);
              // The next field speaks for itself, before another entry can begin.
              if (!(relatedTarget instanceof HTMLTextAreaElement)) onTyping?.(null);
            }}
          />
        </label>
        {shownProblem && !isOpen && (
          <p className={styles.problem}>
            <TriangleAlert size={14} aria-hidden />
            {shownProblem}
          </p>
        )}
        {(status === 'running' || status === 'waiting') && !isRunning ? (
          <QueueItemOutcome>
            {status === 'running' ? '这一项仍在进行' : '云端还没有接收这一项，之后会自动继续'}
            ，完成后会自动加入结果区和历史作品；移除它会停止生成。
          </QueueItemOutcome>
        ) : (
          children
        )}
        <footer className={styles.footer}>
          <ul className={styles.facts}>
            {facts.map((fact) => (
              <li key={fact}>{fact}</li>
            ))}
          </ul>
          {isOpen && <small>正在工作台调整，保存后才会开始</small>}
          {isTyping && status === 'queued' && <small>正在输入提示词，离开输入框后才会开始</small>}
          {(status === 'failed' || status === 'canceled') && (
            <Button size="small" variant="tonal" onClick={() => onRetry(id)}>
              原参数重试
            </Button>
          )}
          {!isRunning && !isOpen && (
            <Button size="small" onClick={() => onEdit(id)}>
              打开工作台调整
            </Button>
          )}
          {!isRunning && (
            <IconButton icon={Trash2} size="small" iconSize={16} label={removeLabel} onClick={() => onRemove(id)} />
          )}
        </footer>
      </div>
    </article>
  );
}

/**
 * The alert role makes screen readers announce the failure as soon as it appears. The explanation
 * is left to the caller, since the two queues word it differently.
 */
export function QueueItemFailure({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div role="alert" className={styles.failure}>
      <strong>{title}</strong>
      {children}
    </div>
  );
}

/**
 * Used by the dialogs for results and by the card itself for the notice that an entry is still
 * going on, so both look alike.
 */
export function QueueItemOutcome({ children }: { children: ReactNode }) {
  return <p className={classNames('quiet', styles.outcome)}>{children}</p>;
}
