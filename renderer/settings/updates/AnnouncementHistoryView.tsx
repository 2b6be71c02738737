/*
 * Shows the full list of release notes as a view of its own with a way back to the settings. Which
 * note is open is not kept here: the owner passes expandedId in and hears of clicks through
 * onToggle, which go straight to AnnouncementList. Escape and the back button both call onClose.
 */
import { ArrowLeft } from 'lucide-react';
import { classNames } from '../../ui/classNames.ts';
import { updateAnnouncements } from './updateAnnouncements.ts';
import { Button } from '../../ui/Button.tsx';
import { useEscape } from '../../ui/useEscape.ts';
import styles from './AnnouncementHistoryView.module.css';
import { AnnouncementList } from './AnnouncementList.tsx';

interface AnnouncementHistoryViewProps {
  /**
   * Null when every note is closed.
   */
  expandedId: string | null;
  onToggle: (id: string) => void;
  onClose: () => void;
}

/**
 * Kept outside the component so that the function stays the same between renders. React calls a
 * new ref function again, so an inline one would pull the focus back to this button whenever a
 * note is opened. React may also call it with null on unmounting, hence the optional call.
 */
const focusAtOnce = (button: HTMLButtonElement | null): void => button?.focus();

/** The notes of every release, in place of the settings. */
export function AnnouncementHistoryView({ expandedId, onToggle, onClose }: AnnouncementHistoryViewProps) {
  useEscape(onClose);
  // Counted from the data, so both totals on the page follow when a release is added.
  const count = updateAnnouncements.length;
  return (
    <main aria-labelledby="announcement-history-title" className={styles.view}>
      <header className={styles.bar}>
        <Button ref={focusAtOnce} icon={ArrowLeft} onClick={onClose}>
          返回设置
        </Button>
        <div>
          <small className="eyebrow">完整版本记录</small>
          <h1 id="announcement-history-title">更新公告</h1>
          <p className="muted">共 {count} 条，按发布时间从新到旧排列。</p>
        </div>
      </header>
      <div className={styles.content}>
        <div className={classNames('surface', styles.sheet)}>
          <header className={styles.intro}>
            <h2>全部更新</h2>
            <p className="quiet">展开任一版本即可查看功能变化与修复内容。</p>
            <small>{count} 个版本</small>
          </header>
          <AnnouncementList
            announcements={updateAnnouncements}
            expandedId={expandedId}
            idPrefix="settings-announcement-history"
            onToggle={onToggle}
          />
        </div>
      </div>
    </main>
  );
}
