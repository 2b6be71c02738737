/*
 * Shows the reference picture of a node with buttons to choose, replace or remove it. It keeps no
 * state: the path comes in, and choosing, removing and dragging go out through the callbacks.
 */
import { ImagePlus, Trash2, Upload } from 'lucide-react';
import { IconButton } from '../../ui/IconButton.tsx';
import type { ImageDragStart } from '../stage/imageDrags.ts';
import { DraggableImage } from './DraggableImage.tsx';
import styles from './NodeReferenceImage.module.css';

interface NodeReferenceImageProps {
  /**
   * Without a path an upload icon takes the picture's place, the texts ask for a choice, and there
   * is no remove button.
   */
  path: string | undefined;
  onSelect: () => void;
  onRemove: () => void;
  onDragImage: ImageDragStart;
}

/** Whose style a node's pictures follow. */
export const NodeReferenceImage = ({ path, onSelect, onRemove, onDragImage }: NodeReferenceImageProps) => (
  <div className={styles.reference}>
    <span className={styles.picture}>
      {path ? (
        <DraggableImage path={path} alt="当前参考图" onDragImage={onDragImage} />
      ) : (
        <Upload size={16} aria-hidden />
      )}
    </span>
    <p>
      <strong>{path ? '参考图' : '尚未选择参考图'}</strong>
      影响风格、构图与光线。
    </p>
    <IconButton icon={ImagePlus} size="small" label={path ? '更换节点参考图' : '选择节点参考图'} onClick={onSelect} />
    {path && <IconButton icon={Trash2} size="small" label="删除节点参考图" isDanger onClick={onRemove} />}
  </div>
);
