/*
 * Shows the session's videos in a grid, with a head for clearing and exporting above and a panel
 * for each failed job below. Each result is traced to its job through resolveJob, to find the
 * first frame that serves as its poster.
 */
import { FailurePanel } from '../results/FailurePanel.tsx';
import { ResultEmptyState } from '../results/ResultEmptyState.tsx';
import { ResultGrid } from '../results/ResultGrid.tsx';
import { ResultPaneHead } from '../results/ResultPaneHead.tsx';
import type { VideoGenerationPageProps } from './VideoGenerationPageProps.ts';
import { VideoResultCard } from './VideoResultCard.tsx';
import styles from './VideoResultPane.module.css';
import { VideoResultSummary } from './VideoResultSummary.tsx';

/** The videos of this session. Hiding something here deletes nothing. */
export function VideoResultPane(props: VideoGenerationPageProps) {
  const { results, job, galleryPaths, resolveJob } = props;
  const isEmpty = results.length === 0;
  // The default applies only when the list is left out. An empty list means that nothing is to be
  // shown, and the last job is then not brought back.
  const { failedJobs = job && job.errors.length > 0 ? [job] : [] } = props;
  // The head counts errors, not jobs: two jobs with 2 and 3 errors count as 5 but give two panels.
  // The grid's signature changes when a video is added, removed or moved.
  return (
    <>
      <ResultPaneHead
        errorCount={failedJobs.reduce((count, { errors }) => count + errors.length, 0)}
        obstacle={props.obstacle}
        isEmpty={isEmpty}
        canExport={!isEmpty}
        isExporting={props.isExporting}
        onClear={props.onClearResults}
        onExportAll={props.onExportAll}
      />
      <div className={styles.content}>
        <ResultGrid signature={results.map(({ videoPath }) => videoPath).join('|')}>
          {isEmpty ? <ResultEmptyState mediaType="video" /> : <VideoResultSummary count={results.length} />}
          {results.map((result) => (
            <VideoResultCard
              {...props}
              key={result.videoPath}
              result={result}
              firstFramePath={resolveJob(result)?.request.sourceImagePath}
              isInGallery={galleryPaths.has(result.videoPath)}
            />
          ))}
        </ResultGrid>
        {failedJobs.length > 0 && (
          <div className={styles.failures}>
            {failedJobs.map((failed) => (
              <FailurePanel key={failed.id} job={failed} onDismiss={() => props.onDismissFailure?.(failed)} />
            ))}
          </div>
        )}
      </div>
    </>
  );
}
