/*
 * Offers preview and adding to the gallery for a card with a single result. Neither call names an
 * output index, unlike those made from the candidate strip.
 */
import { Button } from '../../ui/Button.tsx';
import type { DisplayedCanvasNode } from '../runs/displayedNodes.ts';
import { useCanvas } from '../useCanvas.ts';
import styles from './ResultActions.module.css';

/** Stand below the one result of a card. */
export function ResultActions({ node }: { node: DisplayedCanvasNode }) {
  const { nodes } = useCanvas();
  return (
    <div className={styles.actions}>
      <Button size="small" onClick={() => nodes.previewCanvasNode(node)}>
        预览
      </Button>
      <Button size="small" onClick={() => void nodes.addCanvasResultToGallery(node)}>
        入库
      </Button>
    </div>
  );
}
