import { RotateCcw, ShieldCheck } from 'lucide-react';
import { Dialog } from '../ui/Dialog.tsx';
import styles from './SettingsQuestion.module.css';

interface SettingsQuestionProps {
  title: string;
  description: string;
  /** What stays as it is. */
  note: string;
  confirmLabel: string;
  isDangerous?: boolean;
  isBusy?: boolean;
  /** Why it could not be done; the question stays open. */
  failure?: string | undefined;
  onConfirm: () => void;
  onClose: () => void;
}

/** Asked before the settings undo or remove something. */
export function SettingsQuestion(props: SettingsQuestionProps) {
  const { title, description, note, confirmLabel, isDangerous, isBusy = false, failure, onConfirm, onClose } = props;
  return (
    <Dialog
      width="alert"
      role="alertdialog"
      cautionIcon={RotateCcw}
      title={title}
      isBusy={isBusy}
      closesOutside
      onClose={onClose}
      decision={{ label: confirmLabel, isDangerous, onTake: onConfirm }}
    >
      <p>{description}</p>
      <p className={styles.note}>
        <ShieldCheck size={14} aria-hidden />
        {note}
      </p>
      {failure && (
        <p role="alert" className={styles.failure}>
          {failure}
        </p>
      )}
    </Dialog>
  );
}
