/*
 * Shows a confirmation request as an alert dialog with a cancel button, a confirm button and, if
 * asked for, an alternative. Confirming or taking the alternative locks the buttons until the
 * action ends; success settles the request by its id, failure leaves the question open with the
 * reason. Cancelling settles it in any case.
 */
import { TriangleAlert } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { Button } from '../ui/Button.tsx';
import { Dialog } from '../ui/Dialog.tsx';
import styles from './AppConfirmationDialog.module.css';
import type { AppConfirmationRequest } from '../works/dialogRequests.ts';
import { errorMessage } from '../utils/errorMessage.ts';
import { uiTexts } from '../ui/uiTexts.ts';

interface AppConfirmationDialogProps {
  request: AppConfirmationRequest & { id: number };
  onSettled: (id: number) => void;
}

/** Asks one question at a time. It stays, with the reason, when the confirmed action fails. */
export function AppConfirmationDialog(props: AppConfirmationDialogProps) {
  // The key gives each request a fresh Question, so the error or busy state of one never shows in
  // the next.
  return <Question key={props.request.id} {...props} />;
}

function Question({ request, onSettled }: AppConfirmationDialogProps) {
  const { id, title, message, detailLines = [], cancelLabel, alternateLabel, confirmLabel, tone } = request;
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState('');
  // The cancel button also serves as proof that the question is really on screen.
  const safeButton = useRef<HTMLButtonElement>(null);
  // Refs are set before effects run, so `onShown` hears true only if the button is in the
  // document. It hears false when the question goes away or the request object is replaced.
  useEffect(() => {
    request.onShown?.(safeButton.current?.isConnected === true);
    return () => request.onShown?.(false);
  }, [request]);

  // Shared by confirm and alternative. The await also covers plain functions, so a synchronous
  // throw and a rejected promise end in the same catch.
  const run = async (action: () => Promise<void> | void) => {
    setIsBusy(true);
    setError('');
    try {
      await action();
      // The busy state is left on after success, so the buttons stay locked until the owner takes
      // the question away.
      onSettled(id);
    } catch (failure) {
      setError(errorMessage(failure, '操作未完成，请稍后重试。'));
      setIsBusy(false);
    }
  };
  const cancel = async () => {
    try {
      await request.onCancel?.();
    } catch {
      // The question is over all the same.
    }
    // Stands after the try, so a failing `onCancel` can't hold the question open. It still waits
    // for `onCancel` to finish.
    onSettled(id);
  };

  return (
    <Dialog
      width="alert"
      role="alertdialog"
      cautionIcon={TriangleAlert}
      title={title}
      subtitle={message}
      isBusy={isBusy}
      onClose={() => void cancel()}
      buttons={
        <>
          <Button ref={safeButton} size="large" data-safe disabled={isBusy} onClick={() => void cancel()}>
            {cancelLabel ?? uiTexts.cancel}
          </Button>
          {alternateLabel && request.onAlternate && (
            <Button size="large" disabled={isBusy} onClick={() => void run(() => request.onAlternate?.())}>
              {alternateLabel}
            </Button>
          )}
          <Button
            size="large"
            variant={tone === 'danger' ? 'danger' : 'primary'}
            isBusy={isBusy}
            disabled={isBusy}
            onClick={() => void run(() => request.onConfirm())}
          >
            {confirmLabel}
          </Button>
        </>
      }
    >
      {detailLines.map((line) => (
        <p key={line} className="faint">
          {line}
        </p>
      ))}
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
    </Dialog>
  );
}
