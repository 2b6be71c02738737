/*
 * Fits the shared source pane to first frames by giving it the video texts and passing its events
 * to the page's handlers.
 */
import { uiTexts } from '../../ui/uiTexts.ts';
import { SourcePane } from '../SourcePane.tsx';
import type { VideoGenerationPageProps } from './VideoGenerationPageProps.ts';

/**
 * Shown in two places, under the empty pane and beside the control for adding more, so both name
 * the same limits.
 */
const formatNote = '支持 JPG / PNG / WebP 格式，单张图片 ≤ 20MB';

/** The pictures that the videos begin with. */
export function VideoSourcePane(props: VideoGenerationPageProps) {
  const { activeImage, importedImages, onDropFiles } = props;
  // A drop carries a FileList, which is not an array; it is spread into one because the handler
  // expects File[].
  return (
    <SourcePane
      images={importedImages}
      activeImage={activeImage}
      texts={{
        picture: '视频首帧',
        count: `已上传 ${importedImages.length} 张首帧图`,
        emptyTitle: uiTexts.clickOrDragUpload,
        emptyNote: formatNote,
        addTitle: '点击上传或拖拽视频首帧到此处',
        addNote: formatNote,
        preview: '预览首帧',
        list: '已上传首帧列表',
        choose: '选择并上传视频首帧',
      }}
      isDropTarget={props.dragActive}
      onDropTargetChange={props.onDragActiveChange}
      onChoose={props.onSelectImage}
      onDrop={({ dataTransfer }) => onDropFiles([...dataTransfer.files])}
      onSelect={props.onSelectImagePath}
      onPreview={props.onPreviewImage}
      onRemove={props.onDeleteImage}
      onClear={props.onClearImages}
    />
  );
}
