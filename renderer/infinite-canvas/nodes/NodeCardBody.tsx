import { FileOutput, Upload } from 'lucide-react';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { Button } from '../../ui/Button.tsx';
import { describeInfiniteNode } from './describeInfiniteNode.ts';
import { DraggableImage } from './DraggableImage.tsx';
import type { InfiniteCanvasNodeCardProps } from './InfiniteCanvasNodeCard.tsx';
import { InfiniteCollectionPanel } from './InfiniteCollectionPanel.tsx';
import { InfiniteImageQueuePanel } from './InfiniteImageQueuePanel.tsx';
import { InfiniteNodeInlineSettings } from './InfiniteNodeInlineSettings.tsx';
import { InfiniteTextNodeControls } from './InfiniteTextNodeControls.tsx';
import styles from './NodeCardBody.module.css';
import { isGenerationNodeKind } from './nodeKinds.ts';
import { ResultActions } from './ResultActions.tsx';

/** What a card shows between its head and its run button. */
export function NodeCardBody(props: InfiniteCanvasNodeCardProps) {
  const { node, rect, onNodeChange, onSelect, onDragImage } = props;
  const { id, kind, sourcePath, resultPath, queueImagePaths = [] } = node;
  const select = (): void => onSelect(id, false);
  const change = (patch: Partial<WorkflowNode>): void => onNodeChange(id, patch);
  const toggleDisplayMode = (): void =>
    change({ mediaDisplayMode: node.mediaDisplayMode === 'expanded' ? 'scroll' : 'expanded' });

  if (kind === 'upload' && (sourcePath || resultPath)) return <OwnPicture {...props} path={sourcePath || resultPath} />;
  if ((kind === 'result' || kind === 'repairResult') && (resultPath || sourcePath)) {
    return <OwnPicture {...props} path={resultPath || sourcePath} />;
  }
  if (kind === 'imageQueue') {
    return (
      <InfiniteImageQueuePanel
        paths={queueImagePaths}
        names={props.imageNames}
        selectedPaths={node.selectedQueueImagePaths ?? queueImagePaths}
        displayMode={node.mediaDisplayMode ?? 'scroll'}
        onImport={() => props.onImportQueueImages(id)}
        onRemove={(path) => props.onRemoveQueueImage(id, path)}
        onToggleSelection={(path) => props.onToggleQueueImage(id, path)}
        onDropImages={(paths) => props.onDropQueueImages(id, paths)}
        onDragImage={onDragImage}
        onToggle={toggleDisplayMode}
      />
    );
  }
  if (kind === 'collection') {
    return (
      <InfiniteCollectionPanel
        node={node}
        onPreview={props.onPreviewImage}
        onDragImage={onDragImage}
        onToggle={toggleDisplayMode}
      />
    );
  }
  if (kind === 'promptExtract') {
    return (
      <InfiniteTextNodeControls
        node={node}
        nodeWidth={rect.width}
        promptModels={props.promptModels}
        onSelect={select}
        onChange={change}
      />
    );
  }
  if (isGenerationNodeKind(kind)) {
    return (
      <InfiniteNodeInlineSettings
        node={node}
        nodeWidth={rect.width}
        managedImageModels={props.managedImageModels}
        domesticImageModels={props.domesticImageModels}
        managedVideoModels={props.managedVideoModels}
        onSelect={select}
        onChange={change}
        onOpenPromptGenerator={props.onOpenPromptGenerator}
        onSelectReference={() => props.onSelectReference(id)}
        onRemoveReference={() => props.onRemoveReference(id)}
        onDragImage={onDragImage}
        promptInputConnected={props.connectedInputPorts.includes('prompt')}
      />
    );
  }
  if (kind === 'upload' || kind === 'export') {
    const Icon = kind === 'upload' ? Upload : FileOutput;
    return (
      <div className={styles.invitation}>
        <Icon size={20} aria-hidden />
        {kind === 'upload' ? '上传图片' : '连接结果后导出'}
      </div>
    );
  }
  const lines = describeInfiniteNode(
    node,
    props.managedImageModels,
    props.managedVideoModels,
    props.domesticImageModels,
  );
  return (
    <ul className={styles.summary}>
      {lines.map((line) => (
        <li key={line}>{line}</li>
      ))}
    </ul>
  );
}

/** The one picture that an upload or a result is about. */
function OwnPicture({ path = '', ...props }: InfiniteCanvasNodeCardProps & { path: string | undefined }) {
  const { node, onPreviewImage, onNodeChange, onDragImage } = props;
  const { id, kind, title, sourceDimensions } = node;
  const isUpload = kind === 'upload';
  return (
    <div data-card-action className={styles.picture}>
      <button type="button" title="打开预览" onClick={() => onPreviewImage(node)}>
        <DraggableImage
          path={path}
          alt={title}
          onDragImage={onDragImage}
          onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) => {
            // The card takes the picture's shape, which is no edit of the user's.
            if (isUpload && !sourceDimensions && width > 0 && height > 0) {
              onNodeChange(id, { sourceDimensions: { width, height } }, { remember: false });
            }
          }}
        />
      </button>
      {isUpload ? (
        <Button size="small" onClick={() => props.onAttachImage(id)}>
          更改图片
        </Button>
      ) : (
        <ResultActions onPreview={() => onPreviewImage(node)} onAddToGallery={() => props.onAddToGallery(node)} />
      )}
    </div>
  );
}
