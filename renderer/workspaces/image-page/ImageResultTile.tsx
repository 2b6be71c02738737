/*
 * Draws one finished picture with its size, warnings and actions: preview, hide, add to gallery,
 * export and delete. The tile keeps no copy of the job; it looks the job up when an action needs
 * it, so each action works with the current record. If the size is unknown, the picture is
 * measured once loaded and the result is reported back to state. Hiding touches only the set of
 * dismissed paths, whereas deletion goes through its own request.
 */
import { Check, Download, EyeOff, Images, Trash2, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { ASPECT_RATIO_MISMATCH_WARNING_PREFIX, isAspectRatioMismatchWarning } from '../../../shared/aspectRatio.ts';
import type { ImageGenerationResult } from '../../../shared/records/generation.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { usePage } from '../../page/usePage.ts';
import { IconButton } from '../../ui/IconButton.tsx';
import { Picture } from '../../ui/Picture.tsx';
import { toImagePreview } from '../createPreviewRecords.ts';
import { listVisibleImageWorks } from '../deriveImageWorkspace.ts';
import { presetName } from '../../works/displayNames.ts';
import { toExportImageEntry } from '../../works/pictureNames.ts';
import { joinSentences } from '../../works/joinSentences.ts';
import { usePictureMenu } from '../../works/usePictureMenu.tsx';
import { ResultTile } from '../results/ResultTile.tsx';
import styles from '../results/ResultTile.module.css';

/**
 * isExporting is one flag for the whole page, so a running export disables the export button on
 * every tile, not just on the one that started it.
 */
interface ImageResultTileProps {
  result: ImageGenerationResult;
  isInGallery: boolean;
  isExporting: boolean;
}

/** One finished picture, whole, with what can be done with it. */
export function ImageResultTile({ result, isInGallery, isExporting }: ImageResultTileProps) {
  const { store, bridge, exports, imageInputs, imageGeneration, deletion, gallery, navigation } = usePage();
  const { imagePath, presetId, dimensions, warnings } = result;
  const { width, height } = dimensions;
  // Written as a negated test so that 0, negative numbers and NaN all count as unknown. A result
  // of 1200 × 800 gets a ratio of 1.5, while 0 × 0 gets 1. The ratio is computed on mount only, so
  // a size recorded later does not reshape a tile already on screen.
  const isUnknown = !(width > 0 && height > 0);
  /** Of an old result only its picture tells the size, too late to move others: it stays in a square this time. */
  const [ratio] = useState(isUnknown ? 1 : width / height);
  // One mismatch warning is enough for the sign, but its tooltip joins all warnings of the result.
  const isInexact = warnings.some(isAspectRatioMismatchWarning);
  // May find no job, which is why the callers below read its id with optional chaining.
  const findJob = () => exports.findImageResultJob(result);
  // Builds records for all visible results, so the preview has the whole list and not just this
  // picture. The opened record is taken from that same list by position, which makes it the
  // identical object. If this result is no longer in the list, indexOf gives -1, the lookup yields
  // undefined and a separate record is made instead. The list is read from the store on click, so
  // it is not tied to the last render.
  const preview = (): void => {
    const { results } = listVisibleImageWorks(store.get());
    const records = results.map((entry) => toImagePreview(entry, exports.findImageResultJob(entry)));
    const record = records[results.indexOf(result)] ?? toImagePreview(result, findJob());
    store.set({ imagePreview: { record, records } });
  };
  // The record is made when the menu command runs, not on each render.
  const { openMenu, menu } = usePictureMenu(() => navigation.retouchPreview(toImagePreview(result, findJob())));
  return (
    <ResultTile
      draggable
      title="可将本图拖入左侧添加图片区域继续生成"
      ratio={ratio}
      facts={
        <>
          <span>
            {width} × {height}
          </span>
          {isInexact && (
            <span title={joinSentences(warnings)} className="danger">
              <TriangleAlert size={14} aria-hidden />
              <span className="visually-hidden">{ASPECT_RATIO_MISMATCH_WARNING_PREFIX}</span>
            </span>
          )}
          {isInGallery && <Images size={14} aria-hidden className={styles.kept} />}
        </>
      }
      onDragStart={(event) => imageInputs.startResultDrag(event, result)}
    >
      <button
        type="button"
        aria-label={presetName(presetId)}
        className={styles.open}
        onClick={preview}
        onContextMenu={openMenu}
      >
        <Picture
          src={bridge.toFileUrl(imagePath)}
          alt={presetId}
          loading="lazy"
          isWhole={isUnknown}
          onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) => {
            // Records only sizes that were unknown, so a stored size is never overwritten by the
            // measured one. The check for positive values keeps an image without a natural size
            // from being saved as 0 × 0, which would count as unknown again.
            if (isUnknown && naturalWidth > 0 && naturalHeight > 0) {
              imageGeneration.recordResultDimensions(imagePath, naturalWidth, naturalHeight);
            }
          }}
        />
      </button>
      <IconButton
        icon={EyeOff}
        variant="picture"
        label="仅从当前结果区隐藏"
        className={styles.hide}
        onClick={(event) => {
          // Keeps the click from bubbling up to handlers on elements around the tile.
          event.stopPropagation();
          // Starts from the latest state and copies the set, so hiding several pictures in quick
          // succession loses none of them.
          store.set((state) => ({ dismissedImagePaths: new Set([...state.dismissedImagePaths, imagePath]) }));
        }}
      />
      <div className={styles.actions}>
        <IconButton
          icon={isInGallery ? Check : Images}
          variant="picture"
          label={isInGallery ? '已在个人图库' : '加入个人图库'}
          aria-pressed={isInGallery}
          onClick={() => void gallery.addImageResultToGallery(result, findJob()?.id)}
        />
        <IconButton
          icon={Download}
          variant="picture"
          label={uiTexts.export}
          isBusy={isExporting}
          disabled={isExporting}
          onClick={() => void exports.exportImageResults([toExportImageEntry(result, findJob())])}
        />
        <IconButton
          icon={Trash2}
          variant="picture"
          isDanger
          label="删除结果"
          onClick={() => deletion.requestImageDeletion(result, findJob()?.id)}
        />
      </div>
      {menu}
    </ResultTile>
  );
}
