/*
 * Draws the confirmation for a deletion and collects two answers: how far it reaches, and whether
 * the target also leaves the recycle bin for good. The target decides which choices appear, and
 * describeDeletion supplies most of their words. Scope and tick are local state and go to
 * onConfirm together.
 */
import { TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { CheckBox } from '../ui/CheckBox.tsx';
import { ChoiceCard } from '../ui/ChoiceCard.tsx';
import { Dialog } from '../ui/Dialog.tsx';
import { moveFocus } from '../ui/moveFocus.ts';
import styles from './DeleteResultDialog.module.css';
import { describeDeletion } from './describeDeletion.ts';
import type { DeleteResultChoice, DeleteResultTarget } from './dialogRequests.ts';

interface DeleteResultDialogProps {
  target: DeleteResultTarget;
  onCancel: () => void;
  /** Reports its failures itself; the dialog then stays for another try. */
  onConfirm: (choice: DeleteResultChoice) => Promise<void>;
}

/** Asks how far the deletion of a result, a job or a selection reaches. Give it a `key` for each target. */
export function DeleteResultDialog({ target, onCancel, onConfirm }: DeleteResultDialogProps) {
  // The target is read for this only at the first drawing; an instance kept for another target
  // would still hold the old scope.
  const [scope, setScope] = useState<DeleteResultChoice['scope']>(target.historyOnly ? 'history' : 'current');
  const [isPurgeTicked, setIsPurgeTicked] = useState(false);
  const [isBusy, setIsBusy] = useState(false);
  const { mediaType, wholeJob, historyOnly, permanentOnly } = target;
  const texts = describeDeletion(target);
  // A selection counts as having history even without a job id.
  const hasHistory = Boolean(target.jobId || target.batchCount);
  // A single video never gets the tick box, but a whole video job does.
  const canPurge = scope === 'history' && hasHistory && !permanentOnly && (mediaType === 'image' || Boolean(wholeJob));
  // Joined with canPurge, so that a tick counts only while its box is on show.
  const purgeFromRecycleBin = canPurge && isPurgeTicked;

  const choose = (next: DeleteResultChoice['scope']) => {
    // Keeps the choice on the screen equal to the one already handed to onConfirm.
    if (isBusy) return;
    setScope(next);
    // Otherwise a trip to the narrow scope and back would bring the irreversible choice along
    // unasked.
    if (next === 'current') setIsPurgeTicked(false);
  };
  const confirm = async () => {
    setIsBusy(true);
    // Without the catch, a rejection would skip the next line and leave the dialog busy for good.
    await onConfirm({ scope, purgeFromRecycleBin }).catch(() => undefined);
    setIsBusy(false);
  };
  // In the history scope the label is 永久删除 with the box ticked and 移入回收站 without; the current
  // scope gives 确认删除, unless the target is permanentOnly.
  const confirmLabel =
    permanentOnly || purgeFromRecycleBin ? '永久删除' : scope === 'history' ? '移入回收站' : '确认删除';

  return (
    <Dialog
      width="deletion"
      label="删除结果确认"
      cautionIcon={TriangleAlert}
      title={texts.heading}
      subtitle={target.title}
      isBusy={isBusy}
      onClose={onCancel}
      decision={{
        label: confirmLabel,
        isDangerous: true,
        isBlocked: scope === 'history' && !hasHistory,
        // The promise can be dropped, since confirm catches the rejection of onConfirm itself.
        onTake: () => void confirm(),
      }}
    >
      {(!historyOnly || permanentOnly) && (
        <div className={styles.intro}>
          {target.detail && <p>{target.detail}</p>}
          <p>{permanentOnly ? '确认永久删除：' : '请选择删除范围：'}</p>
        </div>
      )}
      <div
        role="radiogroup"
        aria-label="删除范围"
        tabIndex={-1}
        className={styles.scopes}
        onKeyDown={(event) => moveFocus(event, '[role=radio]', 'vertical')}
      >
        {!historyOnly && !permanentOnly && (
          <ChoiceCard
            kind="radio"
            name="仅从当前结果移除"
            hint={texts.currentHint}
            isChosen={scope === 'current'}
            onClick={() => choose('current')}
          />
        )}
        <ChoiceCard
          kind="radio"
          name={texts.historyName}
          hint={
            hasHistory ? (
              <>
                <span className={styles.line}>{texts.historyHint}</span>
                {!permanentOnly && <span className={styles.line}>{texts.note}</span>}
              </>
            ) : (
              '当前结果没有关联的历史作品记录。'
            )
          }
          isChosen={scope === 'history'}
          isUnavailable={!hasHistory}
          onClick={() => choose('history')}
        />
      </div>
      {canPurge && (
        <div className={styles.purge}>
          <CheckBox checked={isPurgeTicked} disabled={isBusy} onChange={setIsPurgeTicked}>
            {texts.purgeLabel}
          </CheckBox>
          <p className="faint">默认不选。勾选后会清理关联记录、图库/画布引用及受控本地文件，无法恢复。</p>
        </div>
      )}
    </Dialog>
  );
}
