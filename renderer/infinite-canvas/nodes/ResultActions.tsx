import { Button } from '../../ui/Button.tsx';
import styles from './ResultActions.module.css';

interface ResultActionsProps {
  onPreview: () => void;
  onAddToGallery: () => void;
}

/** Stand below the one result of a card. */
export const ResultActions = ({ onPreview, onAddToGallery }: ResultActionsProps) => (
  <div className={styles.actions}>
    <Button size="small" onClick={onPreview}>
      预览
    </Button>
    <Button size="small" onClick={onAddToGallery}>
      入库
    </Button>
  </div>
);
