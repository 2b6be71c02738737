/*
 * Shows one finished video as a tile that opens the preview, with buttons to hide, collect, export
 * or delete it. The tile takes its shape from the ordered ratio first, then from the real size
 * once the video reports it. Each action passes the result, or its path for an export, to a
 * callback.
 */
import { Check, Download, EyeOff, Images, Play, Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { VideoGenerationResult } from '../../../shared/records/generation.ts';
import { toFileUrl } from '../../utils/toFileUrl.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { getSmallCopy } from '../../ui/chooseSmallCopy.ts';
import { IconButton } from '../../ui/IconButton.tsx';
import { ResultTile } from '../results/ResultTile.tsx';
import tileStyles from '../results/ResultTile.module.css';
import { RetryingVideo } from '../results/RetryingVideo.tsx';
import type { VideoGenerationPageProps } from './VideoGenerationPageProps.ts';
import styles from './VideoResultCard.module.css';

/** As it was ordered; the video itself knows better once it is there. */
function readRatio(aspectRatio = ''): number {
  // '9:16' becomes 9 and 16, which gives 0.5625.
  const [width, height] = aspectRatio.split(':').map(Number);
  // An empty text gives 0 and no height, and a word gives NaN. Both fail this test and end at
  // 16:9, so the tile gets a usable shape and there is no division by zero.
  return width && height ? width / height : 16 / 9;
}

interface VideoResultCardProps extends Pick<
  VideoGenerationPageProps,
  'isExporting' | 'onAddToGallery' | 'onPreviewVideo' | 'onExport' | 'onDismiss' | 'onDelete'
> {
  result: VideoGenerationResult;
  /** Shown until the video itself is there. */
  firstFramePath: string | undefined;
  /**
   * Changes the icon, label and pressed state of the gallery button; the button stays enabled.
   */
  isInGallery: boolean;
}

/** One finished video, standing still, with what can be done with it. */
export function VideoResultCard(props: VideoResultCardProps) {
  const { result, firstFramePath, isInGallery, isExporting } = props;
  const { videoPath, durationSeconds, resolution, aspectRatio } = result;
  // The ordered ratio is read only when the card is first mounted. Later renders keep the measured
  // value.
  const [ratio, setRatio] = useState(() => readRatio(aspectRatio));
  // The hide button and the actions stand beside the preview button, not inside it: buttons can't
  // be nested, and their clicks would open the preview as well. The video has tabIndex -1 so that
  // the keyboard stops once, at the button around it.
  return (
    <ResultTile ratio={ratio}>
      <button
        type="button"
        aria-label="预览生成的视频"
        className={styles.open}
        onClick={() => props.onPreviewVideo(result)}
      >
        <RetryingVideo
          source={toFileUrl(videoPath)}
          poster={firstFramePath && getSmallCopy(toFileUrl(firstFramePath), 640)}
          muted
          seekPreviewFrame
          tabIndex={-1}
          onResize={({ currentTarget: { videoWidth, videoHeight } }) => {
            // Both sizes are 0 until the video's metadata is there, and 0 / 0 would set the ratio
            // to NaN. A video of 1080 by 1920 sets 0.5625.
            if (videoWidth && videoHeight) setRatio(videoWidth / videoHeight);
          }}
        />
        <span className={styles.play}>
          <Play size={18} aria-hidden />
        </span>
        <span className={styles.facts}>
          {durationSeconds}s · {resolution}
        </span>
      </button>
      <IconButton
        icon={EyeOff}
        variant="picture"
        label="仅从当前结果区隐藏"
        className={tileStyles.hide}
        onClick={() => props.onDismiss(result)}
      />
      <div className={tileStyles.actions}>
        <IconButton
          icon={isInGallery ? Check : Images}
          variant="picture"
          label={isInGallery ? '已在个人图库' : '加入个人图库'}
          aria-pressed={isInGallery}
          onClick={() => props.onAddToGallery(result)}
        />
        <IconButton
          icon={Download}
          variant="picture"
          label={uiTexts.exportVideo}
          isBusy={isExporting}
          disabled={isExporting}
          onClick={() => props.onExport(videoPath)}
        />
        <IconButton icon={Trash2} variant="picture" isDanger label="删除结果" onClick={() => props.onDelete(result)} />
      </div>
    </ResultTile>
  );
}
