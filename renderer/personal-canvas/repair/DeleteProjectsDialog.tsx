/*
 * Asks before projects are deleted, then runs the deletion that the caller passes in. The wording
 * depends on the title alone, not on the number of ids. While onDelete runs the dialog is busy; a
 * success is reported through onDeleted, and a failure stays in the dialog as a message, from
 * where the user can try again.
 */
import { TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { errorMessage } from '../../utils/errorMessage.ts';
import { Dialog } from '../../ui/Dialog.tsx';

interface DeleteProjectsDialogProps {
  ids: readonly string[];
  /** Of a single project; without one it is a selection. */
  title?: string;
  onDelete: (ids: readonly string[]) => Promise<void>;
  onClose: () => void;
  onDeleted: () => void;
}

export function DeleteProjectsDialog({ ids, title, onDelete, onClose, onDeleted }: DeleteProjectsDialogProps) {
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState('');
  const texts = title
    ? {
        label: '删除修图项目',
        heading: `删除“${title}”？`,
        detail: '项目、最新版本和该项目的修复资产会被删除。原始生成图片和图库图片不会受影响。',
        confirm: '删除项目',
        failure: '删除修图项目失败，请重试。',
      }
    : {
        label: '批量删除修图项目',
        heading: `删除选中的 ${ids.length} 个项目？`,
        detail: '这些项目、各自的最新版本和修复资产都会被删除；原始生成图片与图库图片不受影响。',
        confirm: '确认删除',
        failure: '批量删除修图项目失败，请重试。',
      };
  const remove = async (): Promise<void> => {
    setIsBusy(true);
    // The message of a former try would otherwise stay on screen during the new one.
    setError('');
    try {
      await onDelete(ids);
      // The dialog is still busy here, since the parent takes it away in this call; only a failure
      // makes it usable again.
      onDeleted();
    } catch (failure) {
      setError(errorMessage(failure, texts.failure));
      setIsBusy(false);
    }
  };
  return (
    <Dialog
      width="alert"
      label={texts.label}
      cautionIcon={TriangleAlert}
      title={texts.heading}
      subtitle={texts.detail}
      isBusy={isBusy}
      closesOutside
      onClose={onClose}
      decision={{ label: texts.confirm, isDangerous: true, onTake: () => void remove() }}
    >
      {error && (
        <p role="alert" className="quiet danger">
          {error}
        </p>
      )}
    </Dialog>
  );
}
