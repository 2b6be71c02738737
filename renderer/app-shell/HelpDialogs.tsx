/*
 * Mounts the tutorial and the feedback form next to each other, each drawn only while its own flag
 * in the page state is set. Closing either one just puts its flag back to false.
 */
import { useEffect, useState } from 'react';
import { FeedbackDialog } from '../account/FeedbackDialog.tsx';
import { createLazyScreen } from '../ui/createLazyScreen.tsx';
import styles from './HelpDialogs.module.css';
import { usePage, usePageState } from '../page/usePage.ts';

/**
 * The module has a named export, so it is wrapped into the `default` shape here. The import runs
 * only when this function is called.
 */
const LazyTutorialCenter = createLazyScreen(
  async () => ({ default: (await import('../settings/tutorial/TutorialCenter.tsx')).TutorialCenter }),
  '使用教程',
);

/** What the settings open for somebody who needs help. */
export function HelpDialogs() {
  return (
    <>
      <OpenTutorial />
      <OpenFeedback />
    </>
  );
}

/**
 * Stays mounted while the manual is closed, so a version fetched earlier is still there at the
 * next opening, until the new answer replaces it.
 */
function OpenTutorial() {
  const { store, bridge, navigation } = usePage();
  const isOpen = usePageState((state) => state.isTutorialOpen);
  const [version, setVersion] = useState<string>();
  useEffect(() => {
    if (!isOpen) return;
    // The cleanup lowers this when the manual closes or the component goes away, so a late answer
    // is dropped instead of being set.
    let isWanted = true;
    bridge.getAppUpdateStatus().then(
      ({ currentVersion }) => isWanted && setVersion(currentVersion),
      () => undefined, // the manual does without
    );
    return () => {
      isWanted = false;
    };
  }, [bridge, isOpen]);
  return (
    isOpen && (
      <div className={styles.arriving}>
        <LazyTutorialCenter
          currentVersion={version}
          onClose={() => store.set({ isTutorialOpen: false })}
          onNavigate={navigation.openTutorialDestination}
        />
      </div>
    )
  );
}

/**
 * Nothing here closes the form after a submission: `submitFeedbackFromDialog` clears the flag
 * itself once the bridge has accepted it, and a rejection leaves the form open with what was
 * typed.
 */
function OpenFeedback() {
  const { store, session } = usePage();
  const isOpen = usePageState((state) => state.isFeedbackOpen);
  return (
    isOpen && (
      <FeedbackDialog
        onClose={() => store.set({ isFeedbackOpen: false })}
        onSubmit={session.submitFeedbackFromDialog}
      />
    )
  );
}
