import { toFileUrl } from '../../utils/toFileUrl.ts';
import { InfiniteCandidateStrip } from './InfiniteCandidateStrip.tsx';
import type { InfiniteCanvasNodeCardProps } from './InfiniteCanvasNodeCard.tsx';
import { hasNodeResultPreview, nodeResultMediaType } from './nodeKinds.ts';
import styles from './NodeResults.module.css';
import { ResultActions } from './ResultActions.tsx';

/** What the node has made, below its settings. */
export function NodeResults(props: InfiniteCanvasNodeCardProps) {
  const { node, candidateSet, onPreviewImage, onAddToGallery, onDragImage } = props;
  const { id, resultPath } = node;
  if (!hasNodeResultPreview(node)) return null;
  const isVideo = nodeResultMediaType(node) === 'video';
  if (!isVideo && candidateSet.candidates.length === 0) return null;
  return (
    <section data-card-action className={styles.results}>
      <h4>生成结果</h4>
      {isVideo ? (
        <>
          <button
            type="button"
            title="预览生成结果"
            aria-label="预览生成结果"
            className={styles.video}
            onClick={() => onPreviewImage(node)}
          >
            <video src={toFileUrl(resultPath!)} muted preload="metadata" />
          </button>
          <ResultActions onPreview={() => onPreviewImage(node)} onAddToGallery={() => onAddToGallery(node)} />
        </>
      ) : (
        <InfiniteCandidateStrip
          candidateSet={candidateSet}
          disabled={props.runControl !== 'run'}
          pendingOutputIndex={props.pendingCandidateOutputIndex}
          onSelect={(index) => props.onSelectOutput(id, index)}
          onPreview={(index) => onPreviewImage(node, index)}
          onEdit={(index) => props.onOpenRepair(id, index)}
          onToggleManualRevision={(index, enabled) => props.onSetManualRevisionEnabled(id, index, enabled)}
          onAddToGallery={(index) => onAddToGallery(node, index)}
          onDelete={(index) => props.onDismissOutput(id, index)}
          onDragStart={(event, index) => {
            const candidate = candidateSet.candidates.find(({ outputIndex }) => outputIndex === index);
            if (candidate) onDragImage(event, candidate.displayPath);
          }}
        />
      )}
    </section>
  );
}
