/*
 * Shows the results of a node, either one video or a strip of pictures to choose among.
 * NodeResults decides whether there is anything to show and which of the two it is. The strip
 * reports output indices, and Candidates joins them with the node or its id to call the matching
 * action on nodes.
 */
import { toFileUrl } from '../../utils/toFileUrl.ts';
import type { DisplayedCanvasNode } from '../runs/displayedNodes.ts';
import { startInfiniteImageDrag } from '../stage/imageDrags.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import { InfiniteCandidateStrip } from './InfiniteCandidateStrip.tsx';
import { hasNodeResultPreview, nodeResultMediaType } from './nodeKinds.ts';
import styles from './NodeResults.module.css';
import { ResultActions } from './ResultActions.tsx';

/** What the node has made, below its settings. */
export function NodeResults({ node }: { node: DisplayedCanvasNode }) {
  const isVideo = nodeResultMediaType(node) === 'video';
  // Pictures need at least one candidate, so a node whose outputs were all dismissed shows no
  // section. A video is not held to that.
  if (!hasNodeResultPreview(node) || (!isVideo && node.candidateSet.candidates.length === 0)) return null;
  return (
    <section data-card-action className={styles.results}>
      <h4>生成结果</h4>
      {isVideo ? <Video node={node} /> : <Candidates node={node} />}
    </section>
  );
}

/**
 * The ! on resultPath takes for granted that NodeResults has let the node through first.
 */
function Video({ node }: { node: DisplayedCanvasNode }) {
  const { nodes } = useCanvas();
  return (
    <>
      <button
        type="button"
        title="预览生成结果"
        aria-label="预览生成结果"
        className={styles.video}
        onClick={() => nodes.previewCanvasNode(node)}
      >
        <video src={toFileUrl(node.resultPath!)} muted preload="metadata" />
      </button>
      <ResultActions node={node} />
    </>
  );
}

function Candidates({ node }: { node: DisplayedCanvasNode }) {
  const { nodes, runs } = useCanvas();
  const { id, candidateSet } = node;
  // Everything but 'run' locks the strip: a node that can be canceled, is being canceled or waits
  // on a running workflow.
  const isAtWork = useCanvasState(() => runs.findRunControl(id) !== 'run');
  // The state holds one key for the whole canvas, made of node id and output index. "n1:2" gives 2
  // on node n1, if that output is still a candidate, and undefined on other nodes.
  const pendingOutputIndex = useCanvasState(({ pendingCandidateKey }) =>
    candidateSet.candidates
      .map(({ outputIndex }) => outputIndex)
      .find((index) => pendingCandidateKey === `${id}:${index}`),
  );
  return (
    <InfiniteCandidateStrip
      candidateSet={candidateSet}
      disabled={isAtWork}
      pendingOutputIndex={pendingOutputIndex}
      onSelect={(index) => void nodes.toggleCandidateOutput(id, index)}
      onPreview={(index) => nodes.previewCanvasNode(node, index)}
      onEdit={(index) => void nodes.openCanvasRepair(id, index)}
      onToggleManualRevision={(index, enabled) => void nodes.setManualRevisionEnabled(id, index, enabled)}
      onAddToGallery={(index) => void nodes.addCanvasResultToGallery(node, index)}
      onDelete={(index) => void nodes.dismissCandidateOutput(id, index)}
      onDragStart={(event, index) => {
        // Looked up by output index, not by position: once output 0 is dismissed, output 1 stands
        // first in the list.
        const candidate = candidateSet.candidates.find(({ outputIndex }) => outputIndex === index);
        if (candidate) startInfiniteImageDrag(event, candidate.displayPath);
      }}
    />
  );
}
