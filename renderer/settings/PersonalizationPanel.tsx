/*
 * Draws the appearance settings: account avatar, comfort, theme and accent colour, and the
 * workspace background. The cards report their changes as patches to one function in Panel, which
 * clears the last message and passes the patch to the avatar sync. The current look comes back
 * through the look prop, so the cards keep only their busy flags. Success and failure texts of the
 * imports meet in a single status line above the cards.
 */
import { Check, Image as ImageIcon, ImagePlus, SlidersHorizontal, SunMoon } from 'lucide-react';
import { useState } from 'react';
import { errorMessage } from '../app-shell/errorMessage.ts';
import { usePageState } from '../app-shell/usePage.ts';
import { Button } from '../ui/Button.tsx';
import { Segments } from '../ui/Segments.tsx';
import { Tag } from '../ui/Tag.tsx';
import { AccountIdentityCard } from './AccountIdentityCard.tsx';
import { LookOptions } from './LookOptions.tsx';
import type { PersonalizationPreferences } from './PersonalizationPreferences.ts';
import { PersonalizationRangeField } from './PersonalizationRangeField.tsx';
import styles from './PersonalizationPanel.module.css';
import { PictureFileButton } from './PictureFileButton.tsx';
import { preparePersonalizationImage } from './preparePersonalizationImage.ts';
import { SettingsCard, SettingsToggle } from './SettingsCard.tsx';
import cardStyles from './SettingsCards.module.css';
import type { useAccountAvatarSync } from './useAccountAvatarSync.ts';
import type { PersonalizationBinding } from './usePersonalizationPreferences.ts';

type AvatarSync = ReturnType<typeof useAccountAvatarSync>;
type Change = (patch: Partial<PersonalizationPreferences>) => void;

/**
 * The value also goes into data-look on the preview, where the stylesheet can pick the picture for
 * it. A new theme therefore needs a style as well as an entry here.
 */
const themes = [
  { value: 'light', label: '浅色', hint: '明亮清爽' },
  { value: 'dark', label: '深色', hint: '沉浸创作' },
  { value: 'system', label: '跟随系统', hint: '自动切换' },
] as const;
/**
 * The colour only paints the swatch on the button. What is stored is the value, so changing a
 * colour here does not change the accent of the app.
 */
const skins = [
  { value: 'amber', label: '暖金', color: '#bd7b3d' },
  { value: 'ocean', label: '海蓝', color: '#367da5' },
  { value: 'forest', label: '松绿', color: '#4b876a' },
  { value: 'violet', label: '鸢紫', color: '#8870b2' },
] as const;

/** How the app looks. Every change shows and is kept at once. */
export function PersonalizationPanel({ look, avatarSync }: { look: PersonalizationBinding; avatarSync: AvatarSync }) {
  // Undefined while nobody is signed in, which serves as a key of its own kind.
  const accountId = usePageState((state) => state.session?.accountId);
  // A new key makes React build the panel afresh when the account changes, so messages, busy flags
  // and half-edited fields of one account do not carry over to the next.
  return <Panel key={accountId} look={look} avatarSync={avatarSync} />;
}

function Panel({ look, avatarSync }: { look: PersonalizationBinding; avatarSync: AvatarSync }) {
  // An error from the look takes precedence over the feedback in the status line, and it also
  // turns the tag in the header from saved to not finished.
  const { preferences, error } = look;
  const [feedback, setFeedback] = useState({ text: '', isError: false });
  // Each patch goes through the avatar sync, also one that only concerns the theme or the
  // background. The old message is cleared first, so that it does not seem to belong to the new
  // change.
  const change: Change = (patch) => {
    setFeedback({ text: '', isError: false });
    avatarSync.update(patch);
  };
  // Shared by the avatar and the background import. The Chinese text is the fallback that
  // errorMessage gets along with the failure.
  const fail = (failure: unknown): void =>
    setFeedback({ text: errorMessage(failure, '图片导入失败，请换一张图片重试。'), isError: true });
  return (
    <>
      <header className={styles.intro}>
        <div>
          <small>你的专属创作空间</small>
          <h2>让Tovira，更合你的心意</h2>
          <p>换个头像，选一套颜色，把工作台布置成喜欢的样子。</p>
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
        <AccountIdentityCard preferences={preferences} avatarSync={avatarSync} onChange={change} onFailure={fail} />
        <ComfortCard preferences={preferences} onChange={change} />
        <ThemeCard preferences={preferences} onChange={change} />
        <BackgroundCard
          preferences={preferences}
          onChange={change}
          onImported={() => setFeedback({ text: '背景图已应用，可继续调整浓度与模糊。', isError: false })}
          onFailure={fail}
        />
      </div>
      <footer className={styles.reset}>
        <p>
          头像同步到账号；主题和背景图仅保存在当前设备。恢复默认外观不会更改账户名称，但会将账号头像恢复为默认头像。
        </p>
        <Button
          disabled={avatarSync.syncing}
          onClick={() => {
            // The reset does not pass through change, so it sets its own message. That message
            // speaks only for the look of this device and points to the avatar card for the
            // account side, whose sync has its own status.
            setFeedback({ text: '已恢复设备外观，头像同步状态见头像卡片。', isError: false });
            avatarSync.reset();
          }}
        >
          恢复默认外观
        </Button>
      </footer>
    </>
  );
}

interface LookCardProps {
  preferences: PersonalizationPreferences;
  onChange: Change;
}

/**
 * Theme and accent colour are separate fields, so choosing one leaves the other alone.
 */
function ThemeCard({ preferences, onChange }: LookCardProps) {
  return (
    <SettingsCard icon={SunMoon} title="主题与皮肤" description="从白天到夜晚，找到舒服的界面颜色。">
      <LookOptions
        label="外观模式"
        value={preferences.theme}
        options={themes.map((option) => ({
          ...option,
          preview: <span className={styles.page} data-look={option.value} />,
        }))}
        onChange={(theme) => onChange({ theme })}
      />
      <div className={styles.heading}>
        <h3>点缀色</h3>
        <span>按钮、选中项与强调色</span>
      </div>
      <div role="group" aria-label="皮肤点缀色" className={styles.skins}>
        {skins.map(({ value, label, color }) => {
          // Drives both the check mark and aria-pressed, so the choice is not told by colour
          // alone.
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
    </SettingsCard>
  );
}

interface BackgroundCardProps extends LookCardProps {
  onImported: () => void;
  onFailure: (error: unknown) => void;
}

function BackgroundCard({ preferences, onChange, onImported, onFailure }: BackgroundCardProps) {
  // Opacity is stored as a fraction but edited as a percentage: 0.35 is shown as 35, and a commit
  // of 40 stores 0.4. The rounding hides floating point remains, as 0.29 times 100 gives slightly
  // less than 29. Blur is passed through without conversion.
  const { background, backgroundImage, backgroundOpacity, backgroundBlur } = preferences;
  // Belongs to this card alone, so a background being prepared does not block the avatar upload.
  const [isBusy, setBusy] = useState(false);
  const importPicture = async (file: File): Promise<void> => {
    setBusy(true);
    try {
      // The file is prepared first, so a failure keeps the old background. Choice and picture then
      // go in one patch, so that custom is never selected ahead of its picture.
      onChange({ background: 'custom', backgroundImage: await preparePersonalizationImage(file, 'background') });
      // Must follow onChange, which clears the feedback. The other way round, the success message
      // would be wiped at once.
      onImported();
    } catch (error) {
      onFailure(error);
    }
    // The error has been handled by now, so the button is released after a failure too and another
    // file can be tried.
    setBusy(false);
  };
  // The custom entry exists only while there is a picture to show. Choosing a built-in background
  // patches just the choice, so the picture remains and can be chosen again; the remove button
  // clears it and returns to none in one patch. The const assertions keep the values as literal
  // types, which the background field needs.
  const backgrounds = [
    { value: 'none', label: '纯净', hint: '专注眼前' },
    { value: 'aurora', label: '极光', hint: '柔和流光' },
    { value: 'dunes', label: '沙丘', hint: '温暖层次' },
    ...(backgroundImage ? [{ value: 'custom', label: '自定义图片', hint: '你的专属风景' } as const] : []),
  ] as const;
  // Without a background there is nothing to fade or blur, so both sliders are disabled. Their
  // values stay stored for the next background.
  const isPlain = background === 'none';
  return (
    <SettingsCard icon={ImageIcon} title="工作台背景" description="为界面添一点氛围，不会改变生成的图片和导出内容。">
      <LookOptions
        label="工作台背景"
        value={background}
        options={backgrounds.map((option) => ({
          ...option,
          preview: (
            <span
              className={styles.backdrop}
              data-look={option.value}
              style={option.value === 'custom' ? { backgroundImage: `url(${backgroundImage})` } : undefined}
            />
          ),
        }))}
        onChange={(value) => onChange({ background: value })}
      />
      <PersonalizationRangeField
        kind="opacity"
        value={Math.round(backgroundOpacity * 100)}
        disabled={isPlain}
        onCommit={(value) => onChange({ backgroundOpacity: value / 100 })}
      />
      <PersonalizationRangeField
        kind="blur"
        value={backgroundBlur}
        disabled={isPlain}
        onCommit={(value) => onChange({ backgroundBlur: value })}
      />
      <div className={styles.buttons}>
        <PictureFileButton
          icon={ImagePlus}
          label="选择背景图片"
          disabled={isBusy}
          onPick={(file) => void importPicture(file)}
        >
          {isBusy ? '正在处理…' : backgroundImage ? '更换背景图' : '上传背景图'}
        </PictureFileButton>
        {backgroundImage && (
          <Button size="small" variant="plain" onClick={() => onChange({ background: 'none', backgroundImage: '' })}>
            移除自定义背景
          </Button>
        )}
        <span>仅保存在当前设备</span>
      </div>
    </SettingsCard>
  );
}

/**
 * Density, corners and reduced motion are independent fields, each sent as a patch of its own. The
 * values, not the Chinese labels, are what is stored, so a label can be reworded without touching
 * saved preferences.
 */
function ComfortCard({ preferences, onChange }: LookCardProps) {
  return (
    <SettingsCard icon={SlidersHorizontal} title="显示与体验" description="调节留白、圆角与动效，让长时间创作更自在。">
      <div className={styles.choice}>
        <div>
          界面密度<p>调整导航与设置区域的间距</p>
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
          界面圆角<p>切换卡片和控件的轮廓</p>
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
    </SettingsCard>
  );
}
