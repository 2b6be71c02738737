/*
 * Shows the pictures gathered in a node as a row of buttons that open a preview and can be dragged
 * away, or a hint while there are none. The display mode is read from the node, and the toggle
 * only asks the caller to change it.
 */
import { Button } from '../../ui/Button.tsx';
import type { DisplayedCanvasNode } from '../runs/displayedNodes.ts';
import type { ImageDragStart } from '../stage/imageDrags.ts';
import { DraggableImage } from './DraggableImage.tsx';
import styles from './ImagePanels.module.css';

interface InfiniteCollectionPanelProps {
  /**
   * For a preview the caller gets a copy of this node with `resultPath` set to the clicked
   * picture, so the node in the store keeps its own path.
   */
  node: DisplayedCanvasNode;
  /** With the picture as the node's `resultPath`. */
  onPreview: (node: DisplayedCanvasNode) => void;
  onDragImage: ImageDragStart;
  onToggle: () => void;
}

/** Everything that flows into the node. */
export function InfiniteCollectionPanel({ node, onPreview, onDragImage, onToggle }: InfiniteCollectionPanelProps) {
  // The same path may occur twice, which is why the buttons are keyed by place.
  const { resultPaths: paths = [] } = node;
  const hasImages = paths.length > 0;
  // An empty node counts as `scroll` whatever it has stored, which keeps the disabled button at
  // 展示. The stored mode is back in force with the first picture.
  const displayMode = (hasImages && node.mediaDisplayMode) || 'scroll';
  return (
    <section aria-label="汇总结果" data-card-action className={styles.panel}>
      <header>
        <span>{paths.length} 张</span>
        <Button size="small" disabled={!hasImages} title={hasImages ? undefined : '暂无可展示结果'} onClick={onToggle}>
          {displayMode === 'expanded' ? '隐藏' : '展示'}
        </Button>
      </header>
      {hasImages ? (
        <div className={styles.collection} data-keeps-wheel data-mode={displayMode}>
          {paths.map((path, index) => (
            <button
              // oxlint-disable-next-line react/no-array-index-key -- a picture may come from several nodes
              key={index}
              type="button"
              title={`预览汇总结果 ${index + 1}`}
              onClick={() => onPreview({ ...node, resultPath: path })}
            >
              <DraggableImage path={path} alt={`汇总结果 ${index + 1}`} onDragImage={onDragImage} />
            </button>
          ))}
        </div>
      ) : (
        <p className={styles.empty}>连接生成节点后，这里会汇总显示全部输出图片</p>
      )}
    </section>
  );
}
