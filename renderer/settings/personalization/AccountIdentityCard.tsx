/*
 * Shows the account's picture with the ways to replace it: an upload, the presets and the removal
 * of an own picture. A picked file goes to `pictureImport`, while presets and removal go straight
 * to `onChange`. These controls lock while the avatar is syncing, so no second choice lands on top
 * of one still on its way. The name editor and the button for syncing appear only if their
 * callbacks were given.
 */
import { CircleUserRound } from 'lucide-react';
import { useRef } from 'react';
import { appAvatarImageUrl } from '../../assets/pictures.ts';
import { Button } from '../../ui/Button.tsx';
import styles from './AccountIdentityCard.module.css';
import { AccountNameEditor } from './AccountNameEditor.tsx';
import { LookOptions } from './LookOptions.tsx';
import { PersonalizationCard } from './PersonalizationCard.ts';
import { avatarPresetOptions } from './personalizationOptions.ts';
import type { PersonalizationPanelProps } from './PersonalizationPanel.tsx';
import { PictureFileInput } from './PictureFileInput.tsx';
import { resolveAvatarImageSrc } from './resolveAvatarImageSrc.ts';
import type { PictureImport } from './usePictureImport.ts';

/**
 * The import is made by the panel and not by this card, since the panel has to abandon it when a
 * preset is chosen or the look is reset.
 */
type AccountIdentityCardProps = PersonalizationPanelProps & { pictureImport: PictureImport };

/** The account's picture and name, which follow it to other computers. */
export function AccountIdentityCard({
  preferences,
  onChange,
  accountName = '',
  accountId,
  onAccountNameSave,
  avatarSyncing: isSyncing = false,
  avatarSyncMessage,
  onAvatarSync,
  pictureImport,
}: AccountIdentityCardProps) {
  const inputRef = useRef<HTMLInputElement>(null);
  // While a picture is being prepared only its button locks; the presets stay open, and choosing
  // one overrides the picture. Removal sets `robot` and empties the image in one patch, so
  // `custom` is never left without a picture by it. The presets' previews pass an empty
  // `avatarImage`, which keeps the user's own picture out of them.
  return (
    <PersonalizationCard
      icon={CircleUserRound}
      title="我的头像与名称"
      description="设置你的账户形象，保留Tovira品牌标识。"
    >
      <div className={styles.avatar}>
        <img src={resolveAvatarImageSrc(preferences, appAvatarImageUrl)} alt="当前头像" />
        <div>
          <strong>给自己一个新形象</strong>
          <p className="quiet">头像同步到当前账号，换设备也能使用。</p>
          <p role="status" className="quiet">
            {avatarSyncMessage}
          </p>
        </div>
        <PictureFileInput ref={inputRef} label="选择头像图片" onPick={(file) => void pictureImport.start(file)} />
        <Button size="small" disabled={pictureImport.isBusy || isSyncing} onClick={() => inputRef.current?.click()}>
          {pictureImport.isBusy ? '正在处理…' : isSyncing ? '正在同步…' : '上传头像'}
        </Button>
      </div>
      {onAvatarSync && (
        <Button size="small" disabled={isSyncing} onClick={onAvatarSync}>
          同步到账号
        </Button>
      )}
      {onAccountNameSave && (
        <AccountNameEditor accountName={accountName} accountId={accountId} onSave={onAccountNameSave} />
      )}
      <fieldset disabled={isSyncing} className={styles.presets}>
        <LookOptions
          label="预设头像"
          value={preferences.avatar}
          options={avatarPresetOptions.map((option) => ({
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
          disabled={isSyncing}
          onClick={() => onChange({ avatar: 'robot', avatarImage: '' })}
        >
          移除自定义头像
        </Button>
      )}
      <p className="faint">支持 JPG、PNG、WebP，先在本机裁剪压缩，再加密传输到账号的私有存储。</p>
    </PersonalizationCard>
  );
}
