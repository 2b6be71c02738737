/*
 * Puts together the cards for the app's look and hands their changes to the owner of the
 * preferences. Changes from the cards and finished pictures alike pass through `change`, which
 * first abandons an import that the new choice overrides. The imports for avatar and background
 * live here rather than in their cards, so that the reset can reach both. The line of feedback
 * shows this panel's own notices unless `error` comes from outside, which takes precedence.
 */
import { Check, SlidersHorizontal, SunMoon } from 'lucide-react';
import { useState } from 'react';
import { errorMessage } from '../../utils/errorMessage.ts';
import { Button } from '../../ui/Button.tsx';
import { Segments } from '../../ui/Segments.tsx';
import { Tag } from '../../ui/Tag.tsx';
import { AccountIdentityCard } from './AccountIdentityCard.tsx';
import { BackgroundCard } from './BackgroundCard.tsx';
import { LookOptions } from './LookOptions.tsx';
import { PersonalizationCard } from './PersonalizationCard.ts';
import { skinOptions, themeOptions } from './personalizationOptions.ts';
import type { PersonalizationPreferences } from './PersonalizationPreferences.ts';
import styles from './PersonalizationPanel.module.css';
import { SettingsToggle } from '../SettingsCard.tsx';
import cardStyles from '../SettingsCards.module.css';
import { usePictureImport } from './usePictureImport.ts';

type Change = (patch: Partial<PersonalizationPreferences>) => void;

export interface PersonalizationPanelProps {
  preferences: PersonalizationPreferences;
  onChange: Change;
  onReset: () => void;
  /** Why the last change of the look was not kept. */
  error: string;
  accountName?: string | undefined;
  accountId?: string | undefined;
  /** Without it the name can't be changed. */
  onAccountNameSave?: ((name: string) => Promise<void>) | undefined;
  avatarSyncing?: boolean;
  avatarSyncMessage?: string;
  /** Given while the account's avatar may differ from the one shown. */
  onAvatarSync?: (() => void) | undefined;
}

/**
 * Being one shared object, it lets React skip the update when the feedback is already empty.
 */
const noFeedback = { text: '', isError: false };

/** How the app looks. Every change shows and is kept at once. What one account has begun ends with it. */
export const PersonalizationPanel = (props: PersonalizationPanelProps) => (
  <AccountPanel key={props.accountId} {...props} />
);

/**
 * Holds the state apart from the exported component because a key works only from outside: another
 * `accountId` mounts a new panel, with empty feedback and imports of its own.
 */
function AccountPanel(props: PersonalizationPanelProps) {
  const { preferences, onReset, error, avatarSyncing = false } = props;
  const { avatar, avatarImage, background, backgroundImage } = preferences;
  const [feedback, setFeedback] = useState(noFeedback);
  // Shared by both imports, so the line shows the latest failure, until the next change clears it.
  const onFailure = (failure: unknown): void =>
    setFeedback({ text: errorMessage(failure, '图片导入失败，请换一张图片重试。'), isError: true });
  const avatarImport = usePictureImport({
    kind: 'avatar',
    choice: avatar,
    image: avatarImage,
    // `change` is a function declaration and so may be used above its place. Its patch names the
    // avatar and thus abandons this very import too, which has handed over its picture by then.
    onPrepared: (image) => change({ avatar: 'custom', avatarImage: image }),
    onFailure,
  });
  const backgroundImport = usePictureImport({
    kind: 'background',
    choice: background,
    image: backgroundImage,
    onPrepared: (image) => {
      // Has to come before the notice, since `change` clears the feedback and would wipe it out.
      change({ background: 'custom', backgroundImage: image });
      setFeedback({ text: '背景图已应用，可继续调整浓度与模糊。', isError: false });
    },
    onFailure,
  });
  /** What the user chooses now counts more than a picture that is still being prepared. */
  function change(patch: Partial<PersonalizationPreferences>): void {
    // Only a patch that names the avatar or the background ends the import concerned; a new theme
    // or density leaves both running. `none` is a non-empty string, so going back to no background
    // counts as a choice as well.
    if (patch.avatar) avatarImport.abandon();
    if (patch.background) backgroundImport.abandon();
    // Clears only the panel's own notice. An `error` from outside stays until its owner takes it
    // back.
    setFeedback(noFeedback);
    props.onChange(patch);
  }
  // On the account's card `onChange` has to follow the spread props, which carry the owner's
  // callback under the same name. In the other order its choices would bypass `change`, and an
  // import still running could replace a preset just chosen.
  return (
    <>
      <header className={styles.intro}>
        <div>
          <small className="eyebrow">你的专属创作空间</small>
          <h2>让Tovira，更合你的心意</h2>
          <p className="muted">换个头像，选一套颜色，把工作台布置成喜欢的样子。</p>
        </div>
        <Tag tone={error ? 'danger' : 'success'}>
          {!error && <Check size={12} aria-hidden />}
          {error ? '外观保存未完成' : '外观即时生效 · 自动保存'}
        </Tag>
      </header>
      <p role="status" className={styles.feedback} data-failed={error !== '' || feedback.isError || undefined}>
        {error || feedback.text}
      </p>
      <div className={cardStyles.cards}>
        <AccountIdentityCard {...props} pictureImport={avatarImport} onChange={change} />
        <ComfortCard preferences={preferences} onChange={change} />
        <ThemeCard preferences={preferences} onChange={change} />
        <BackgroundCard preferences={preferences} pictureImport={backgroundImport} onChange={change} />
      </div>
      <footer className={styles.reset}>
        <p className="quiet">
          头像同步到账号；主题和背景图仅保存在当前设备。恢复默认外观不会更改账户名称，但会将账号头像恢复为默认头像。
        </p>
        <Button
          disabled={avatarSyncing}
          onClick={() => {
            // The reset doesn't pass through `change`, so it ends both imports itself; a picture
            // finished later could otherwise be laid over the restored look.
            avatarImport.abandon();
            backgroundImport.abandon();
            setFeedback({ text: '已恢复设备外观，头像同步状态见头像卡片。', isError: false });
            onReset();
          }}
        >
          恢复默认外观
        </Button>
      </footer>
    </>
  );
}

/**
 * These two cards handle no pictures, so the preferences and the panel's `change` are all they
 * need.
 */
interface LookCardProps {
  preferences: PersonalizationPreferences;
  onChange: Change;
}

function ThemeCard({ preferences, onChange }: LookCardProps) {
  // Previews of the modes get their look from the stylesheet by `data-look`, whereas each accent
  // brings its colour along in its option, so a further skin needs no style for its swatch.
  return (
    <PersonalizationCard icon={SunMoon} title="主题与皮肤" description="从白天到夜晚，找到舒服的界面颜色。">
      <LookOptions
        label="外观模式"
        value={preferences.theme}
        options={themeOptions.map((option) => ({
          ...option,
          preview: <span className={styles.page} data-look={option.value} />,
        }))}
        onChange={(theme) => onChange({ theme })}
      />
      <div className={styles.heading}>
        <h3>点缀色</h3>
        <small>按钮、选中项与强调色</small>
      </div>
      <div role="group" aria-label="皮肤点缀色" className={styles.skins}>
        {skinOptions.map(({ value, label, color }) => {
          // Decides both the pressed state and the tick; the tick is hidden from screen readers,
          // as `aria-pressed` already tells them.
          const isChosen = value === preferences.skin;
          return (
            <button key={value} type="button" aria-pressed={isChosen} onClick={() => onChange({ skin: value })}>
              <span className={styles.swatch} style={{ background: color }}>
                {isChosen && <Check size={12} aria-hidden />}
              </span>
              {label}
            </button>
          );
        })}
      </div>
    </PersonalizationCard>
  );
}

/**
 * Each control sends a patch with its one field, so setting the density leaves corners and motion
 * as they are, and none of the three disturbs a picture that is being prepared.
 */
function ComfortCard({ preferences, onChange }: LookCardProps) {
  return (
    <PersonalizationCard
      icon={SlidersHorizontal}
      title="显示与体验"
      description="调节留白、圆角与动效，让长时间创作更自在。"
    >
      <div className={styles.choice}>
        <div>
          界面密度<p className="quiet">调整导航与设置区域的间距</p>
        </div>
        <Segments
          label="界面密度"
          value={preferences.density}
          options={[
            { value: 'comfortable', label: '舒适' },
            { value: 'compact', label: '紧凑' },
          ]}
          onChange={(density) => onChange({ density })}
        />
      </div>
      <div className={styles.choice}>
        <div>
          界面圆角<p className="quiet">切换卡片和控件的轮廓</p>
        </div>
        <Segments
          label="界面圆角"
          value={preferences.corners}
          options={[
            { value: 'rounded', label: '圆润' },
            { value: 'soft', label: '简洁' },
          ]}
          onChange={(corners) => onChange({ corners })}
        />
      </div>
      <SettingsToggle
        label="减少动态效果"
        description="减少界面过渡；系统要求减少动态时也会自动生效。"
        checked={preferences.reduceMotion}
        onChange={(reduceMotion) => onChange({ reduceMotion })}
      />
    </PersonalizationCard>
  );
}
