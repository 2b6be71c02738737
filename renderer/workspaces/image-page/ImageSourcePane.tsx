import { ImageUp, Maximize2, Plus, X } from 'lucide-react';
import { type CSSProperties, type DragEvent, useState } from 'react';
import type { ImportedImage } from '../../../shared/records/images.ts';
import { uiTexts } from '../../app-shell/uiTexts.ts';
import { useImageWorkspace, usePage, usePageState } from '../../app-shell/usePage.ts';
import { workflowIllustrationUrl } from '../../assets/pictures.ts';
import { Button } from '../../ui/Button.tsx';
import { classNames } from '../../ui/classNames.ts';
import corners from '../../ui/corners.module.css';
import { IconButton } from '../../ui/IconButton.tsx';
import { Picture } from '../../ui/Picture.tsx';
import { fileNameFromPath } from '../fileNames.ts';
import type { ImagePreviewRecord } from '../previewRecords.ts';
import styles from './ImageSourcePane.module.css';

const formatNote = '支持 JPG / PNG / WebP 格式，单张图片 ≤ 20MB；多张按独立商品处理';

/** The products that wait for their pictures. Files and earlier results can be dropped anywhere on it. */
export function ImageSourcePane() {
  const { imageInputs } = usePage();
  const hasImages = usePageState((state) => state.importedImages.length > 0);
  const [isTarget, setTarget] = useState(false);
  const accept = (event: DragEvent): void => {
    event.preventDefault();
    setTarget(true);
  };
  return (
    <div
      className={styles.pane}
      data-drop-target={isTarget || undefined}
      onDragEnter={accept}
      onDragOver={accept}
      onDragLeave={(event) => {
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setTarget(false);
      }}
      onDrop={(event) => {
        event.preventDefault();
        setTarget(false);
        void imageInputs.dropOnSourcePane(event.dataTransfer);
      }}
    >
      {hasImages ? <ProductImages /> : <EmptySource />}
    </div>
  );
}

function EmptySource() {
  const { imageInputs } = usePage();
  const isTextMode = useImageWorkspace((facts) => facts.isTextMode);
  const choose = (): void => void imageInputs.selectAndImportImages();
  return (
    <div className={styles.empty}>
      <button type="button" className={styles.invitation} onClick={choose}>
        <img src={workflowIllustrationUrl} alt="商品拍摄工作台" />
        <strong>{isTextMode ? '当前为文生图，可直接填写提示词' : uiTexts.clickOrDragUpload}</strong>
        <span>{isTextMode ? '当前模式只发送提示词；添加商品图后会自动切换到商品图生图' : formatNote}</span>
      </button>
      <Button variant="primary" icon={Plus} onClick={choose}>
        {uiTexts.addImages}
      </Button>
    </div>
  );
}

function ProductImages() {
  const { imageInputs } = usePage();
  const images = usePageState((state) => state.importedImages);
  const { activeImage, isTextMode } = useImageWorkspace((facts) => ({
    activeImage: facts.activeImage,
    isTextMode: facts.isTextMode,
  }));
  const choose = (): void => void imageInputs.selectAndImportImages();
  return (
    <>
      <header className={styles.head}>
        <span>已上传 {images.length} 个独立商品</span>
        <Button size="small" variant="plain" icon={Plus} onClick={choose}>
          {uiTexts.addImages}
        </Button>
        <Button size="small" variant="plain" onClick={() => imageInputs.clearImportedImages()}>
          清空全部
        </Button>
      </header>
      <div className={styles.images}>
        {activeImage && <ActiveImage image={activeImage} />}
        <div className={styles.addCard}>
          <ImageUp size={20} aria-hidden />
          <strong>
            {isTextMode ? '文生图只使用提示词，当前商品图不会发送给模型' : '点击上传或拖拽商品主图到此处'}
          </strong>
          <p>{isTextMode ? '添加商品图后会自动切换到商品图生图，也可在生成模式中手动调整' : formatNote}</p>
          <Button onClick={choose}>{uiTexts.selectImage}</Button>
        </div>
      </div>
      {images.length > 1 && <ImageStrip images={images} activePath={activeImage?.sourceImagePath} />}
    </>
  );
}

function ActiveImage({ image }: { image: ImportedImage }) {
  const { store, imageInputs } = usePage();
  const { width, height } = image.dimensions;
  const preview = (): void => {
    const name = fileNameFromPath(image.originalPath, 'source-product.png');
    const record: ImagePreviewRecord = {
      src: image.previewDataUrl,
      filePath: image.sourceImagePath,
      title: uiTexts.selectImage,
      subtitle: `${width} x ${height}`,
      fileName: name,
      exportOriginalName: name,
      exportTemplateName: '原图',
    };
    store.set({ imagePreview: { record, records: [record] } });
  };
  return (
    <div className={styles.active}>
      <div
        className={classNames(styles.frame, corners.around, corners.chosen)}
        style={{ '--ratio': width / height } as CSSProperties}
      >
        <button type="button" title={uiTexts.previewCurrentImage} className={styles.preview} onClick={preview}>
          <Picture src={image.previewDataUrl} alt="已上传的商品图" />
          <span className={styles.hint}>
            <Maximize2 size={12} aria-hidden />
            <span>{uiTexts.previewCurrentImage}</span>
          </span>
        </button>
        <IconButton
          icon={X}
          variant="picture"
          label={uiTexts.deleteImage}
          className={styles.remove}
          onClick={() => imageInputs.removeImportedImage(image.sourceImagePath)}
        />
      </div>
    </div>
  );
}

function ImageStrip({ images, activePath }: { images: ImportedImage[]; activePath: string | undefined }) {
  const { imageInputs } = usePage();
  return (
    <ul className={styles.strip} aria-label="已上传图片列表">
      {images.map(({ sourceImagePath, previewDataUrl }, index) => (
        <li key={sourceImagePath} className={styles.thumbnail}>
          <button
            type="button"
            aria-pressed={sourceImagePath === activePath}
            className={classNames(
              corners.around,
              corners.thumbnail,
              corners.opens,
              sourceImagePath === activePath && corners.chosen,
            )}
            onClick={() => imageInputs.selectActiveImage(sourceImagePath)}
          >
            <Picture src={previewDataUrl} alt={`商品图 ${index + 1}`} fit="cover" />
            <span className={styles.number}>{index + 1}</span>
          </button>
          <IconButton
            icon={X}
            variant="picture"
            iconSize={10}
            label={uiTexts.deleteImage}
            className={styles.removeMark}
            onClick={() => imageInputs.removeImportedImage(sourceImagePath)}
          />
        </li>
      ))}
    </ul>
  );
}
