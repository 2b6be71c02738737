/*
 * Collects a message and an optional way to reach the sender, checks both on each render and hands
 * them trimmed to `onSubmit`. The button and the form's submit event both end in `send`, which
 * therefore checks again by itself. A failed sending shows its error and leaves the fields as they
 * were, ready for another try.
 */
import { SendHorizontal } from 'lucide-react';
import { useId, useState } from 'react';
import type { FeedbackSubmission } from '../../shared/records/account.ts';
import { errorMessage } from '../utils/errorMessage.ts';
import { uiTexts } from '../ui/uiTexts.ts';
import { Button } from '../ui/Button.tsx';
import { classNames } from '../ui/classNames.ts';
import { Dialog } from '../ui/Dialog.tsx';
import { Field } from '../ui/Field.tsx';
import { TextArea } from '../ui/TextArea.tsx';
import styles from './FeedbackDialog.module.css';

/**
 * The texts of `problem` repeat both limits as plain numbers, so a change here needs one there
 * too.
 */
const maxMessageLength = 2000;
const maxContactLength = 120;

interface FeedbackDialogProps {
  onClose: () => void;
  /** Resolves when the message is sent; the one who shows the dialog closes it then. */
  onSubmit: (feedback: FeedbackSubmission) => Promise<void>;
}

/** A message to the vendor. What was written stays until it is sent. */
export function FeedbackDialog({ onClose, onSubmit }: FeedbackDialogProps) {
  const [message, setMessage] = useState('');
  const [contact, setContact] = useState('');
  const [error, setError] = useState('');
  const [isSending, setSending] = useState(false);
  const messageId = useId();
  // Counts UTF-16 units before trimming, so spaces at the ends count and many emoji count as two.
  const isTooLong = message.length > maxMessageLength;
  // The first failing check wins: a message of blanks with a contact of 130 characters asks for
  // the message only. An empty string means that it can be sent.
  const problem =
    (!message.trim() && '请填写反馈内容。') ||
    (isTooLong && '反馈内容不能超过 2000 字。') ||
    (contact.length > maxContactLength && '联系方式不能超过 120 字。') ||
    '';

  const send = async (): Promise<void> => {
    // Also clears the error of an earlier try, as `problem` is empty when all is well.
    setError(problem);
    // Enter gets here even while the button is disabled.
    if (problem || isSending) return;
    setSending(true);
    try {
      // A blank contact leaves the key out altogether, because spreading an empty string adds
      // nothing.
      await onSubmit({ message: message.trim(), ...(contact.trim() && { contact: contact.trim() }) });
    } catch (failure) {
      setError(errorMessage(failure, '反馈发送失败，请稍后再试。'));
      // Reset only after a failure. After a success the dialog stays busy until its owner removes
      // it, so the same message cannot go out twice.
      setSending(false);
    }
  };
  return (
    <Dialog
      width="feedback"
      title="意见反馈"
      subtitle="告诉我们遇到的问题或希望改进的地方。"
      isBusy={isSending}
      ignoresEscape
      onClose={onClose}
      buttons={
        <>
          <Button size="large" disabled={isSending} onClick={onClose}>
            {uiTexts.cancel}
          </Button>
          <Button
            size="large"
            variant="primary"
            icon={SendHorizontal}
            isBusy={isSending}
            disabled={isSending || problem !== ''}
            onClick={() => void send()}
          >
            发送反馈
          </Button>
        </>
      }
    >
      {/* Without a button of its own it is submitted by Enter in the contact field, also while nothing can be sent. */}
      <form
        className={styles.form}
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and load the page anew.
          event.preventDefault();
          void send();
        }}
      >
        <label htmlFor={messageId}>反馈内容</label>
        <TextArea
          id={messageId}
          data-safe
          className={styles.message}
          value={message}
          maxLength={maxMessageLength}
          counter={
            <span className={classNames(isTooLong && 'danger')}>
              {message.length}/{maxMessageLength}
            </span>
          }
          placeholder="请输入你的意见、问题或建议"
          onChange={(event) => setMessage(event.currentTarget.value)}
        />
        <Field
          label="联系方式（选填）"
          value={contact}
          maxLength={maxContactLength}
          placeholder="邮箱、微信或手机号"
          onChange={(event) => setContact(event.currentTarget.value)}
        />
        {error && (
          <p role="alert" className="danger">
            {error}
          </p>
        )}
      </form>
    </Dialog>
  );
}
