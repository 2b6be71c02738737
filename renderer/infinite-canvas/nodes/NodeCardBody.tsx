/*
 * Chooses what fills the middle of a card by the node's kind, and ties the chosen panel to the
 * canvas's actions. The kinds are tried in order and the first match returns: a picture of its
 * own, a queue, a collection, a text node, a generation node, an empty upload or export, and at
 * last a plain summary. The panels know nothing of the store; they get values and callbacks from
 * here. Most edits go through `nodes.changeNode`, while the pictures of a queue are changed
 * through `runs`.
 */
import { FileOutput, Upload } from 'lucide-react';
import { listPromptModels } from '../../page/promptModels.ts';
import { Button } from '../../ui/Button.tsx';
import type { DisplayedCanvasNode } from '../runs/displayedNodes.ts';
import { deriveQueueImageNames } from '../runs/queueNodeImages.ts';
import { startInfiniteImageDrag } from '../stage/imageDrags.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import { describeInfiniteNode } from './describeInfiniteNode.ts';
import { DraggableImage } from './DraggableImage.tsx';
import { InfiniteCollectionPanel } from './InfiniteCollectionPanel.tsx';
import { InfiniteImageQueuePanel } from './InfiniteImageQueuePanel.tsx';
import { InfiniteNodeInlineSettings } from './InfiniteNodeInlineSettings.tsx';
import { InfiniteTextNodeControls } from './InfiniteTextNodeControls.tsx';
import styles from './NodeCardBody.module.css';
import { isInfiniteCanvasGenerationNode } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import { ResultActions } from './ResultActions.tsx';

interface NodeCardBodyProps {
  node: DisplayedCanvasNode;
  width: number;
  /**
   * Matters to generation nodes only, where it replaces the editable prompt with a notice.
   */
  promptInputConnected: boolean;
}

/** What a card shows between its head and its run button. */
export function NodeCardBody({ node, width, promptInputConnected }: NodeCardBodyProps) {
  const { stage, nodes, store } = useCanvas();
  // What is left after `promptServiceConfig` is spread into `InfiniteNodeInlineSettings`, so these
  // names must match its props.
  const { promptServiceConfig, ...catalogues } = useCanvasState(({ props }) => ({
    managedImageModels: props.managedImageModels,
    domesticImageModels: props.domesticImageModels,
    managedVideoModels: props.managedVideoModels,
    promptServiceConfig: props.promptServiceConfig,
  }));
  const { id, kind, sourcePath, resultPath } = node;
  const select = (): void => stage.selectCanvasNode(id, false);
  // An unset mode counts as `scroll`, as it does in the panels, so the first toggle gives
  // `expanded`.
  const toggleDisplayMode = (): void =>
    nodes.changeNode(id, { mediaDisplayMode: node.mediaDisplayMode === 'expanded' ? 'scroll' : 'expanded' });

  // Must come before the later `upload` case, which draws the invitation for a node without a
  // picture. An upload prefers its source: with both paths set, `sourcePath` is shown.
  if (kind === 'upload' && (sourcePath || resultPath))
    return <OwnPicture node={node} path={sourcePath || resultPath} />;
  // Here the result goes first and the source only stands in for it. An empty path counts as
  // missing, since `||` passes over it.
  if ((kind === 'result' || kind === 'repairResult') && (resultPath || sourcePath)) {
    return <OwnPicture node={node} path={resultPath || sourcePath} />;
  }
  if (kind === 'imageQueue') return <Queue node={node} onToggle={toggleDisplayMode} />;
  if (kind === 'collection') {
    return (
      <InfiniteCollectionPanel
        node={node}
        onPreview={nodes.previewCanvasNode}
        onDragImage={startInfiniteImageDrag}
        onToggle={toggleDisplayMode}
      />
    );
  }
  // The model list is derived from the service configuration on each drawing, so it follows a
  // change of that configuration.
  if (kind === 'promptExtract') {
    return (
      <InfiniteTextNodeControls
        node={node}
        nodeWidth={width}
        promptModels={listPromptModels(promptServiceConfig)}
        onSelect={select}
        onChange={(patch) => nodes.changeNode(id, patch)}
      />
    );
  }
  // The prompt generator's handler is read from the store at the moment of the request, so the
  // current one is called without the card having to watch it.
  if (isInfiniteCanvasGenerationNode(kind)) {
    return (
      <InfiniteNodeInlineSettings
        node={node}
        nodeWidth={width}
        {...catalogues}
        onSelect={select}
        onChange={(patch) => nodes.changeNode(id, patch)}
        onOpenPromptGenerator={(request) => store.get().props.onOpenPromptGenerator(request)}
        onSelectReference={() => void nodes.selectNodeReferenceImage(id)}
        onRemoveReference={() => void nodes.setNodeReferenceImage(id, undefined, '节点参考图已移除。')}
        onDragImage={startInfiniteImageDrag}
        promptInputConnected={promptInputConnected}
      />
    );
  }
  // An upload gets here only without a picture. The invitation is no action area, so a click on it
  // reaches the card, which then asks for the file.
  if (kind === 'upload' || kind === 'export') {
    const Icon = kind === 'upload' ? Upload : FileOutput;
    return (
      <div className={styles.invitation}>
        <Icon size={20} aria-hidden />
        {kind === 'upload' ? '上传图片' : '连接结果后导出'}
      </div>
    );
  }
  const { managedImageModels, managedVideoModels, domesticImageModels } = catalogues;
  // Each line is also the React key of its list item, so the lines of one node have to differ.
  const lines = describeInfiniteNode(node, managedImageModels, managedVideoModels, domesticImageModels);
  return (
    <ul className={styles.summary}>
      {lines.map((line) => (
        <li key={line}>{line}</li>
      ))}
    </ul>
  );
}

/**
 * Binds the queue panel to the queue actions in `runs`. Removing and toggling go through
 * `tellFailure`, while import and drop are started without waiting for them.
 */
function Queue({ node, onToggle }: { node: DisplayedCanvasNode; onToggle: () => void }) {
  const { runs, tellFailure } = useCanvas();
  // Spread after the node's own `queueImageNames`, so for a file that both know, the derived name
  // wins.
  const names = useCanvasState(deriveQueueImageNames);
  // A selection that was never set means that all pictures take part, while an empty list means
  // none. With two pictures and no selection stored, both are ticked.
  const { id, queueImagePaths = [], selectedQueueImagePaths = queueImagePaths, mediaDisplayMode = 'scroll' } = node;
  return (
    <InfiniteImageQueuePanel
      paths={queueImagePaths}
      names={{ ...node.queueImageNames, ...names }}
      selectedPaths={selectedQueueImagePaths}
      displayMode={mediaDisplayMode}
      onImport={() => void runs.importQueueNodeImages(id)}
      onRemove={(path) => tellFailure(runs.removeQueueNodeImage(id, path))}
      onToggleSelection={(path) => tellFailure(runs.toggleQueueNodeImage(id, path))}
      onDropImages={(paths) => void runs.dropQueueNodeImages(id, paths)}
      onDragImage={startInfiniteImageDrag}
      onToggle={onToggle}
    />
  );
}

/** The one picture that an upload or a result is about. */
function OwnPicture({ node, path = '' }: { node: DisplayedCanvasNode; path: string | undefined }) {
  // The picture lies in an action area, so a click on it opens the preview without the card asking
  // an upload for a new file. That is why an upload has a button of its own for the change.
  const { nodes } = useCanvas();
  const { id, kind, title, sourceDimensions } = node;
  const isUpload = kind === 'upload';
  // While the size is unknown, the whole file is loaded, because a small copy would report its own
  // measures as natural ones. Once the size is stored this turns false, so later loads no longer
  // write to the node and a small copy will do.
  const isUnknown = isUpload && !sourceDimensions;
  return (
    <div data-card-action className={styles.picture}>
      <button type="button" title="打开预览" onClick={() => nodes.previewCanvasNode(node)}>
        <DraggableImage
          path={path}
          alt={title}
          isWhole={isUnknown}
          onDragImage={startInfiniteImageDrag}
          onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) => {
            // The card takes the picture's shape, which is no edit of the user's.
            if (isUnknown && width > 0 && height > 0) {
              // Reached only with both measures above zero, so a picture that reports no size of
              // its own can't give the card an empty shape.
              nodes.changeNode(id, { sourceDimensions: { width, height } }, { remember: false });
            }
          }}
        />
      </button>
      {isUpload ? (
        <Button size="small" onClick={() => void nodes.pickUploadNodeImage(id)}>
          更改图片
        </Button>
      ) : (
        <ResultActions node={node} />
      )}
    </div>
  );
}
