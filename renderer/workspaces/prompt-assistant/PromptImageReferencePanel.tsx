/*
 * Puts the two picture slots of a request side by side and words them for the present mode. The
 * pictures arrive as props and each card gets its own pair of pick and clear callbacks, so the
 * parent owns the files and this panel only routes clicks. While busy, both cards are disabled
 * together.
 */
import type { ImportedImage } from '../../../shared/records/images.ts';
import styles from './PromptImageReferencePanel.module.css';
import { PromptImageUploadCard } from './PromptImageUploadCard.tsx';
import type { PromptAssistantMode } from './promptTargets.ts';

/**
 * Needs an entry for each mode, since the panel indexes it without a fallback. The item is the
 * short name that goes into the button text; it stands apart from the title, which may end in
 * "（可选）". For videos the product slot is presented as the first frame, though the props keep their
 * product names.
 */
const texts = {
  image: {
    hint: '商品图用于识别主体；参考图只用于风格与构图',
    product: { title: '商品图', description: '识别外观、颜色、材质与包装', item: '商品图' },
    reference: { title: '参考图（可选）', description: '仅参考风格、光线与构图', item: '参考图' },
  },
  video: {
    hint: '首帧用于识别主体和初始构图；参考图只用于风格',
    product: { title: '视频首帧', description: '识别主体、初始构图与环境', item: '首帧' },
    reference: { title: '参考图（可选）', description: '仅参考风格、光线与构图', item: '参考图' },
  },
  text: {
    hint: '问题图片用于视觉分析；补充图片可提供更多上下文',
    product: { title: '问题图片（可选）', description: '识别、解释或评价图片内容', item: '问题图片' },
    reference: { title: '补充图片（可选）', description: '提供第二张图片作为上下文', item: '补充图片' },
  },
};

interface PromptImageReferencePanelProps {
  mediaType: PromptAssistantMode;
  /**
   * Null means that the slot is empty, which changes both the button text and the look of the
   * card.
   */
  productImage: ImportedImage | null;
  referenceImage: ImportedImage | null;
  busy: boolean;
  onPickProduct: () => void;
  onPickReference: () => void;
  onClearProduct: () => void;
  onClearReference: () => void;
}

export function PromptImageReferencePanel({
  mediaType,
  productImage,
  referenceImage,
  busy,
  onPickProduct,
  onPickReference,
  onClearProduct,
  onClearReference,
}: PromptImageReferencePanelProps) {
  const { hint, product, reference } = texts[mediaType];
  // For the item "首帧" an empty slot gives "上传首帧" and a filled one "重新上传首帧".
  const actionText = (image: ImportedImage | null, item: string): string => `${image ? '重新上传' : '上传'}${item}`;
  return (
    <section className={styles.panel}>
      <h3>图片参考</h3>
      <p className="faint">{hint}</p>
      <PromptImageUploadCard
        title={product.title}
        description={product.description}
        image={productImage}
        actionText={actionText(productImage, product.item)}
        variant="product"
        disabled={busy}
        onPick={onPickProduct}
        onClear={onClearProduct}
      />
      <PromptImageUploadCard
        title={reference.title}
        description={reference.description}
        image={referenceImage}
        actionText={actionText(referenceImage, reference.item)}
        variant="reference"
        disabled={busy}
        onPick={onPickReference}
        onClear={onClearReference}
      />
    </section>
  );
}
