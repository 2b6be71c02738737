import { Download } from 'lucide-react';
import type { FailureEntry } from '../../app-shell/AppState.ts';
import { uiTexts } from '../../app-shell/uiTexts.ts';
import { usePage, usePageState } from '../../app-shell/usePage.ts';
import { Button } from '../../ui/Button.tsx';
import { Tag } from '../../ui/Tag.tsx';
import { listVisibleImageWorks } from '../deriveImageWorkspace.ts';
import { ImageResultSummary } from '../ImageResultSummary.tsx';
import { failedPresetIds } from '../jobRecords.ts';
import { ResultEmptyState } from '../ResultEmptyState.tsx';
import { ResultFailureCard } from '../ResultFailureCard.tsx';
import { ResultGrid } from '../ResultGrid.tsx';
import styles from './ImageResultPane.module.css';
import { ImageResultTile } from './ImageResultTile.tsx';

/** What this session has made. Hiding something here deletes nothing. */
export function ImageResultPane() {
  const { store, exports } = usePage();
  const { results, failures, signature } = usePageState(listVisibleImageWorks);
  const hasResults = usePageState((state) => state.imageResults.length > 0);
  const isExporting = usePageState((state) => state.exportPhase === 'running');
  const isEmpty = results.length + failures.length === 0;
  const hideAll = (): void =>
    store.set((state) => ({
      dismissedImagePaths: new Set([...state.dismissedImagePaths, ...state.imageResults.map((it) => it.imagePath)]),
      dismissedFailureKeys: new Set([...state.dismissedFailureKeys, ...state.imageFailures.map((it) => it.key)]),
    }));
  return (
    <>
      <header className={styles.head}>
        <h2>生成结果</h2>
        {failures.length > 0 && (
          <Tag tone="danger">
            {failures.length} {uiTexts.errors}
          </Tag>
        )}
        <span className={styles.space} />
        <Button
          size="small"
          variant="plain"
          title="仅清空当前结果区显示，不删除历史作品或本地文件"
          disabled={isEmpty}
          onClick={hideAll}
        >
          全部清空
        </Button>
        <Button
          size="small"
          icon={Download}
          isBusy={isExporting}
          disabled={!hasResults || isExporting}
          onClick={() => void exports.exportSessionImages()}
        >
          全部导出
        </Button>
      </header>
      <ResultGrid signature={signature}>
        {isEmpty ? (
          <ResultEmptyState mediaType="image" />
        ) : (
          <>
            <ImageResultSummary count={results.length} failureCount={failures.length} />
            <FailureCards failures={failures} />
            {results.map((result) => (
              <ImageResultTile key={`${result.presetId}-${result.imagePath}`} result={result} />
            ))}
          </>
        )}
      </ResultGrid>
    </>
  );
}

function FailureCards({ failures }: { failures: FailureEntry[] }) {
  const { store, imageGeneration } = usePage();
  const isGenerating = usePageState((state) => state.isGeneratingImages);
  return failures.map(({ key, job, error }) => (
    <ResultFailureCard
      key={key}
      error={error}
      canRetry={!isGenerating && failedPresetIds(job).length > 0}
      onRetry={() => void imageGeneration.retryFailedTemplates(job)}
      onDismiss={() => store.set((state) => ({ dismissedFailureKeys: new Set([...state.dismissedFailureKeys, key]) }))}
    />
  ));
}
