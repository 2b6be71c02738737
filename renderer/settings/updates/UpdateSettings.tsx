/*
 * Puts the cards of the update page in order and passes the caller's values and callbacks on to
 * them. It holds no state: the update binding, the preferences and the opened announcement all
 * come through the props, and each change goes back through a callback. The announcements are the
 * exception, read straight from the static list.
 */
import { ChevronRight, Megaphone, RefreshCw } from 'lucide-react';
import { getLatestUpdateAnnouncements, updateAnnouncements } from './updateAnnouncements.ts';
import { Button } from '../../ui/Button.tsx';
import { SettingsCard, SettingsToggle } from '../SettingsCard.tsx';
import type { SettingsPageProps } from '../SettingsPageProps.ts';
import { AnnouncementList } from './AnnouncementList.tsx';
import { AppUpdateCard } from './AppUpdateCard.tsx';
import { SupportCard } from './SupportCard.tsx';
import styles from './UpdateSettings.module.css';
import type { AppUpdateBinding } from './useAppUpdate.ts';

/**
 * Picked from the props of the settings pages, so that the types of these members follow theirs.
 */
interface UpdateSettingsProps extends Pick<
  SettingsPageProps,
  'preferences' | 'updateInstallBlockedReason' | 'onPreferenceSectionChange' | 'onOpenTutorial' | 'onOpenFeedback'
> {
  /**
   * Handed in instead of calling `useAppUpdate` here: each call of that hook has a status, a busy
   * flag and a subscription of its own, so a second one could show something else than the first.
   */
  update: AppUpdateBinding;
  /**
   * Null while no announcement is open. As there is room for one id, opening another one replaces
   * it.
   */
  expandedNoteId: string | null;
  onToggleNote: (id: string) => void;
  onOpenHistory: () => void;
}

/** The app's version, what came with it, and help. */
export function UpdateSettings(props: UpdateSettingsProps) {
  // Each toggle below reports only its own key of the `updates` section, not the whole section.
  const { autoCheckOnStartup, notifyWhenDownloaded } = props.preferences.updates;
  const latest = getLatestUpdateAnnouncements();
  // Decides on the button for the full history: with 3 announcements the preview already shows 3,
  // and 3 > 3 leaves the button out; with 4 it appears.
  const count = updateAnnouncements.length;
  return (
    <div className={styles.cards}>
      <AppUpdateCard update={props.update} installBlockedReason={props.updateInstallBlockedReason} />
      <SettingsCard
        id="update-preferences"
        icon={RefreshCw}
        title="更新偏好"
        description="自动检查只查询版本信息，仍然不会自动下载或静默安装。"
      >
        <SettingsToggle
          label="启动时自动检查更新"
          description="每次启动进程最多检查一次；开发版和便携版不会触发下载。"
          checked={autoCheckOnStartup}
          onChange={(isOn) => props.onPreferenceSectionChange('updates', { autoCheckOnStartup: isOn })}
        />
        <SettingsToggle
          label="下载完成时提醒"
          description="更新包下载完成后显示提醒，由你决定何时重启安装。"
          checked={notifyWhenDownloaded}
          onChange={(isOn) => props.onPreferenceSectionChange('updates', { notifyWhenDownloaded: isOn })}
        />
      </SettingsCard>
      <SettingsCard
        id="update-announcements"
        icon={Megaphone}
        title="更新公告"
        description={`本页展示最新 ${latest.length} 条，共 ${count} 条真实版本公告。`}
        action={
          count > latest.length && (
            <Button
              id="settings-open-announcements"
              size="small"
              variant="plain"
              aria-label={`查看全部 ${count} 条更新公告`}
              onClick={props.onOpenHistory}
            >
              查看全部
              <ChevronRight size={14} aria-hidden />
            </Button>
          )
        }
      >
        <AnnouncementList
          announcements={latest}
          expandedId={props.expandedNoteId}
          idPrefix="settings-announcement-preview"
          onToggle={props.onToggleNote}
        />
      </SettingsCard>
      <SupportCard onOpenTutorial={props.onOpenTutorial} onOpenFeedback={props.onOpenFeedback} />
    </div>
  );
}
