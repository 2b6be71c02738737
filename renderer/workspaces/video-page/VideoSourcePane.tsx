import type { ImportedImage } from '../../../shared/records/images.ts';
import { uiTexts } from '../../app-shell/uiTexts.ts';
import { usePage, usePageState } from '../../app-shell/usePage.ts';
import { createSourcePreview } from '../createPreviewRecords.ts';
import { findActiveFrame } from '../deriveVideoWorkspace.ts';
import { SourcePane } from '../SourcePane.tsx';

const formatNote = '支持 JPG / PNG / WebP 格式，单张图片 ≤ 20MB';

/** The pictures that the videos begin with. */
export function VideoSourcePane() {
  const { store, imageInputs } = usePage();
  const frames = usePageState((state) => state.firstFrames);
  const activeFrame = usePageState(findActiveFrame);
  const preview = (image: ImportedImage): void => {
    const record = createSourcePreview(image, 'source-video-product.png');
    store.set({ imagePreview: { record, records: [record] } });
  };
  return (
    <SourcePane
      images={frames}
      activeImage={activeFrame}
      texts={{
        picture: '视频首帧',
        count: `已上传 ${frames.length} 张首帧图`,
        emptyTitle: uiTexts.clickOrDragUpload,
        emptyNote: formatNote,
        addTitle: '点击上传或拖拽视频首帧到此处',
        addNote: formatNote,
        preview: '预览首帧',
        list: '已上传首帧列表',
        choose: '选择并上传视频首帧',
      }}
      onChoose={() => void imageInputs.selectAndImportImages('video')}
      onDrop={({ dataTransfer }) => void imageInputs.importDroppedImages([...dataTransfer.files], 'video')}
      onSelect={(activeFirstFramePath) => store.set({ activeFirstFramePath })}
      onPreview={preview}
      onRemove={(path) => imageInputs.removeImportedImage(path, 'video')}
      onClear={() => imageInputs.clearImportedImages('video')}
    />
  );
}
