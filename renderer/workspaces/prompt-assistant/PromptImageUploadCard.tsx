/*
 * Draws one picture slot in one of two states, decided by the image alone: empty, with an icon and
 * the description, or filled, with the preview, a note that it is uploaded and a button to clear
 * it. Picking stays possible in both, so a filled slot can be replaced directly.
 */
import { ImagePlus, Palette, X } from 'lucide-react';
import type { ImportedImage } from '../../../shared/records/images.ts';
import { Button } from '../../ui/Button.tsx';
import { IconButton } from '../../ui/IconButton.tsx';
import { Picture } from '../../ui/Picture.tsx';
import styles from './PromptImageUploadCard.module.css';

interface PromptImageUploadCardProps {
  title: string;
  description: string;
  image: ImportedImage | null;
  actionText: string;
  /**
   * Affects nothing but the icon of the empty slot.
   */
  variant: 'product' | 'reference';
  /**
   * Blocks picking and clearing alike, so the picture can't be changed from here meanwhile.
   */
  disabled: boolean;
  onPick: () => void;
  onClear: () => void;
}

export function PromptImageUploadCard({
  title,
  description,
  image,
  actionText,
  variant,
  disabled,
  onPick,
  onClear,
}: PromptImageUploadCardProps) {
  // The capital letter matters: JSX would take a lowercase name for an HTML element.
  const Icon = variant === 'product' ? ImagePlus : Palette;
  return (
    <div className={styles.card}>
      {image ? (
        <Picture src={image.previewDataUrl} alt={title} fit="cover" className={styles.picture} />
      ) : (
        <span className={styles.picture}>
          <Icon size={18} aria-hidden />
        </span>
      )}
      <div className={styles.texts}>
        <strong>{title}</strong>
        <span className="faint">{image ? '图片已上传' : description}</span>
        <Button size="small" disabled={disabled} onClick={onPick}>
          {actionText}
        </Button>
      </div>
      {image && (
        <IconButton
          icon={X}
          label="删除图片"
          size="small"
          className={styles.clear}
          disabled={disabled}
          onClick={onClear}
        />
      )}
    </div>
  );
}
