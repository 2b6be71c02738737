/*
 * Shows the settings as six tabs, each with a panel and a rail beside it, or the history of
 * announcements in place of them all. The tab, the expanded note, the update state and the storage
 * care live here, above the panels, so they outlast a change of tab and a visit to the history.
 * Settings themselves come in as props, and changes go back through the callbacks among them. A
 * reset passes through here on its way to the owner, so that its answer can also reach the storage
 * care.
 */
import { Aperture, Bell, HardDrive, Palette, RefreshCw, Sparkles, Workflow } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { updateAnnouncements } from './updates/updateAnnouncements.ts';
import { uiTexts } from '../ui/uiTexts.ts';
import { useStoreValue } from '../utils/useStoreValue.ts';
import { easeOut, entrance } from '../ui/entrance.ts';
import { Tabs } from '../ui/Tabs.tsx';
import { CanvasSettings, CanvasSummary } from './CanvasSettings.tsx';
import { GenerationSettings } from './GenerationSettings.tsx';
import { GenerationSummary } from './GenerationSummary.tsx';
import { NotificationSettings, NotificationSummary } from './NotificationSettings.tsx';
import type { ResettableTabId, SettingsPageProps, SettingsTabId } from './SettingsPageProps.ts';
import styles from './SettingsPageV2.module.css';
import { SettingsReset } from './SettingsReset.tsx';
import { createStorageCare } from './storage/createStorageCare.ts';
import { StorageSettings } from './storage/StorageSettings.tsx';
import { StorageSummary } from './storage/StorageSummary.tsx';
import { AnnouncementHistoryView } from './updates/AnnouncementHistoryView.tsx';
import { UpdateSettings } from './updates/UpdateSettings.tsx';
import { UpdateSummary } from './updates/UpdateSummary.tsx';
import { useAppUpdate } from './updates/useAppUpdate.ts';

/**
 * Their order is the order of the tabs, and the hidden heading of the content takes its text from
 * the same labels. Without as const the ids would widen to string, which setTab doesn't accept.
 */
const tabs = [
  { id: 'updates', label: '更新与帮助', icon: RefreshCw },
  { id: 'personalization', label: '个性化', icon: Palette },
  { id: 'generation', label: '生成与导出', icon: Aperture },
  { id: 'canvas', label: '画布', icon: Workflow },
  { id: 'notifications', label: '通知', icon: Bell },
  { id: 'storage', label: '存储', icon: HardDrive },
] as const;
/**
 * Serves as the ref of both columns. They are mounted anew with each tab because the content is
 * keyed by it, so React attaches this ref again at each change.
 */
const rise = entrance({ opacity: 0, translate: '0 5px' }, { duration: 200, easing: easeOut.cubic });

/** The look of the app, what it does unless told otherwise, its version and its help. */
export function SettingsPageV2(props: SettingsPageProps) {
  const [tab, setTab] = useState<SettingsTabId>('updates');
  // The first announcement starts expanded; null means that none is. The update tab and the
  // history share this, so a note opened in one is open in the other.
  const [expandedNoteId, setExpandedNoteId] = useState<string | null>(updateAnnouncements[0]?.id ?? null);
  const [isHistoryOpen, setHistoryOpen] = useState(false);
  // A ref and not state, since remembering the position needs no new render.
  const scrollTop = useRef(0);
  const contentRef = useRef<HTMLDivElement>(null);
  const update = useAppUpdate();
  // Made in a state initializer so that later renders keep the same object; a plain call here
  // would build another one at each render.
  const [storageCare] = useState(() => createStorageCare(window.lensmora));
  const storage = useStoreValue(storageCare.store, (view) => view);
  const { preferences, defaultExportDir, updateInstallBlockedReason } = props;
  // Runs after the first render and again when the folder changes, so an empty folder is passed on
  // too until the real one is known. What setExportFolder returns becomes the effect's result,
  // which React would call as a cleanup if it were a function.
  useEffect(() => storageCare.setExportFolder(defaultExportDir), [storageCare, defaultExportDir]);

  // At most one note is open: with "a" expanded, toggling "b" gives "b", and toggling "a" gives
  // null.
  const toggleNote = (id: string): void => setExpandedNoteId((expanded) => (expanded === id ? null : id));
  // The position has to be read before the history replaces the content, because its element is
  // gone afterwards.
  const openHistory = (): void => {
    scrollTop.current = contentRef.current?.scrollTop ?? 0;
    setHistoryOpen(true);
  };
  // flushSync puts the settings back into the document before the next line runs. With an ordinary
  // state update contentRef would still be null and the button not yet there, so position and
  // focus would be lost without an error. preventScroll keeps the focus from moving the restored
  // position.
  const closeHistory = (): void => {
    flushSync(() => setHistoryOpen(false));
    contentRef.current?.scrollTo({ top: scrollTop.current, behavior: 'instant' });
    document.getElementById('settings-open-announcements')?.focus({ preventScroll: true });
  };
  // A rejection is left to pass through, since the question in SettingsReset shows the failure.
  // The storage care has a store of its own, so a new storage status must be handed to it.
  const reset = async (id: ResettableTabId): Promise<void> => {
    const answer = await props.onResetTab(id);
    if (answer?.storageStatus) storageCare.takeReset(answer.storageStatus);
  };

  // Stands after all the hooks, which React needs called in the same order at each render.
  if (isHistoryOpen) {
    return <AnnouncementHistoryView expandedId={expandedNoteId} onToggle={toggleNote} onClose={closeHistory} />;
  }
  return (
    <main aria-label={uiTexts.settingsPage} className={styles.page}>
      <header className={styles.title}>
        <h1>{uiTexts.settingsPage}</h1>
        <p className="muted">让生成、画布与文件管理更贴合你的工作方式。</p>
      </header>
      <Tabs isNavigation label="设置分类" value={tab} tabs={tabs} onChange={setTab} />
      <div key={tab} ref={contentRef} className={styles.content}>
        <h2 className="visually-hidden">{tabs.find(({ id }) => id === tab)?.label}</h2>
        <div ref={rise} className={styles.main}>
          {tab === 'updates' && (
            <UpdateSettings
              {...props}
              update={update}
              expandedNoteId={expandedNoteId}
              onToggleNote={toggleNote}
              onOpenHistory={openHistory}
            />
          )}
          {tab === 'personalization' && props.personalizationPanel}
          {tab === 'generation' && <GenerationSettings {...props} />}
          {tab === 'canvas' && <CanvasSettings {...props} />}
          {tab === 'notifications' && <NotificationSettings {...props} />}
          {tab === 'storage' && (
            <StorageSettings care={storageCare} storage={storage} onChooseExportFolder={props.onChooseExportFolder} />
          )}
        </div>
        <aside ref={rise} className={styles.rail}>
          {tab === 'updates' && (
            <UpdateSummary status={update.status} installBlockedReason={updateInstallBlockedReason} />
          )}
          {tab === 'personalization' && <CreativeSpace />}
          {tab === 'generation' && <GenerationSummary {...props} />}
          {tab === 'canvas' && <CanvasSummary {...props} />}
          {tab === 'notifications' && <NotificationSummary preferences={preferences} />}
          {tab === 'storage' && <StorageSummary status={storage.status} />}
          {tab !== 'personalization' && <SettingsReset tab={tab} onReset={reset} />}
        </aside>
      </div>
    </main>
  );
}

/**
 * Fills the rail for the look, which has no reset here because ResettableTabId leaves it out.
 */
function CreativeSpace() {
  return (
    <>
      <h2>
        <Sparkles size={16} aria-hidden />
        你的创作空间
      </h2>
      <p>更换头像、配色和背景，打造熟悉的工作环境。调整后立即预览，重新打开软件仍会保留。</p>
      <p>账户名称和头像同步到账号；主题与背景设置仅保存在当前设备。旧的本机头像可点击“同步到账号”后在其他设备使用。</p>
      <p>界面配色不会改变图片、视频或画布作品的真实颜色。</p>
    </>
  );
}
