/*
 * Fills the shared source pane with the imported product pictures and the texts that suit the
 * current mode. Text mode changes the wording but leaves uploading possible, since a picture can
 * still be added there. Selecting, dropping, removing and clearing go to the image input actions;
 * the only local state is whether something is being dragged over the pane.
 */
import { useState } from 'react';
import type { ImportedImage } from '../../../shared/records/images.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { usePage, usePageState } from '../../page/usePage.ts';
import { useImageWorkspace } from '../useImageWorkspace.ts';
import { createSourcePreview } from '../createPreviewRecords.ts';
import { SourcePane } from '../SourcePane.tsx';

/**
 * Shown as the hint both for the empty pane and for adding more pictures, except in text mode,
 * where other notes take its place.
 */
const formatNote = '支持 JPG / PNG / WebP 格式，单张图片 ≤ 20MB；多张按独立商品处理';

/** The products that wait for their pictures. Earlier results can be dropped here too. */
export function ImageSourcePane() {
  const { store, imageInputs } = usePage();
  const images = usePageState((state) => state.importedImages);
  // An unclear photo is passed as null and not as the active image, so the pane does not present a
  // guess as the user's choice. With no picture at all the value is undefined, as elsewhere on
  // this page.
  const { activeImage, isTextMode } = useImageWorkspace((facts) => ({
    activeImage: facts.isPhotoUnclear ? null : facts.activeImage,
    isTextMode: facts.isTextMode,
  }));
  const [isDropTarget, setDropTarget] = useState(false);
  // The record is also the only entry in the list, so a source preview contains this one picture
  // and not the other products.
  const preview = (image: ImportedImage): void => {
    const record = createSourcePreview(image, 'source-product.png');
    store.set({ imagePreview: { record, records: [record] } });
  };
  return (
    <SourcePane
      images={images}
      activeImage={activeImage}
      texts={{
        picture: '商品图',
        count: `已上传 ${images.length} 个独立商品`,
        emptyTitle: isTextMode ? '当前为文生图，可直接填写提示词' : uiTexts.clickOrDragUpload,
        emptyNote: isTextMode ? '当前模式只发送提示词；添加商品图后会自动切换到商品图生图' : formatNote,
        addTitle: isTextMode ? '文生图只使用提示词，当前商品图不会发送给模型' : '点击上传或拖拽商品主图到此处',
        addNote: isTextMode ? '添加商品图后会自动切换到商品图生图，也可在生成模式中手动调整' : formatNote,
        preview: uiTexts.previewCurrentImage,
        list: '已上传图片列表',
      }}
      isDropTarget={isDropTarget}
      onDropTargetChange={setDropTarget}
      onChoose={() => void imageInputs.selectAndImportImages()}
      onDrop={(event) => void imageInputs.dropOnSourcePane(event)}
      onSelect={imageInputs.selectActiveImage}
      onPreview={preview}
      onRemove={(path) => imageInputs.removeImportedImage(path)}
      onClear={() => imageInputs.clearImportedImages()}
    />
  );
}
