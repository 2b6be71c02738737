import { ExportResultNotice } from './ExportResultNotice.tsx';
import { NotificationViewport } from '../ui/NotificationViewport.tsx';
import { StatusToast } from '../ui/StatusToast.tsx';
import { usePage, usePageState } from '../page/usePage.ts';

/** What the page has to say, above everything else. */
export function AppNotices() {
  const { notices } = usePage();
  const toast = usePageState((state) => state.toast);
  const exportNotice = usePageState((state) => state.exportNotice);
  return (
    <NotificationViewport>
      {toast.text && (
        <StatusToast
          key={toast.key}
          message={toast.text}
          tone={toast.tone}
          loading={toast.text.includes('正在')} // only a notice of what is under way says so
          onClose={notices.closeToast}
        />
      )}
      {exportNotice && <ExportResultNotice notice={exportNotice} onClose={notices.closeExportNotice} />}
    </NotificationViewport>
  );
}
