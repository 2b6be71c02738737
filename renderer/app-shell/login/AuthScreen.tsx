/*
 * Shows the form for signing in and signing up, with a mascot that reacts to focus, typing and the
 * outcome. Saved credentials are filled in when they arrive, provided the form is still untouched.
 * A submission runs in a fixed order: authenticate, start saving the account, show the success for
 * a moment, then hand the session to onAuthenticated. A failure in authenticating or in the
 * handover shows its message and opens the form again. The state of the mascot is derived at each
 * render from the last reaction, the keystrokes and the focused field.
 */
import { Aperture, Eye, EyeOff, LogIn, ShieldCheck, UserPlus, Workflow } from 'lucide-react';
import { type SubmitEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import type { SavedAuthCredentials, SessionSummary } from '../../../shared/records/account.ts';
import { appAvatarImageUrl } from '../../assets/pictures.ts';
import { Button } from '../../ui/Button.tsx';
import { CheckBox } from '../../ui/CheckBox.tsx';
import { Field } from '../../ui/Field.tsx';
import { IconButton } from '../../ui/IconButton.tsx';
import { Tabs } from '../../ui/Tabs.tsx';
import { errorMessage } from '../../utils/errorMessage.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import styles from './AuthScreen.module.css';
import { LoginMascot, type MascotState } from './LoginMascot.tsx';
import { StudioShowcase } from './StudioShowcase.tsx';

type AuthMode = 'login' | 'signup';

/**
 * Chosen by the mode at each render. passwordAutoComplete tells a password manager whether to
 * offer a stored password or a new one.
 */
const modeTexts = {
  login: {
    title: '欢迎回来',
    subtitle: '继续创建专业商拍作品。',
    name: uiTexts.loginAccount,
    namePlaceholder: '输入账号 ID 或账号名',
    submit: uiTexts.login,
    icon: LogIn,
    passwordAutoComplete: 'current-password',
  },
  signup: {
    title: '创建新账号',
    subtitle: '创建云端账号后即可继续使用商拍工作台。',
    name: uiTexts.displayName,
    namePlaceholder: '输入账号名',
    submit: uiTexts.signUp,
    icon: UserPlus,
    passwordAutoComplete: 'new-password',
  },
};

/**
 * Milliseconds after the last keystroke until the mascot no longer counts the user as typing.
 */
const typingTime = 420;
/**
 * How long the success is shown before onAuthenticated is called.
 */
const successTime = 950;
/**
 * How long the mascot shows an error; the message itself stays until the next submission.
 */
const errorTime = 1500;

interface AuthScreenProps {
  /**
   * A rejection carries the text for the user, which is shown below the button.
   */
  onAuthenticate: (mode: AuthMode, username: string, password: string) => Promise<SessionSummary>;
  onAuthenticated: (session: SessionSummary) => Promise<void>;
  /**
   * A caller that passes its own must keep the same object between renders, because a new one
   * makes the effect read the saved credentials again.
   */
  bridge?: Pick<LensmoraApi, 'getSavedAuthCredentials' | 'saveAuthCredentials' | 'clearSavedAuthCredentials'>;
}

/** Signs a user in, or makes an account. It checks nothing itself: the backend's refusal is what it shows. */
export function AuthScreen({ onAuthenticate, onAuthenticated, bridge = window.lensmora }: AuthScreenProps) {
  const [mode, setMode] = useState<AuthMode>('login');
  const [username, setUsername] = useState('');
  const [password, setPassword] = useState('');
  const [remembersPassword, setRemembersPassword] = useState(false);
  const [isPasswordVisible, setIsPasswordVisible] = useState(false);
  const [message, setMessage] = useState('');
  const [isSubmitting, setIsSubmitting] = useState(false);
  // The values are names of mascot states, so the focused field can be handed to the mascot as it
  // is.
  const [focusedField, setFocusedField] = useState<'focusUsername' | 'focusPassword' | null>(null);
  /** Counts the keystrokes of the word that is being typed. */
  const [keystrokes, setKeystrokes] = useState(0);
  /** What the robot makes of the last submission. */
  const [reaction, setReaction] = useState<'loading' | 'success' | 'error' | null>(null);
  const isSubmittingRef = useRef(false);
  const texts = modeTexts[mode];

  // As an effect event it sees the mode and the texts as they are when the credentials arrive, not
  // as they were when the effect began to wait.
  const fillIn = useEffectEvent((saved: SavedAuthCredentials) => {
    if (mode !== 'login' || username || password) return; // the keychain took its time, and the user has begun
    // The new values must be in the DOM before the selection below, so they are rendered at once
    // instead of with the next batch.
    flushSync(() => {
      setUsername(saved.username);
      // Missing when only the account was kept, which is what rememberAccount does while the box
      // is not ticked.
      setPassword(saved.password ?? '');
      setRemembersPassword(saved.rememberPassword);
    });
    // Whoever begins to type in this moment replaces the text, and writes nothing behind it.
    if (document.activeElement instanceof HTMLInputElement) document.activeElement.select();
  });
  useEffect(() => {
    // An answer that comes after the screen has gone, or for a bridge since replaced, is ignored.
    let isGone = false;
    bridge.getSavedAuthCredentials().then(
      (saved) => saved && !isGone && fillIn(saved),
      () => undefined,
    );
    return () => {
      isGone = true;
    };
  }, [bridge]);

  // Each keystroke changes the count and so restarts the timer. A plain flag would already be true
  // at the second keystroke, the effect would not run again, and the typing would end 420 ms after
  // the first.
  useEffect(() => {
    if (keystrokes === 0) return;
    const timer = setTimeout(() => setKeystrokes(0), typingTime);
    return () => clearTimeout(timer);
  }, [keystrokes]);

  // Only an error wears off by itself; loading and success stay until another reaction replaces
  // them. A new submission within the 1500 ms cancels the timer in the cleanup, so it cannot wipe
  // out the loading state.
  useEffect(() => {
    if (reaction !== 'error') return;
    const timer = setTimeout(() => setReaction(null), errorTime);
    return () => clearTimeout(timer);
  }, [reaction]);

  // Keeps the account id from the session rather than the typed text, which at sign-up is a
  // display name. Without the tick the password is left out, and if the name was blank as well,
  // what was saved before is cleared.
  const rememberAccount = async ({ accountId }: SessionSummary) => {
    if (remembersPassword) {
      await bridge.saveAuthCredentials({ username: accountId, password, rememberPassword: true });
    } else if (username.trim()) {
      await bridge.saveAuthCredentials({ username: accountId, rememberPassword: false });
    } else {
      await bridge.clearSavedAuthCredentials();
    }
  };

  const submit = async () => {
    // The state would let the second of two quick presses through.
    if (isSubmittingRef.current) return;
    isSubmittingRef.current = true;
    setIsSubmitting(true);
    setMessage('');
    setReaction('loading');
    try {
      const session = await onAuthenticate(mode, username, password);
      // A locked keychain must not keep anybody out who has signed in.
      rememberAccount(session).catch((error: unknown) => setMessage(errorMessage(error, uiTexts.generationFailed)));
      setReaction('success');
      // The form stays locked during this pause, as isSubmitting is still true.
      await new Promise((resolve) => setTimeout(resolve, successTime));
      await onAuthenticated(session);
    } catch (error) {
      // A refusal by onAuthenticated ends here too, even though the success has been shown by
      // then.
      setMessage(errorMessage(error, uiTexts.generationFailed));
      setReaction('error');
      setIsSubmitting(false);
      // The lock is released only after a failure. After a success it stays closed, so the form
      // cannot be sent again while the screen is still there.
      isSubmittingRef.current = false;
    }
  };

  // Typing a password does not count, so the mascot keeps its focusPassword state for as long as
  // that field has the focus.
  const isTyping = keystrokes > 0 && focusedField !== 'focusPassword';
  // The reaction to a submission comes first, then typing, then the focused field. Without a
  // reaction, three quick keystrokes in the name field give typing, and the same three in the
  // password field give focusPassword.
  const mascotState: MascotState = reaction ?? (isTyping ? 'typing' : (focusedField ?? 'idle'));

  // Both modes share one form and the same two fields, so a change of tab replaces the words and
  // keeps what has been typed.
  return (
    <main className={styles.screen}>
      <StudioShowcase />
      <form
        className={styles.form}
        onSubmit={(event: SubmitEvent) => {
          // The browser's own submission would load the page anew and lose the state.
          event.preventDefault();
          void submit();
        }}
      >
        <header className={styles.header}>
          <div className={styles.brand}>
            <img src={appAvatarImageUrl} alt="" className={styles.avatar} />
            <div>
              <strong className={styles.product}>Tovira</strong>
              <p className="quiet">{uiTexts.tagline}</p>
            </div>
          </div>
          <p className="eyebrow">{uiTexts.accountLogin}</p>
          <h1 className={styles.title}>{texts.title}</h1>
          <p className="muted">{texts.subtitle}</p>
          <div className={styles.mascot}>
            <LoginMascot state={mascotState} />
          </div>
        </header>

        <Tabs
          look="segments"
          label={uiTexts.accountLogin}
          className={styles.modes}
          value={mode}
          onChange={setMode}
          tabs={[
            { id: 'login', label: uiTexts.login },
            { id: 'signup', label: uiTexts.signUp },
          ]}
        />
        <Field
          className={styles.name}
          size="tall"
          label={texts.name}
          placeholder={texts.namePlaceholder}
          autoComplete="username"
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- signing in is all there is to do here
          autoFocus
          value={username}
          onChange={(event) => {
            setUsername(event.currentTarget.value);
            setKeystrokes((count) => count + 1);
          }}
          onFocus={() => setFocusedField('focusUsername')}
          onBlur={() => setFocusedField(null)}
        />
        <Field
          className={styles.password}
          size="tall"
          label={uiTexts.password}
          placeholder="输入密码"
          type={isPasswordVisible ? 'text' : 'password'}
          autoComplete={texts.passwordAutoComplete}
          value={password}
          onChange={(event) => {
            setPassword(event.currentTarget.value);
            setKeystrokes((count) => count + 1);
          }}
          onFocus={() => setFocusedField('focusPassword')}
          onBlur={() => setFocusedField(null)}
          action={
            <IconButton
              icon={isPasswordVisible ? EyeOff : Eye}
              label={isPasswordVisible ? '隐藏密码' : '显示密码'}
              size="small"
              iconSize={18}
              className={styles.reveal}
              onClick={() => setIsPasswordVisible(!isPasswordVisible)}
            />
          }
        />
        <CheckBox className={styles.remember} checked={remembersPassword} onChange={setRemembersPassword}>
          保留密码，下次自动填入
        </CheckBox>
        <Button
          type="submit"
          variant="primary"
          size="tall"
          icon={texts.icon}
          isBusy={isSubmitting}
          disabled={isSubmitting}
          className={styles.submit}
        >
          {texts.submit}
        </Button>
        <p role="alert" className={styles.message}>
          {message}
        </p>

        <ul className={styles.promises} aria-hidden>
          <li>
            <Aperture size={14} /> 专业商拍质量
          </li>
          <li>
            <Workflow size={14} /> AI 增强工作流
          </li>
          <li>
            <ShieldCheck size={14} /> 云端账号安全
          </li>
        </ul>
        <footer className={styles.footer}>
          <span>Tovira</span>
          <span>Secure cloud workspace</span>
        </footer>
      </form>
    </main>
  );
}
