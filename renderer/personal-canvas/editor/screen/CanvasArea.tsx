import { ImageOff } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef } from 'react';
import { Button } from '../../../ui/Button.tsx';
import { PrivateImage } from '../../../ui/PrivateImage.tsx';
import { Progress } from '../../../ui/Progress.tsx';
import { Spinner } from '../../../ui/Spinner.tsx';
import { useWheel } from '../../../workspaces/preview/useWheel.ts';
import { classNames } from '../../../ui/classNames.ts';
import { createPictureDropTarget } from '../createPictureDropTarget.ts';
import { useEditor, useEditorState, useElementRef } from '../useEditor.ts';
import { Artboard } from './Artboard.tsx';
import styles from './CanvasArea.module.css';

/** The stage with the picture on it. */
export function CanvasArea() {
  const { view, layers, imageLayers, exporting } = useEditor();
  const loadState = useEditorState((state) => state.loadState);
  const areaRef = useRef<HTMLDivElement>(null);
  const attachArea = useElementRef('canvasArea');
  useLayoutEffect(() => attachArea(areaRef.current), [attachArea]);
  useWheel(areaRef, view.handleWheelZoom);
  useEffect(() => {
    const observer = new ResizeObserver(view.keepFitted);
    observer.observe(areaRef.current!);
    return () => observer.disconnect();
  }, [view]);
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- pictures are dropped here
    <div
      ref={areaRef}
      role="application"
      aria-label="图片修复画布"
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the keys of the tools work from here
      tabIndex={0}
      className={styles.area}
      // A press takes the keys from the panels, before a tool may give them to a field, but the ring around the area is
      // for those who come by keyboard.
      onMouseDown={(event) => event.preventDefault()}
      onPointerDownCapture={() => {
        if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
        exporting.closeExportPopover(); // came from the menu of a layer, so the pointer never left it
      }}
      onContextMenu={({ nativeEvent, target, currentTarget }) => {
        if (target === currentTarget && nativeEvent.button < 0) layers.openLayerContextMenu(nativeEvent);
      }}
      {...createPictureDropTarget((picture) => void imageLayers.importDroppedOverlayImage(picture))}
    >
      {loadState === 'loading' && <LoadingPicture />}
      {loadState === 'error' && <LoadError />}
      {loadState === 'ready' && <Artboard />}
      <ProcessingCard />
    </div>
  );
}

/** Never the picture itself: the browser would decode it once more for that, and hold up the opening. */
function LoadingPicture() {
  const previewUrl = useEditorState(({ props }) => props.previewUrl);
  return (
    <>
      {previewUrl && <PrivateImage src={previewUrl} alt="" className={styles.preview} />}
      <div role="status" className={classNames('floating', styles.card)}>
        <Spinner />
        <strong>正在准备修复画布</strong>
        <p className="quiet">保留原始尺寸，并创建流畅的交互预览。</p>
      </div>
    </>
  );
}

function LoadError() {
  const message = useEditorState((state) => state.loadError);
  return (
    <div role="alert" className={classNames('floating', styles.card)}>
      <ImageOff size={20} className="danger" aria-hidden />
      <strong>图片加载失败</strong>
      <p className="quiet">{message}</p>
    </div>
  );
}

function ProcessingCard() {
  const { pointerTools } = useEditor();
  const { work, canCancel } = useEditorState((state) => ({
    work: state.processingState,
    // Only a fill can be: an export shows its progress here as well.
    canCancel: state.activeTool === 'smart-eraser' && state.pendingStroke !== null,
  }));
  if (!work) return null;
  return (
    <div role="status" className={classNames('floating', styles.work)}>
      <Spinner />
      <strong>{work.label}</strong>
      {canCancel && (
        <Button size="small" onClick={pointerTools.cancelSmartFill}>
          取消
        </Button>
      )}
      <Progress label={work.label} value={work.progress / 100} className={styles.progress} />
    </div>
  );
}
