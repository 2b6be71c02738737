/*
 * Draws the main navigation in a wide and a collapsed form. It holds no state of its own: the
 * page, the session, the wallet and the collapsed flag come in as props, and clicks go back out
 * through callbacks. The page entries are the same in both forms, but the account area at the
 * bottom is either three icon buttons or the full `WalletBadge`.
 */
import {
  CircleUserRound,
  Clapperboard,
  Coins,
  ImagePlus,
  LogOut,
  type LucideIcon,
  PanelLeftClose,
  PanelLeftOpen,
  Settings2,
  Workflow,
} from 'lucide-react';
import type { SessionSummary } from '../../shared/records/account.ts';
import type { WalletSummary } from '../../shared/records/wallet.ts';
import { appAvatarImageUrl } from '../assets/pictures.ts';
import { IconButton } from '../ui/IconButton.tsx';
import type { AppPage } from '../page/AppState.ts';
import styles from './MainSidebar.module.css';
import { uiTexts } from '../ui/uiTexts.ts';
import { WalletBadge } from './WalletBadge.tsx';

/**
 * The buttons appear in this order. Each id serves three times: it goes to `onNavigate`, is
 * compared with `activePage` to mark the current entry, and is written to `data-app-page`, by
 * which `openTutorialDestination` finds the button to focus. Renaming that attribute would break
 * the focus without an error.
 */
const entries: { id: AppPage; label: string; icon: LucideIcon }[] = [
  { id: 'image', label: uiTexts.imagePage, icon: ImagePlus },
  { id: 'video', label: uiTexts.videoPage, icon: Clapperboard },
  { id: 'gallery', label: '无限画布', icon: Workflow },
  { id: 'personal', label: uiTexts.personalCenter, icon: CircleUserRound },
  { id: 'settings', label: uiTexts.settingsPage, icon: Settings2 },
];

interface MainSidebarProps {
  /** The picture of the account. */
  avatarUrl: string;
  /**
   * Kept by the caller; the toggle button only asks for a change through `onToggle`.
   */
  collapsed: boolean;
  onToggle: () => void;
  activePage: AppPage;
  session: SessionSummary;
  /**
   * Read only in the wide form, where it is handed on to `WalletBadge`, which copes with null.
   */
  wallet: WalletSummary | null;
  onNavigate: (page: AppPage) => void;
  onRecharge: () => void;
  onLogout: () => void;
}

export function MainSidebar({
  avatarUrl,
  collapsed,
  onToggle,
  activePage,
  session,
  wallet,
  onNavigate,
  onRecharge,
  onLogout,
}: MainSidebarProps) {
  // Shared by the avatar button of the collapsed form and the profile button of the wide one, so
  // both take the same way as the entry in the list.
  const openPersonalCenter = () => onNavigate('personal');
  // `data-collapsed` becomes undefined instead of false, because React would write the text
  // "false" and a style rule that tests for the attribute would still match. When collapsed, the
  // entries lose their visible text, so `title` and `aria-label` are what names them.
  return (
    <nav id="main-sidebar" aria-label="主导航" className={styles.sidebar} data-collapsed={collapsed || undefined}>
      <div className={styles.brand}>
        <img src={appAvatarImageUrl} alt="" className={styles.robot} />
        {!collapsed && (
          <div className={styles.names}>
            <strong className={styles.product}>Tovira</strong>
            <p className={styles.tagline}>{uiTexts.tagline}</p>
          </div>
        )}
        <IconButton
          icon={collapsed ? PanelLeftOpen : PanelLeftClose}
          label={collapsed ? '展开侧边栏' : '收起侧边栏'}
          size="small"
          iconSize={16}
          aria-expanded={!collapsed}
          aria-controls="main-sidebar"
          onClick={onToggle}
        />
      </div>

      <div className={styles.entries}>
        {entries.map(({ id, label, icon: Icon }) => (
          <button
            key={id}
            type="button"
            title={label}
            aria-label={label}
            aria-current={id === activePage ? 'page' : undefined}
            data-app-page={id}
            className={styles.entry}
            onClick={() => onNavigate(id)}
          >
            <Icon size={collapsed ? 20 : 18} aria-hidden />
            {!collapsed && label}
          </button>
        ))}
      </div>

      {collapsed ? (
        <div className={styles.account}>
          <button type="button" title="个人中心" aria-label="个人中心" onClick={openPersonalCenter}>
            <img src={avatarUrl} alt="" className={styles.avatar} />
          </button>
          <IconButton icon={Coins} label="充值积分" size="large" iconSize={18} onClick={onRecharge} />
          <IconButton icon={LogOut} label="退出登录" size="large" iconSize={18} onClick={onLogout} />
        </div>
      ) : (
        <WalletBadge
          avatarUrl={avatarUrl}
          session={session}
          wallet={wallet}
          onOpenPersonalCenter={openPersonalCenter}
          onRecharge={onRecharge}
          onLogout={onLogout}
        />
      )}
    </nav>
  );
}
