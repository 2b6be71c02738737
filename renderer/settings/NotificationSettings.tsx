import { Bell, BellRing, Check, MonitorSmartphone } from 'lucide-react';
import { usePage, usePageState } from '../app-shell/usePage.ts';
import { Tag } from '../ui/Tag.tsx';
import type { SettingsPreferences } from './SettingsPreferences.ts';
import { SettingsCard, SettingsToggle } from './SettingsCard.tsx';
import styles from './SettingsCards.module.css';
import summaryStyles from './SummaryFacts.module.css';

type Category = Exclude<
  keyof SettingsPreferences['notifications'],
  'foregroundBehavior' | 'backgroundBehavior' | 'showFileLocation'
>;

const categories: readonly { id: Category; label: string; shortLabel: string; description: string }[] = [
  { id: 'imageCompleted', label: '图片生成完成', shortLabel: '图片完成', description: '图片任务成功完成时提醒。' },
  { id: 'videoCompleted', label: '视频生成完成', shortLabel: '视频完成', description: '视频任务成功完成时提醒。' },
  {
    id: 'failureOrPartial',
    label: '失败或部分完成',
    shortLabel: '失败 / 部分完成',
    description: '生成任务未完整完成时及时提醒。',
  },
  { id: 'exportCompleted', label: '导出成功', shortLabel: '导出成功', description: '导出操作成功并生成文件时提醒。' },
  { id: 'exportFailed', label: '导出失败', shortLabel: '导出失败', description: '导出操作未能完成时提醒。' },
];

export function NotificationSettings() {
  const { settings } = usePage();
  const notifications = usePageState((state) => state.preferences.notifications);
  const update = (patch: Partial<typeof notifications>): void =>
    settings.updatePreferenceSection('notifications', patch);
  return (
    <div className={styles.cards}>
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
        description="前台工作不被系统弹窗打断，离开窗口后再由系统提醒。"
      >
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

export function NotificationSummary() {
  const notifications = usePageState((state) => state.preferences.notifications);
  const chosen = categories.filter(({ id }) => notifications[id]);
  return (
    <>
      <h2>
        <BellRing size={16} aria-hidden />
        已启用类别
      </h2>
      {chosen.length === 0 && <p>当前所有任务类别通知均已关闭。</p>}
      <div className={summaryStyles.tags}>
        {chosen.map(({ id, shortLabel }) => (
          <Tag key={id}>
            <Check size={12} aria-hidden />
            {shortLabel}
          </Tag>
        ))}
      </div>
    </>
  );
}
