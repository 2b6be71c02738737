/*
 * Draws the storage page of the settings: one card with the two folders and one with the caches.
 * What is shown comes from the StorageView snapshot, and what the user does goes to the
 * StorageCare methods, whose results come back as a new snapshot. The one thing kept here is which
 * cleanup is waiting for an answer. A cleanup therefore takes two steps: a button asks, and only
 * the confirmation starts the work.
 */
import { Database, FolderOpen, FolderOutput, HardDrive, type LucideIcon, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import type { StorageCleanupKind } from '../../../shared/records/library.ts';
import { Button } from '../../ui/Button.tsx';
import { Field } from '../../ui/Field.tsx';
import { IconButton } from '../../ui/IconButton.tsx';
import { PathText } from '../../ui/PathText.tsx';
import { formatBytes } from '../formatBytes.ts';
import { SettingsCard } from '../SettingsCard.tsx';
import cardStyles from '../SettingsCards.module.css';
import { SettingsQuestion } from '../SettingsQuestion.tsx';
import type { StorageCare, StorageView } from './createStorageCare.ts';
import styles from './StorageSettings.module.css';

/**
 * The question put before each kind of cleanup. The Record type makes a new StorageCleanupKind
 * fail to compile until it has its text here. The entry is spread into SettingsQuestion, so its
 * keys must be names of props there. The texts promise the user what is kept, while the work
 * happens behind care.cleanUp, so both must change together.
 */
const cleanups: Record<StorageCleanupKind, { title: string; description: string }> = {
  'local-ratio': {
    title: '清理比例适配临时文件？',
    description: '这些文件可在需要时重新生成，已付费 AI 扩图结果会被明确排除。',
  },
  'cloud-over-limit': {
    title: '按账户上限整理云缓存？',
    description: '只移除超过上限且未被引用的旧缓存，仍在使用的文件会被保留。',
  },
};

interface StorageSettingsProps {
  /**
   * A snapshot of the store inside care; the owner has to pass a new one after each change, as
   * nothing here subscribes to it.
   */
  storage: StorageView;
  care: StorageCare;
  /**
   * Choosing a folder is left to the owner, since StorageCare only takes the finished choice
   * through setExportFolder.
   */
  onChooseExportFolder: () => void;
}

/** The folders of the app, and how much of the disk its caches may take. */
export function StorageSettings({ storage, care, onChooseExportFolder }: StorageSettingsProps) {
  // busy holds one action name at a time, so each button compares it with its own name, such as
  // 'open-export', to know whether the spinner belongs to it.
  const { status, busy } = storage;
  return (
    <div className={cardStyles.cards}>
      <SettingsCard
        id="storage-locations"
        icon={FolderOpen}
        title="存储位置"
        description="目录由主进程校验后打开，页面不能提交任意删除路径。"
        action={
          <IconButton
            icon={RefreshCw}
            label="刷新存储状态"
            size="small"
            isBusy={busy === 'refresh'}
            disabled={busy === 'refresh'}
            onClick={() => void care.refresh()}
          />
        }
      >
        <StorageLocation
          icon={HardDrive}
          name="应用数据目录"
          path={status?.appDataPath}
          isOpening={busy === 'open-appData'}
          onOpen={() => void care.openLocation('appData')}
        />
        <StorageLocation
          icon={FolderOutput}
          name="默认导出目录"
          path={status?.exportPath}
          isOpening={busy === 'open-export'}
          onOpen={() => void care.openLocation('export')}
          onChange={onChooseExportFolder}
        />
      </SettingsCard>
      <CacheCard storage={storage} care={care} />
    </div>
  );
}

interface StorageLocationProps {
  icon: LucideIcon;
  name: string;
  /** Absent until it is known. */
  path: string | undefined;
  /**
   * Blocks only the button of this folder; the other folder can still be opened meanwhile.
   */
  isOpening: boolean;
  onOpen: () => void;
  /**
   * Left out for a folder that the user cannot move, which hides the button for changing it. The
   * app data folder is shown that way.
   */
  onChange?: () => void;
}

/**
 * Shows one folder with its buttons. Without a path a reading note takes its place and the open
 * button is disabled, but a change button stays usable, so another export folder can be chosen
 * before the first status has arrived.
 */
function StorageLocation({ icon: Icon, name, path, isOpening, onOpen, onChange }: StorageLocationProps) {
  return (
    <div role="group" aria-label={name} className={styles.location}>
      <Icon size={16} className="muted" aria-hidden />
      <div>
        <strong>{name}</strong>
        {path ? <PathText path={path} /> : <span>正在读取…</span>}
      </div>
      {onChange && (
        <Button size="small" variant="plain" onClick={onChange}>
          更改
        </Button>
      )}
      <Button size="small" isBusy={isOpening} disabled={isOpening || !path} onClick={onOpen}>
        打开
      </Button>
    </div>
  );
}

/**
 * Shows the cache sizes, the limit field and the two cleanups. The limit field passes on its raw
 * text with each keystroke, so a half-typed number is allowed; the range of 1 to 100 is checked by
 * care.saveLimit when the button is pressed.
 */
function CacheCard({ storage, care }: Pick<StorageSettingsProps, 'storage' | 'care'>) {
  // The error is shared by all actions of the store, so a folder that fails to open is reported in
  // this card as well.
  const { status, busy, error } = storage;
  // Both the switch for the question and the key into cleanups; null means that nothing is being
  // asked.
  const [asked, setAsked] = useState<StorageCleanupKind | null>(null);
  // Saving and cleaning need a status that has been read and no other action under way. If the
  // first reading fails, status stays null and these buttons remain disabled until a later action
  // brings one, for instance the refresh button above.
  const isIdle = busy === null && status !== null;
  return (
    <SettingsCard
      id="storage-cache"
      icon={Database}
      title="缓存管理"
      description="只整理可安全重建或超过账户上限的缓存，不会删除创作内容。"
    >
      <dl className={styles.figures}>
        <div>
          <dt className="quiet">比例适配临时文件</dt>
          <dd>{status ? formatBytes(status.localRatioCacheBytes) : '—'}</dd>
          <dd className="quiet">只统计免费背景延展产生的临时文件。</dd>
        </div>
        <div>
          <dt className="quiet">云缓存占用</dt>
          <dd>{status ? formatBytes(status.cloudCacheBytes) : '—'}</dd>
          <dd className="quiet">
            账户上限 {status ? formatBytes(status.cloudCacheLimitBytes) : '—'}，按最近使用自动整理。
          </dd>
        </div>
      </dl>
      <div className={styles.action}>
        <div>
          <span>清理比例适配临时文件</span>
          <p className="quiet">仅移除免费背景延展临时文件，已付费 AI 扩图结果不会被清理。</p>
        </div>
        <Button
          size="small"
          isBusy={busy === 'cleanup-local-ratio'}
          disabled={!isIdle}
          onClick={() => setAsked('local-ratio')}
        >
          安全清理
        </Button>
      </div>
      <div className={styles.action}>
        <div>
          <span>云缓存上限</span>
          <p className="quiet">上限按当前账户保存；整理采用 LRU，不移除仍被历史或画布引用的文件。</p>
          <div className={styles.limit}>
            <Field
              type="number"
              aria-label="云缓存上限"
              min={1}
              max={100}
              step={1}
              value={storage.limitText}
              action="GB"
              onChange={(event) => care.changeLimitText(event.currentTarget.value)}
            />
            <Button isBusy={busy === 'limit'} disabled={!isIdle} onClick={() => void care.saveLimit()}>
              保存上限
            </Button>
            <Button
              isBusy={busy === 'cleanup-cloud-over-limit'}
              disabled={!isIdle}
              onClick={() => setAsked('cloud-over-limit')}
            >
              按上限整理缓存
            </Button>
          </div>
        </div>
      </div>
      {error && (
        <p role="alert" className="danger">
          {error}
        </p>
      )}
      <p className="faint">整理不会影响历史记录、个人图库、画布项目、生成结果和已导出文件。</p>
      {asked && (
        <SettingsQuestion
          {...cleanups[asked]}
          note="不会影响历史记录、个人图库、画布项目、生成结果和已导出文件。"
          isDangerous
          confirmLabel="确认整理"
          onClose={() => setAsked(null)}
          onConfirm={() => {
            // Closes the question at once instead of after the work, so the progress shows on the
            // button behind it. The next line still has the kind, because asked is a constant of
            // this render and does not change with the state.
            setAsked(null);
            void care.cleanUp(asked);
          }}
        />
      )}
    </SettingsCard>
  );
}
