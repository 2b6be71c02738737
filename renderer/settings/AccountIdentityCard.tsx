/*
 * Draws the settings card where the user uploads an avatar, picks a preset, removes the upload or
 * edits the account name. It stores no preferences itself: changes leave through onChange as
 * patches, and the new values come back as props. Two waits are kept apart, the local preparation
 * of a picture and the sync to the account, and either one blocks another upload.
 */
import { CircleUserRound } from 'lucide-react';
import { useState } from 'react';
import { appAvatarImageUrl } from '../assets/pictures.ts';
import { usePageState } from '../app-shell/usePage.ts';
import { Button } from '../ui/Button.tsx';
import styles from './AccountIdentityCard.module.css';
import { AccountNameEditor } from './AccountNameEditor.tsx';
import { LookOptions } from './LookOptions.tsx';
import type { PersonalizationPreferences } from './PersonalizationPreferences.ts';
import { PictureFileButton } from './PictureFileButton.tsx';
import { preparePersonalizationImage } from './preparePersonalizationImage.ts';
import { resolveAvatarImageSrc } from './resolveAvatarImageSrc.ts';
import { SettingsCard } from './SettingsCard.tsx';
import type { useAccountAvatarSync } from './useAccountAvatarSync.ts';

interface AccountIdentityCardProps {
  preferences: PersonalizationPreferences;
  /**
   * Gives the sync state and its status text, along with the function that the manual sync button
   * calls.
   */
  avatarSync: ReturnType<typeof useAccountAvatarSync>;
  onChange: (patch: Partial<PersonalizationPreferences>) => void;
  onFailure: (error: unknown) => void;
}

/**
 * Each preset doubles as its own preview: its value goes through the same resolver as the current
 * avatar, but without an uploaded picture. Choosing one patches only avatar, so the uploaded
 * picture stays in the preferences and can still be removed.
 */
const presets = [
  { value: 'robot', label: 'Tovira机器人' },
  { value: 'sun', label: '暖阳' },
  { value: 'leaf', label: '新叶' },
  { value: 'orbit', label: '星环' },
] as const;

/** The account's picture and name, which follow it to other computers. */
export function AccountIdentityCard({ preferences, avatarSync, onChange, onFailure }: AccountIdentityCardProps) {
  // The name editor is drawn only while there is a session, since it needs the username and the
  // account id.
  const session = usePageState((state) => state.session);
  // Covers only the preparation of the file on this computer; syncing covers the account.
  const [isImporting, setImporting] = useState(false);
  const { syncing, message, needsSync } = avatarSync;
  const importPicture = async (file: File): Promise<void> => {
    setImporting(true);
    try {
      // The picture is prepared before onChange is called, so a failure leaves the preferences as
      // they were. Both fields go in one patch, so that custom is not chosen without its picture.
      onChange({ avatar: 'custom', avatarImage: await preparePersonalizationImage(file, 'avatar') });
    } catch (error) {
      onFailure(error);
    }
    // Reached after a failure as well, because the catch hands the error on without throwing it
    // again.
    setImporting(false);
  };
  return (
    <SettingsCard icon={CircleUserRound} title="我的头像与名称" description="设置你的账户形象，保留Tovira品牌标识。">
      <div className={styles.avatar}>
        <img src={resolveAvatarImageSrc(preferences, appAvatarImageUrl)} alt="当前头像" />
        <div>
          <strong>给自己一个新形象</strong>
          <p>头像同步到当前账号，换设备也能使用。</p>
          <p role="status">{message}</p>
        </div>
        <PictureFileButton
          label="选择头像图片"
          disabled={isImporting || syncing}
          onPick={(file) => void importPicture(file)}
        >
          {isImporting ? '正在处理…' : syncing ? '正在同步…' : '上传头像'}
        </PictureFileButton>
      </div>
      {needsSync && (
        <Button size="small" disabled={syncing} onClick={avatarSync.sync}>
          同步到账号
        </Button>
      )}
      {session && <AccountNameEditor accountName={session.username} accountId={session.accountId} />}
      <fieldset disabled={syncing} className={styles.presets}>
        <LookOptions
          label="预设头像"
          value={preferences.avatar}
          options={presets.map((option) => ({
            ...option,
            preview: (
              <img
                src={resolveAvatarImageSrc({ avatar: option.value, avatarImage: '' }, appAvatarImageUrl)}
                alt=""
                className={styles.preset}
              />
            ),
          }))}
          onChange={(avatar) => onChange({ avatar })}
        />
      </fieldset>
      {preferences.avatarImage && (
        <Button
          size="small"
          variant="plain"
          disabled={syncing}
          onClick={() => onChange({ avatar: 'robot', avatarImage: '' })}
        >
          移除自定义头像
        </Button>
      )}
      <p className={styles.hint}>支持 JPG、PNG、WebP，先在本机裁剪压缩，再加密传输到账号的私有存储。</p>
    </SettingsCard>
  );
}
