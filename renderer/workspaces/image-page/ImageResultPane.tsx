/*
 * Shows the visible image results and failures of the session, with controls to clear or export
 * them. Hiding works through two sets in the store, picture paths and failure keys, which
 * listVisibleImageWorks takes into account when it derives the lists shown here. Each failure
 * becomes a card that can be retried, adjusted or dismissed, and each result becomes a tile told
 * whether its picture is in the gallery.
 */
import type { FailureEntry } from '../../page/AppState.ts';
import { useGalleryPaths, usePage, usePageState } from '../../page/usePage.ts';
import { findImageObstacle, listVisibleImageWorks } from '../deriveImageWorkspace.ts';
import { FailureStack } from '../results/FailureStack.tsx';
import { ImageResultSummary } from '../results/ImageResultSummary.tsx';
import { workExportName } from '../../works/pictureNames.ts';
import { failedPresetIds } from '../../works/jobRecords.ts';
import { ResultEmptyState } from '../results/ResultEmptyState.tsx';
import { ResultFailureCard } from '../results/ResultFailureCard.tsx';
import { ResultPaneHead } from '../results/ResultPaneHead.tsx';
import { ResultGrid } from '../results/ResultGrid.tsx';
import { ImageResultTile } from './ImageResultTile.tsx';

/** What this session has made. Hiding something here deletes nothing. */
export function ImageResultPane() {
  const { store, exports } = usePage();
  // These lists leave out what was hidden, and the signature stands for the same visible set,
  // which the grid receives along with its children.
  const { results, failures, signature } = usePageState(listVisibleImageWorks);
  // Counts hidden results too, so export all stays available after the pane has been cleared.
  const hasResults = usePageState((state) => state.imageResults.length > 0);
  const obstacle = usePageState(findImageObstacle);
  const isExporting = usePageState((state) => state.exportPhase === 'running');
  const galleryPaths = useGalleryPaths();
  // Failures count as content: with no results and one failure the pane shows the card, not the
  // empty state.
  const isEmpty = results.length + failures.length === 0;
  // Adds every current result and failure to the sets, including those already hidden, which a Set
  // simply absorbs. New sets are built instead of changing the old ones, so that the store sees a
  // new value. Results that arrive later have paths not in the set and will show.
  const hideAll = (): void =>
    store.set((state) => ({
      dismissedImagePaths: new Set([...state.dismissedImagePaths, ...state.imageResults.map((it) => it.imagePath)]),
      dismissedFailureKeys: new Set([...state.dismissedFailureKeys, ...state.imageFailures.map((it) => it.key)]),
    }));
  return (
    <>
      <ResultPaneHead
        errorCount={failures.length}
        obstacle={obstacle}
        isEmpty={isEmpty}
        canExport={hasResults}
        isExporting={isExporting}
        onClear={hideAll}
        onExportAll={() => void exports.exportSessionImages()}
      />
      <ResultGrid signature={signature}>
        {isEmpty ? (
          <ResultEmptyState mediaType="image" />
        ) : (
          <>
            <ImageResultSummary count={results.length} failureCount={failures.length} />
            <FailureCards failures={failures} />
            {results.map((result) => (
              <ImageResultTile
                key={`${result.presetId}-${result.imagePath}`}
                result={result}
                isInGallery={galleryPaths.has(result.imagePath)}
                isExporting={isExporting}
              />
            ))}
          </>
        )}
      </ResultGrid>
    </>
  );
}

/**
 * Retry is offered while the job still has failed presets and hands over the whole job, not a
 * single preset. Adjusting is offered only for errors that are not retryable, where repeating the
 * same request would not help. Dismissing hides the one card by its key and leaves the job as it
 * is.
 */
function FailureCards({ failures }: { failures: FailureEntry[] }) {
  const { store, imageGeneration } = usePage();
  return (
    <FailureStack>
      {failures.map(({ key, job, error }) => (
        <ResultFailureCard
          key={key}
          error={error}
          photoName={job.sourceImagePath && workExportName(job, job.sourceImagePath)}
          canRetry={failedPresetIds(job).length > 0}
          onRetry={() => imageGeneration.retryFailedTemplates(job)}
          onAdjust={error.retryable ? undefined : () => void imageGeneration.adjustFailedJob(job)}
          onDismiss={() =>
            store.set((state) => ({ dismissedFailureKeys: new Set([...state.dismissedFailureKeys, key]) }))
          }
        />
      ))}
    </FailureStack>
  );
}
