/*
 * Shows the settings as three tabs, with the chosen panel in the middle and a rail beside it. One
 * tab state picks both, so panel and rail change together. The generation and notification tabs
 * also get a reset in the rail, which asks in a dialog before it calls the page's settings
 * actions. The look and its avatar sync come in as props and are passed on to the personalization
 * panel.
 */
import { Aperture, Bell, Palette, Sparkles } from 'lucide-react';
import { useState } from 'react';
import { uiTexts } from '../app-shell/uiTexts.ts';
import { usePage } from '../app-shell/usePage.ts';
import { Button } from '../ui/Button.tsx';
import { Dialog } from '../ui/Dialog.tsx';
import { Tabs } from '../ui/Tabs.tsx';
import { GenerationSettings } from './GenerationSettings.tsx';
import { GenerationSummary } from './GenerationSummary.tsx';
import { NotificationSettings, NotificationSummary } from './NotificationSettings.tsx';
import { PersonalizationPanel } from './PersonalizationPanel.tsx';
import styles from './SettingsPage.module.css';
import type { useAccountAvatarSync } from './useAccountAvatarSync.ts';
import type { PersonalizationBinding } from './usePersonalizationPreferences.ts';

interface SettingsPageProps {
  look: PersonalizationBinding;
  avatarSync: ReturnType<typeof useAccountAvatarSync>;
}

/**
 * The keys are tab ids and also the argument of resetSettingsSection. Personalization has no
 * entry, and SectionReset takes its section type from these keys, so the page has to rule that tab
 * out before it renders the reset.
 */
const resets = {
  generation: {
    hint: '恢复生成、保护和导出偏好',
    tip: '批量创作前可先用一张标准画质试生成，并核对模型、张数和预计积分。',
    title: '恢复“生成与导出”默认值？',
    description: '将恢复默认可用模型、生成参数、保护选项和导出规则；导出目录及已有文件保持不变。',
  },
  notifications: {
    hint: '恢复默认通知类别',
    tip: '应用在前台时使用应用内提示；最小化或失焦后才由 Windows 通知。',
    title: '恢复“通知”默认值？',
    description: '将重新启用默认通知类别和文件位置显示，不会补发过去的通知。',
  },
};

/** The look of the app, and what it does unless told otherwise. */
export function SettingsPage({ look, avatarSync }: SettingsPageProps) {
  // Held in this component alone, so the page begins at personalization again whenever it is
  // mounted anew.
  const [tab, setTab] = useState<'personalization' | 'generation' | 'notifications'>('personalization');
  // The key on the content rebuilds it when the tab changes: the new panel gets fresh elements,
  // and state kept inside the old panel is gone.
  return (
    <div className={styles.page}>
      <header className={styles.title}>
        <h1>{uiTexts.settingsPage}</h1>
        <p>让生成、画布与文件管理更贴合你的工作方式。</p>
      </header>
      <Tabs
        label="设置分类"
        value={tab}
        tabs={[
          { id: 'personalization', label: '个性化', icon: Palette },
          { id: 'generation', label: '生成与导出', icon: Aperture },
          { id: 'notifications', label: '通知', icon: Bell },
        ]}
        onChange={setTab}
      />
      <div key={tab} className={styles.content}>
        <div className={styles.main}>
          {tab === 'personalization' && <PersonalizationPanel look={look} avatarSync={avatarSync} />}
          {tab === 'generation' && <GenerationSettings />}
          {tab === 'notifications' && <NotificationSettings />}
        </div>
        <aside className={styles.rail}>
          {tab === 'personalization' && <CreativeSpace />}
          {tab === 'generation' && <GenerationSummary />}
          {tab === 'notifications' && <NotificationSummary />}
          {tab !== 'personalization' && <SectionReset key={tab} section={tab} />}
        </aside>
      </div>
    </div>
  );
}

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

/**
 * The question is open while isAsking is true. The page keys this component by tab, so going from
 * generation to notifications with the question open gives a new instance with it closed, instead
 * of the same dialog with other texts.
 */
function SectionReset({ section }: { section: keyof typeof resets }) {
  const { settings } = usePage();
  const [isAsking, setAsking] = useState(false);
  const { hint, tip, title, description } = resets[section];
  // Shared by the cancel button, the dialog's own closing and the confirm button, so each way out
  // leaves the same state.
  const close = (): void => setAsking(false);
  return (
    <>
      <Button title={hint} onClick={() => setAsking(true)}>
        恢复本页默认值
      </Button>
      <h3>小贴士</h3>
      <p>{tip}</p>
      {isAsking && (
        <Dialog
          width="alert"
          role="alertdialog"
          title={title}
          closesOutside
          onClose={close}
          buttons={
            <>
              <Button size="large" data-safe onClick={close}>
                {uiTexts.cancel}
              </Button>
              <Button
                size="large"
                variant="primary"
                onClick={() => {
                  // What the call returns isn't looked at; the question closes straight after it.
                  settings.resetSettingsSection(section);
                  close();
                }}
              >
                恢复默认值
              </Button>
            </>
          }
        >
          <p>{description}</p>
          <p className={styles.note}>不会删除历史、图库、项目、生成结果、缓存或已导出文件。</p>
        </Dialog>
      )}
    </>
  );
}
