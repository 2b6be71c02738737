/*
 * Shows one picture enlarged in a dialog. It has no open state: the parent opens it by rendering
 * it and has to stop rendering it when onClose is called.
 */
import { Dialog } from '../../ui/Dialog.tsx';
import { Picture } from '../../ui/Picture.tsx';
import styles from './PromptImageViewer.module.css';
import { toPromptImageUrl } from './promptDisplay.ts';

interface PromptImageViewerProps {
  /**
   * A file path, turned into a URL on rendering.
   */
  path: string;
  label: string;
  onClose: () => void;
}

export function PromptImageViewer({ path, label, onClose }: PromptImageViewerProps) {
  return (
    <Dialog
      width="confirmation"
      label={`查看${label}`}
      title={label}
      closeLabel="关闭预览"
      isCloseSafe
      closesOutside
      onClose={onClose}
    >
      <Picture src={toPromptImageUrl(path)} alt={label} className={styles.picture} />
    </Dialog>
  );
}
