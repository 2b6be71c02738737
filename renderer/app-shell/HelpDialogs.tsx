import { FeedbackDialog } from '../account/FeedbackDialog.tsx';
import { usePage, usePageState } from './usePage.ts';

/** What the settings open for somebody who needs help. */
export function HelpDialogs() {
  return <OpenFeedback />;
}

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
