/*
 * Builds the page object once, hands it down by context and draws either the sign-in screen or the
 * workbench, depending on the session. The workbench frames the active screen with title bar,
 * sidebar, notices and dialogs, and navigation works by changing the state that these read. Error
 * boundaries stand at two levels: one around everything but the confirmation, and one around the
 * active screen, so that a broken screen leaves the sidebar usable.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { GalleryScreen } from '../account/gallery/GalleryScreen.tsx';
import { PersonalCenterScreen } from '../account/personal-center/PersonalCenterScreen.tsx';
import { appAvatarImageUrl } from '../assets/pictures.ts';
import { resolveAvatarImageSrc } from '../settings/personalization/resolveAvatarImageSrc.ts';
import { useAccountAvatarSync } from '../settings/personalization/useAccountAvatarSync.ts';
import { usePersonalizationPreferences } from '../settings/personalization/usePersonalizationPreferences.ts';
import { easeOut, entrance } from '../ui/entrance.ts';
import { ImageGenerationPage } from '../workspaces/image-page/ImageGenerationPage.tsx';
import { VideoGenerationScreen } from '../workspaces/video-page/VideoGenerationScreen.tsx';
import { ActivityStrip } from './ActivityStrip.tsx';
import { AppBackdrop } from './AppBackdrop.tsx';
import { AppDialogs, OpenConfirmation } from './AppDialogs.tsx';
import { AppNotices } from './AppNotices.tsx';
import styles from './AppRoot.module.css';
import type { AppPage, AppState } from '../page/AppState.ts';
import { createLazyScreen } from '../ui/createLazyScreen.tsx';
import { createPage } from './createPage.ts';
import { LazyScreenErrorBoundary } from '../ui/LazyScreenErrorBoundary.tsx';
import { AuthScreen } from './login/AuthScreen.tsx';
import { MainSidebar } from './MainSidebar.tsx';
import { uiTexts } from '../ui/uiTexts.ts';
import { PageReference, usePage, usePageState } from '../page/usePage.ts';
import { pageTitle, WindowTitleBar } from './WindowTitleBar.tsx';

/**
 * The settings module has a named export, which is put under `default` here for the lazy loader.
 */
const LazySettingsPage = createLazyScreen(
  async () => ({ default: (await import('../settings/SettingsScreen.tsx')).SettingsScreen }),
  uiTexts.settingsPage,
);
/**
 * Both are used as refs on the page element and made once for the module: a ref function created
 * during rendering would be detached and attached again at every render.
 */
const fadeIn = entrance({ opacity: 0 }, { duration: 240, easing: easeOut.cubic });
const galleryFadeIn = entrance({ opacity: 0 }, { duration: 180, easing: easeOut.quadratic });

/** The page: what it shows follows from its state. */
export function AppRoot() {
  // The initializer form keeps createPage from running again at later renders; everything below
  // shares this one page.
  const [page] = useState(() => createPage(window.lensmora));
  // What `start` returns goes to React as the cleanup of the effect, so it ends what was started
  // when the root is unmounted.
  useEffect(() => page.start(), [page]);
  return (
    <PageReference value={page}>
      <Frame />
    </PageReference>
  );
}

/**
 * The confirmation stands outside the boundary, so a question can still be shown and answered when
 * the workbench can't be drawn.
 */
function Frame() {
  const isSignedIn = usePageState((state) => state.session !== null);
  return (
    <div className={styles.frame}>
      <Recoverable label="工作台">{isSignedIn ? <Workbench /> : <SignIn />}</Recoverable>
      <OpenConfirmation />
    </div>
  );
}

/** What can't be drawn says so in its place, and is drawn anew at a press, or as soon as other records have come. */
function Recoverable({ label, children }: { label: string; children: ReactNode }) {
  const { store } = usePage();
  // Serves as the key of the boundary: raising it discards the failed boundary and all below it,
  // along with their local state, and mounts them afresh.
  const [failures, setFailures] = useState(0);
  return (
    <LazyScreenErrorBoundary
      key={failures}
      label={label}
      watchContent={(callback) => store.watch(listRecords, callback)}
      onRetry={() => setFailures(failures + 1)}
    >
      {children}
    </LazyScreenErrorBoundary>
  );
}

/**
 * The records whose change gives a failed screen another try. A screen that draws from something
 * not listed here comes back only at a press.
 */
const listRecords = (state: AppState): unknown[] => [
  state.historyJobs,
  state.trashedJobs,
  state.galleryItems,
  state.wallet,
  state.transactions,
  state.transactionPage,
  state.usageAnalytics,
  state.managedImageModels,
  state.domesticImageModels,
  state.managedVideoModels,
  state.promptConfig,
];

/**
 * Any page without a case of its own gets the image page. 'settings' doesn't come here, as
 * Workbench draws it itself.
 */
function ActivePage({ page }: { page: AppPage }) {
  if (page === 'video') return <VideoGenerationScreen />;
  if (page === 'gallery') return <GalleryScreen />;
  if (page === 'personal') return <PersonalCenterScreen />;
  return <ImageGenerationPage />;
}

/**
 * Signing in takes two steps: `authenticate` is handed over for the attempt, `adoptSession` for
 * its success. Once the state holds a session, Frame swaps this screen for the workbench.
 */
function SignIn() {
  const { session } = usePage();
  // Nobody is signed in yet, so there is no account whose preferences could be asked for.
  usePersonalizationPreferences(null);
  return (
    <>
      <WindowTitleBar />
      <AuthScreen onAuthenticate={session.authenticate} onAuthenticated={session.adoptSession} />
    </>
  );
}

/**
 * Must be mounted only with a session, as Frame does: the assertion on `state.session` below
 * relies on it.
 */
function Workbench() {
  const { navigation, session: sessionActions } = usePage();
  const { session, wallet, activePage, galleryViewMode, isCollapsed } = usePageState((state) => ({
    session: state.session!,
    wallet: state.wallet,
    activePage: state.page,
    galleryViewMode: state.galleryViewMode,
    isCollapsed: state.isSidebarCollapsed,
  }));
  const isRefreshing = usePageState((state) => state.isRefreshing);
  const exportPhase = usePageState((state) => state.exportPhase);
  // Read once here and shared, so that the sidebar's avatar, the avatar sync and the settings page
  // all work on the same preferences, those of the signed-in account.
  const look = usePersonalizationPreferences(session.accountId);
  const avatarSync = useAccountAvatarSync(session, look);
  // The settings are drawn apart from the other screens because they need `look` and `avatarSync`
  // from here. The key of the page element joins page and user, so changing either mounts a new
  // element: the screen starts with fresh local state and fades in again.
  const isSettings = activePage === 'settings';
  const Page = isSettings ? 'div' : 'main'; // the settings name themselves by what they show
  return (
    <>
      <AppBackdrop />
      <WindowTitleBar activePage={activePage} galleryViewMode={galleryViewMode} />
      <ActivityStrip isRefreshing={isRefreshing} exportPhase={exportPhase} />
      <div className={styles.shell}>
        <MainSidebar
          avatarUrl={resolveAvatarImageSrc(look.preferences, appAvatarImageUrl)}
          collapsed={isCollapsed}
          activePage={activePage}
          session={session}
          wallet={wallet}
          onToggle={navigation.toggleSidebar}
          onNavigate={navigation.navigateToPage}
          onRecharge={navigation.openRechargePage}
          onLogout={sessionActions.logoutWithGuards}
        />
        <Page
          key={`${activePage}-${session.userId}`}
          ref={activePage === 'gallery' ? galleryFadeIn : fadeIn}
          aria-label={isSettings ? undefined : pageTitle(activePage, galleryViewMode)}
          className={styles.page}
        >
          {isSettings ? (
            <LazySettingsPage look={look} avatarSync={avatarSync} />
          ) : (
            <Recoverable label={pageTitle(activePage, galleryViewMode)}>
              <ActivePage page={activePage} />
            </Recoverable>
          )}
        </Page>
        <AppNotices />
      </div>
      <AppDialogs />
    </>
  );
}
