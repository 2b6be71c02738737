import { Aperture, Bell, Palette, Sparkles } from 'lucide-react';
import { useState } from 'react';
import { uiTexts } from '../app-shell/uiTexts.ts';
import { easeOut, entrance } from '../ui/entrance.ts';
import { Tabs } from '../ui/Tabs.tsx';
import { GenerationSettings } from './GenerationSettings.tsx';
import { GenerationSummary } from './GenerationSummary.tsx';
import { NotificationSettings, NotificationSummary } from './NotificationSettings.tsx';
import type { SettingsPageProps, SettingsTabId } from './SettingsPageProps.ts';
import styles from './SettingsPageV2.module.css';
import { SettingsReset } from './SettingsReset.tsx';

const tabs = [
  { id: 'personalization', label: '个性化', icon: Palette },
  { id: 'generation', label: '生成与导出', icon: Aperture },
  { id: 'notifications', label: '通知', icon: Bell },
] as const;
const rise = entrance({ opacity: 0, translate: '0 5px' }, { duration: 200, easing: easeOut.cubic });

/** The look of the app, and what it does unless told otherwise. */
export function SettingsPageV2(props: SettingsPageProps) {
  const [tab, setTab] = useState<SettingsTabId>('personalization');
  const { preferences, onPreferenceSectionChange, onResetTab } = props;
  return (
    <div className={styles.page}>
      <header className={styles.title}>
        <h1>{uiTexts.settingsPage}</h1>
        <p>让生成、画布与文件管理更贴合你的工作方式。</p>
      </header>
      <Tabs label="设置分类" value={tab} tabs={tabs} onChange={setTab} />
      <div key={tab} ref={rise} className={styles.content}>
        <h2 className="visually-hidden">{tabs.find(({ id }) => id === tab)?.label}</h2>
        <div className={styles.main}>
          {tab === 'personalization' && props.personalizationPanel}
          {tab === 'generation' && <GenerationSettings {...props} />}
          {tab === 'notifications' && (
            <NotificationSettings preferences={preferences} onPreferenceSectionChange={onPreferenceSectionChange} />
          )}
        </div>
        <aside className={styles.rail}>
          {tab === 'personalization' && <CreativeSpace />}
          {tab === 'generation' && <GenerationSummary {...props} />}
          {tab === 'notifications' && <NotificationSummary preferences={preferences} />}
          {tab !== 'personalization' && <SettingsReset tab={tab} onReset={onResetTab} />}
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
