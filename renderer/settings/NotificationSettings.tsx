/*
 * Draws the notification switches and a summary of the ones that are on. Both go through the same
 * list of categories, whose ids are also the keys of the stored switches, so the list ties texts
 * to preferences. Changes leave as patches of the notifications section. No notification is sent
 * from here.
 */
import { Bell, BellRing, Check, MonitorSmartphone } from 'lucide-react';
import { Tag } from '../ui/Tag.tsx';
import type { NotificationCategory } from '../page/taskNotices.ts';
import styles from './NotificationSettings.module.css';
import { SettingsCard, SettingsToggle } from './SettingsCard.tsx';
import cardStyles from './SettingsCards.module.css';
import type { SettingsPageProps } from './SettingsPageProps.ts';
import { SummaryFacts } from './SummaryFacts.tsx';

/**
 * The order here is the order on the page, for switches and summary tags alike. The id must be a
 * key of the notification preferences, because it is used both to read a switch and to write it.
 * The long label goes with the switch, the short one fits the tag.
 */
const categories: readonly { id: NotificationCategory; label: string; shortLabel: string; description: string }[] = [
  { id: 'imageCompleted', label: '图片生成完成', shortLabel: '图片完成', description: '图片任务成功完成时提醒。' },
  { id: 'videoCompleted', label: '视频生成完成', shortLabel: '视频完成', description: '视频任务成功完成时提醒。' },
  {
    id: 'failureOrPartial',
    label: '失败或部分完成',
    shortLabel: '失败 / 部分完成',
    description: '生成任务未完整完成时及时提醒。',
  },
  {
    id: 'canvasQueueCompleted',
    label: '无限画布队列',
    shortLabel: '画布队列',
    description: '画布队列结束运行时提醒。',
  },
  {
    id: 'watchFolderDiscovered',
    label: '监听文件夹入队',
    shortLabel: '监听入队',
    description: '监听目录发现并加入新文件时提醒。',
  },
  { id: 'exportCompleted', label: '导出成功', shortLabel: '导出成功', description: '导出操作成功并生成文件时提醒。' },
  { id: 'exportFailed', label: '导出失败', shortLabel: '导出失败', description: '导出操作未能完成时提醒。' },
];

/**
 * Fixed text that explains when each kind of notice appears. These rows are not settings, and
 * editing them changes only the explanation.
 */
const behaviours = [
  { when: '应用在前台', how: '应用内提示', hint: '继续使用当前工作台消息提示。' },
  { when: '最小化或失焦', how: 'Windows 系统通知', hint: '点击通知会恢复并聚焦Tovira。' },
];

type NotificationSettingsProps = Pick<SettingsPageProps, 'preferences' | 'onPreferenceSectionChange'>;

export function NotificationSettings({ preferences, onPreferenceSectionChange }: NotificationSettingsProps) {
  const { notifications } = preferences;
  // A switch sends its own key alone: turning off exportFailed sends { exportFailed: false }. The
  // file location switch uses the same section.
  const update = (patch: Partial<typeof notifications>): void => onPreferenceSectionChange('notifications', patch);
  return (
    <div className={cardStyles.cards}>
      <SettingsCard
        id="notification-categories"
        icon={Bell}
        title="通知类别"
        description="只为真实发生的任务终态发送通知，同一任务不会重复提醒。"
      >
        {categories.map(({ id, label, description }) => (
          <SettingsToggle
            key={id}
            label={label}
            description={description}
            checked={notifications[id]}
            onChange={(isOn) => update({ [id]: isOn })}
          />
        ))}
      </SettingsCard>
      <SettingsCard
        id="notification-behavior"
        icon={MonitorSmartphone}
        title="显示方式"
        description="前台工作不被系统弹窗打断，离开窗口后再由 Windows 提醒。"
      >
        <dl className={styles.behaviours}>
          {behaviours.map(({ when, how, hint }) => (
            <div key={when}>
              <dt>{when}</dt>
              <dd>
                <strong>{how}</strong>
                {hint}
              </dd>
            </div>
          ))}
        </dl>
        <SettingsToggle
          label="在通知中显示文件位置"
          description="关闭后，系统通知正文不会暴露文件路径。"
          checked={notifications.showFileLocation}
          onChange={(showFileLocation) => update({ showFileLocation })}
        />
      </SettingsCard>
    </div>
  );
}

/**
 * Reads the preferences only, so it needs no callback.
 */
export function NotificationSummary({ preferences }: Pick<SettingsPageProps, 'preferences'>) {
  const { notifications } = preferences;
  // Only categories are counted. With all seven off the summary says so, even if showFileLocation
  // is still on, because that switch is no category and has its own fact below.
  const chosen = categories.filter(({ id }) => notifications[id]);
  return (
    <>
      <h2>
        <BellRing size={16} aria-hidden />
        已启用类别
      </h2>
      {chosen.length === 0 && <p>当前所有任务类别通知均已关闭。</p>}
      <div className={styles.tags}>
        {chosen.map(({ id, shortLabel }) => (
          <Tag key={id}>
            <Check size={12} aria-hidden />
            {shortLabel}
          </Tag>
        ))}
      </div>
      <hr />
      <SummaryFacts
        facts={{
          应用前台: '应用内提示',
          '最小化 / 失焦': 'Windows 通知',
          显示文件位置: notifications.showFileLocation ? '显示' : '隐藏',
        }}
      />
    </>
  );
}
