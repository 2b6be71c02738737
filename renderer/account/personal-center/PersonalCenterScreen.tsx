/*
 * Connects the personal centre to the app's store and services. State flows down as props chosen
 * from the store, and each callback goes to the service in charge, whose changes to the store
 * reach the page at the next render. Nothing is kept here.
 */
import { useGalleryPaths, usePage, usePageState } from '../../page/usePage.ts';
import { withTodayUsage } from '../../page/withTodayUsage.ts';
import { toExportImageEntry } from '../../works/pictureNames.ts';
import { PersonalCenterPage } from './PersonalCenterPage.tsx';

/** Joins the personal centre to the state of the app. */
export function PersonalCenterScreen() {
  // Some methods are handed on as they are, such as `history.previewJobImages`. They are then
  // called without their object, so they must not depend on `this`.
  const { store, session, status, payments, history, gallery, exports, imageInputs, deletion } = usePage();
  // Renames and unwraps the state for the page: the ledger page and the analytics each hold value,
  // loading and error together, and `isHistoryRead` is turned round. The wallet gets today's use
  // from the transactions for display only; the store keeps its own, and a null wallet stays null.
  const shown = usePageState((state) => ({
    wallet: state.wallet && withTodayUsage(state.wallet, state.transactions),
    jobs: state.historyJobs,
    isReadingJobs: !state.isHistoryRead,
    trashedJobs: state.trashedJobs,
    transactions: state.transactions,
    transactionPage: state.transactionPage.value,
    transactionPageLoading: state.transactionPage.isLoading,
    transactionPageError: state.transactionPage.error,
    usageAnalytics: state.usageAnalytics.value,
    usageAnalyticsLoading: state.usageAnalytics.isLoading,
    usageAnalyticsError: state.usageAnalytics.error,
    activeTab: state.personalCenterTab,
  }));
  // Lets the page mark works that are already in the gallery.
  const galleryPaths = useGalleryPaths();
  return (
    <PersonalCenterPage
      {...shown}
      galleryPaths={galleryPaths}
      onTabChange={(personalCenterTab) => {
        // The tab is set first, and the refresh runs in the background, so switching never waits
        // for the server. `void` marks calls whose promise is dropped on purpose, as these props
        // return nothing.
        store.set({ personalCenterTab });
        // An order that was left open may have been paid since.
        if (personalCenterTab === 'recharge') status.refreshInBackground();
      }}
      onLoadUsageAnalytics={(days) => void status.loadUsageAnalytics(days)}
      onLoadTransactionPage={(query) => void status.loadTransactionPage(query)}
      onRecharged={(wallet) => {
        // The wallet is stored before the payment is announced, so whatever the announcement sets
        // off finds the new balance.
        store.set({ wallet });
        payments.announcePayment();
      }}
      payments={payments}
      onRefresh={() => void session.manualRefresh()}
      onStop={(job) => void history.stopHistoryJob(job)}
      onTrash={deletion.confirmHistoryJobTrash}
      onTrashImage={(job, result) => deletion.requestImageDeletion(result, job.id, true)}
      onSelectImage={history.previewJobImages}
      onSelectVideo={history.previewJobVideo}
      onRegenerateImage={(job) => void imageInputs.regenerateFromHistory(job)}
      onAddImageToGallery={(job, result) => void gallery.addImageResultToGallery(result, job.id)}
      onAddToGallery={(job) => void gallery.addJobResultsToGallery(job)}
      onExportImage={(job, result) => void exports.exportImageResults([toExportImageEntry(result, job)])}
      onExport={(job) => void exports.exportHistoryJob(job)}
      onBatchDeleteImages={history.trashSelectedImages}
      onBatchExportImages={exports.exportImagesAsZip}
      onRestore={(jobId) => void history.restoreHistoryJobAction(jobId)}
      onDeleteForever={deletion.confirmHistoryJobPurge}
      onRestoreImage={(jobId, resultId) => void history.restoreHistoryImage(jobId, resultId)}
      onDeleteImageForever={deletion.requestPermanentImageDeletion}
    />
  );
}
