import { appAvatarImageUrl } from '../../assets/pictures.ts';
import { usePage, usePageState } from '../../app-shell/usePage.ts';
import { listVisibleVideos } from '../deriveVideoWorkspace.ts';
import { FailurePanel } from '../FailurePanel.tsx';
import { ResultEmptyState } from '../ResultEmptyState.tsx';
import { ResultGrid } from '../ResultGrid.tsx';
import { ResultPaneHead } from '../ResultPaneHead.tsx';
import summaryStyles from '../ResultSummary.module.css';
import { VideoResultCard } from './VideoResultCard.tsx';

/** The videos of this session. Hiding something here deletes nothing. */
export function VideoResultPane() {
  const { store, exports } = usePage();
  const results = usePageState(listVisibleVideos);
  const job = usePageState((state) => state.activeVideoJob);
  const isExporting = usePageState((state) => state.exportPhase === 'running');
  const isEmpty = results.length === 0;
  const failedJob = job && job.errors.length > 0 ? job : null;
  return (
    <>
      <ResultPaneHead
        errorCount={failedJob?.errors.length ?? 0}
        isEmpty={isEmpty}
        canExport={!isEmpty}
        isExporting={isExporting}
        onClear={() =>
          store.set((state) => ({
            dismissedVideoPaths: new Set([
              ...state.dismissedVideoPaths,
              ...state.videoResults.map(({ videoPath }) => videoPath),
            ]),
          }))
        }
        onExportAll={() => void exports.exportSessionVideos()}
      />
      <ResultGrid signature={results.map(({ videoPath }) => videoPath).join('|')}>
        {failedJob && <FailurePanel job={failedJob} />}
        {isEmpty && !failedJob && <ResultEmptyState mediaType="video" />}
        {!isEmpty && <VideoResultSummary count={results.length} />}
        {results.map((result) => (
          <VideoResultCard key={result.videoPath} result={result} />
        ))}
      </ResultGrid>
    </>
  );
}

function VideoResultSummary({ count }: { count: number }) {
  return (
    <div className={summaryStyles.summary}>
      <img src={appAvatarImageUrl} alt="" />
      <strong>{count} 个商品视频已生成</strong>
      <p>点击视频可完整预览，也可以加入图库或直接导出。</p>
    </div>
  );
}
