/*
 * Shows the current toast and the result of an export in one viewport. Both come from the page
 * state and are closed through the notices actions.
 */
import { ExportResultNotice } from './ExportResultNotice.tsx';
import { NotificationViewport } from '../ui/NotificationViewport.tsx';
import { StatusToast } from '../ui/StatusToast.tsx';
import { usePage, usePageState } from '../page/usePage.ts';

/** What the page has to say, above everything else. */
export function AppNotices() {
  const { notices } = usePage();
  // Empty text means no toast. The key lets the same text appear anew as a separate toast when it
  // is announced again.
  const toast = usePageState((state) => state.toast);
  const exportNotice = usePageState((state) => state.exportNotice);
  // One running activity is enough. The flag says nothing about the toast's own subject: any toast
  // shown meanwhile gets `loading`.
  const isBusy = usePageState(
    (state) =>
      state.isGeneratingImages || state.isGeneratingVideo || state.isRefreshing || state.exportPhase === 'running',
  );
  return (
    <NotificationViewport>
      {toast.text && (
        <StatusToast
          key={toast.key}
          message={toast.text}
          tone={toast.tone}
          loading={isBusy}
          onClose={notices.closeToast}
        />
      )}
      {exportNotice && <ExportResultNotice notice={exportNotice} onClose={notices.closeExportNotice} />}
    </NotificationViewport>
  );
}
