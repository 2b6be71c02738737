import { Check, Download, EyeOff, ImagePlus, Play, Trash2 } from 'lucide-react';
import { type CSSProperties, useState } from 'react';
import type { VideoGenerationResult } from '../../../shared/records/generation.ts';
import { uiTexts } from '../../app-shell/uiTexts.ts';
import { usePage, usePageState } from '../../app-shell/usePage.ts';
import { classNames } from '../../ui/classNames.ts';
import corners from '../../ui/corners.module.css';
import { IconButton } from '../../ui/IconButton.tsx';
import { listVideoPreviews, toVideoPreview } from '../createPreviewRecords.ts';
import { listVisibleVideos } from '../deriveVideoWorkspace.ts';
import { galleryItemMediaType } from '../jobRecords.ts';
import tileStyles from '../ResultTile.module.css';
import { RetryingVideo } from '../RetryingVideo.tsx';
import styles from './VideoResultCard.module.css';

/** As it was ordered; the video itself knows better once it is there. */
function readRatio(aspectRatio: string): number {
  const [width, height] = aspectRatio.split(':').map(Number);
  return width && height ? width / height : 16 / 9;
}

/** One finished video, standing still, with what can be done with it. */
export function VideoResultCard({ result }: { result: VideoGenerationResult }) {
  const { store, bridge, exports, deletion, gallery } = usePage();
  const { videoPath, durationSeconds, resolution, aspectRatio } = result;
  const [ratio, setRatio] = useState(() => readRatio(aspectRatio));
  const isExporting = usePageState((state) => state.exportPhase === 'running');
  const isInGallery = usePageState((state) =>
    state.galleryItems.some((item) => item.imagePath === videoPath && galleryItemMediaType(item) === 'video'),
  );
  const firstFrame = usePageState(() => exports.findVideoResultJob(result)?.request.sourceImagePath);
  const preview = (): void => {
    const state = store.get();
    const records = listVideoPreviews(listVisibleVideos(state), state.historyJobs, state.galleryItems);
    store.set({ videoPreview: { record: toVideoPreview(result, exports.findVideoResultJob(result)), records } });
  };
  return (
    <article data-result-enter className={tileStyles.tile} style={{ '--ratio': ratio } as CSSProperties}>
      <div className={classNames(tileStyles.picture, corners.around, corners.opens)}>
        <button type="button" aria-label="预览生成的视频" className={styles.open} onClick={preview}>
          <RetryingVideo
            source={bridge.toFileUrl(videoPath)}
            poster={firstFrame && bridge.toFileUrl(firstFrame)}
            muted
            seekPreviewFrame
            tabIndex={-1}
            onResize={({ currentTarget: { videoWidth, videoHeight } }) => {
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
          onClick={() =>
            store.set((state) => ({ dismissedVideoPaths: new Set([...state.dismissedVideoPaths, videoPath]) }))
          }
        />
        <div className={tileStyles.actions}>
          <IconButton
            icon={isInGallery ? Check : ImagePlus}
            variant="picture"
            label={isInGallery ? '已在个人图库' : '加入个人图库'}
            aria-pressed={isInGallery}
            onClick={() => void gallery.addVideoResultToGallery(result, exports.findVideoResultJob(result)?.id)}
          />
          <IconButton
            icon={Download}
            variant="picture"
            label={uiTexts.exportVideo}
            isBusy={isExporting}
            disabled={isExporting}
            onClick={() => void exports.exportVideoResults([videoPath])}
          />
          <IconButton
            icon={Trash2}
            variant="picture"
            isDanger
            label="删除结果"
            onClick={() => deletion.requestVideoDeletion(result, exports.findVideoResultJob(result)?.id)}
          />
        </div>
      </div>
    </article>
  );
}
