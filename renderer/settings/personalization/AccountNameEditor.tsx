/*
 * Lets the user edit the account's name and waits until `onSave` has accepted or refused it. The
 * text is brought into its final form by `readAccountName` only on saving, so the field shows what
 * was typed until then. The state `edit` remembers which account name its text started from, and
 * one line of feedback serves progress, success and failure alike.
 */
import { useState } from 'react';
import { conflictMessage } from '../../../shared/toUserFacingErrorMessage.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import { Button } from '../../ui/Button.tsx';
import { Field } from '../../ui/Field.tsx';
import styles from './AccountNameEditor.module.css';

const longestName = 48;
const invalidName = '请输入 1–48 个字符的账户名称，不能包含控制字符。';
const takenName = '这个名称可能已被其他账号使用，请换一个名称。';

/** The name as the account will carry it, or null for one that it can't. */
function readAccountName(entered: string): string | null {
  // oxlint-disable-next-line no-control-regex -- exactly these are refused
  if (/[\u0000-\u001f\u007f]/.test(entered)) return null;
  // Control characters, tabs among them, were refused above, so what merges here are spaces,
  // including the full-width one. ' My  Studio ' becomes 'my studio'.
  const name = entered.trim().replace(/\s+/g, ' ').toLocaleLowerCase('zh-CN');
  // Measured after the tidying, so surplus spaces don't count against the 48. An empty name is
  // falsy and gives null.
  return name && name.length <= longestName ? name : null;
}

interface AccountNameEditorProps {
  accountName: string;
  accountId: string | undefined;
  onSave: (name: string) => Promise<void>;
}

export function AccountNameEditor({ accountName, accountId, onSave }: AccountNameEditorProps) {
  const [edit, setEdit] = useState({ accountName, text: accountName });
  // Setting state while rendering makes React render again at once, and then the names agree, so
  // this doesn't loop. Text not yet saved is dropped when the name changes from outside.
  if (edit.accountName !== accountName) setEdit({ accountName, text: accountName });
  const [feedback, setFeedback] = useState({ text: '', isInvalid: false });
  const [isSaving, setSaving] = useState(false);
  const setText = (text: string): void => setEdit({ accountName, text });
  const isUnchanged = edit.text === accountName;
  /** What it means to change the name is shown to those who do. */
  const hintClass = isUnchanged ? 'visually-hidden' : undefined;

  const save = async (): Promise<void> => {
    if (isSaving) return;
    const name = readAccountName(edit.text);
    if (!name) return setFeedback({ text: invalidName, isInvalid: true });
    // Text that differs from the current name only in capitals or spaces needs no request: 'Studio
    // ' for 'studio' goes straight on to the success below.
    if (name !== accountName) {
      setSaving(true);
      setFeedback({ text: '正在保存账户名称…', isInvalid: false });
      // Both outcomes end as text, empty for success, so nothing is thrown and the form is
      // unlocked either way.
      const failure = await onSave(name).then(
        () => '',
        (error: unknown) => errorMessage(error, '名称保存失败，请稍后重试。'),
      );
      setSaving(false);
      // A name already taken is recognised by the conflict's message and gets a clearer one. The
      // entered text stays for another try.
      if (failure) return setFeedback({ text: failure === conflictMessage ? takenName : failure, isInvalid: true });
    }
    // The field now shows the name in the form in which it was saved.
    setText(name);
    setFeedback({ text: '账户名称已保存。', isInvalid: false });
  };
  return (
    <form
      className={styles.form}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void save();
      }}
    >
      <div className={styles.line}>
        <Field
          label="账户名称"
          note="1–48 个字符"
          maxLength={longestName}
          autoComplete="nickname"
          aria-invalid={feedback.isInvalid || undefined}
          disabled={isSaving}
          value={edit.text}
          onChange={(event) => {
            // The verdict belonged to the former text, so it goes with the first keystroke.
            setText(event.currentTarget.value);
            setFeedback({ text: '', isInvalid: false });
          }}
        />
        <Button type="submit" disabled={isSaving || isUnchanged || !edit.text.trim()}>
          {isSaving ? '保存中…' : '保存名称'}
        </Button>
      </div>
      <p className={hintClass}>
        账户名称和头像同步到账号，账号 ID 不变。保存名称时英文字母转为小写，首尾空格移除，连续空格合并。
      </p>
      {accountId && (
        <p>
          登录账号 ID：<code>{accountId}</code>
          <span className={hintClass}>
            <br />
            改名后仍可使用此 ID 和原密码登录。若登录页还记住旧名称，请替换为此 ID。
          </span>
        </p>
      )}
      <p role="status" data-failed={feedback.isInvalid || undefined}>
        {feedback.text}
      </p>
      {!isUnchanged && !isSaving && (
        <Button
          size="small"
          variant="plain"
          onClick={() => {
            setText(accountName);
            setFeedback({ text: '', isInvalid: false });
          }}
        >
          取消修改
        </Button>
      )}
    </form>
  );
}
