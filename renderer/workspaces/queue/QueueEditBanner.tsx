import { Button } from '../../ui/Button.tsx';
import styles from './QueueEditBanner.module.css';

interface QueueEditBannerProps {
  text: string;
  onCancel: () => void;
  onSave: () => void;
}

/** Says that the settings on the page belong to a queue entry, until they are saved or left. */
export function QueueEditBanner({ text, onCancel, onSave }: QueueEditBannerProps) {
  return (
    <div role="status" className={styles.banner}>
      <span>{text}</span>
      <Button size="small" variant="plain" onClick={onCancel}>
        退出编辑
      </Button>
      <Button size="small" variant="tonal" onClick={onSave}>
        保存队列项
      </Button>
    </div>
  );
}
