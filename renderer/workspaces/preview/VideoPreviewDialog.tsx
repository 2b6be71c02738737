/*
 * Plays one video inside the preview frame, beside its facts, with an export button if the owner
 * allows it and arrows if there is more than one video. The state for playing and exporting is
 * tied to the source it was made for: another video starts afresh, and results that arrive late
 * for the former one are dropped. A step through the list goes out as a record through onNavigate,
 * and the owner answers by handing in that video.
 */
import { Download } from 'lucide-react';
import { useState } from 'react';
import { errorMessage } from '../../utils/errorMessage.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { Button } from '../../ui/Button.tsx';
import { PartError } from '../../ui/PartError.tsx';
import { fileNameFromPath } from '../../../shared/fileNames.ts';
import { joinSentences } from '../../works/joinSentences.ts';
import type { VideoPreviewRecord } from '../../works/previewRecords.ts';
import { RetryingVideo } from '../results/RetryingVideo.tsx';
import { formatPreviewTime, PreviewFacts, readModelName } from './PreviewFacts.tsx';
import { PreviewFrame } from './PreviewFrame.tsx';
import styles from './VideoPreviewDialog.module.css';

interface VideoPreviewDialogProps {
  video: VideoPreviewRecord;
  /** What the arrows browse through. */
  navigationVideos?: readonly VideoPreviewRecord[];
  /**
   * Gets the record itself, not its place in the list.
   */
  onNavigate?: (record: VideoPreviewRecord) => void;
  onClose: () => void;
  /**
   * Without it the video can't be exported here. It may answer false when nothing was written and the user knows why.
   */
  onExport?: (record: VideoPreviewRecord) => Promise<unknown>;
}

/**
 * The navigation needs at least two videos, so this default leaves it out.
 */
const noVideos: readonly VideoPreviewRecord[] = [];
/**
 * reloads only ever counts up and is part of the player's key, which is how a retry gets a new
 * player.
 */
const untouched = { isBroken: false, reloads: 0, isExporting: false, message: '' };

/** Plays a video and shows how it was made. */
export function VideoPreviewDialog({
  video,
  navigationVideos = noVideos,
  onNavigate,
  onClose,
  onExport,
}: VideoPreviewDialogProps) {
  const { src } = video;
  // The source is stored with the rest to tell which video the state belongs to.
  const [state, setState] = useState({ ...untouched, src });
  // Set while rendering, so React starts over with the fresh state before anything of the former
  // video's state reaches the screen. The comparison is false the second time, which ends the
  // repetition.
  if (state.src !== src) setState({ ...untouched, src });
  /** What ends after the user has moved on no longer counts. */
  const change = (part: Partial<typeof state>): void =>
    setState((known) => (known.src === src ? { ...known, ...part } : known));

  const exportVideo = (save: NonNullable<typeof onExport>): void => {
    change({ isExporting: true, message: '' });
    // Failure is handled in the same call, so isExporting is taken back either way and the button
    // can be pressed again. Only an answer of exactly false stays silent; undefined or a path
    // counts as written.
    save(video).then(
      (isWritten) => change({ isExporting: false, message: isWritten === false ? '' : '视频已导出' }),
      (error: unknown) => change({ isExporting: false, message: errorMessage(error, '视频导出失败') }),
    );
  };

  // The place in the list is found by filePath and is -1 for a video that isn't in it, which turns
  // both arrows off. The footer takes the first text there is: the message, the video's warnings,
  // then the standing note. A retry changes the player's key from "source:0" to "source:1", so
  // React drops the broken player and mounts a new one.
  return (
    <PreviewFrame
      title="视频预览"
      navigation={
        navigationVideos.length > 1
          ? {
              label: '视频切换',
              unit: '个视频',
              index: navigationVideos.findIndex(({ filePath }) => filePath === video.filePath),
              count: navigationVideos.length,
              onMove: (target) => {
                // A place outside the list gives no record, and then nothing moves.
                const record = navigationVideos[target];
                if (record) onNavigate?.(record);
              },
            }
          : null
      }
      tools={
        onExport && (
          <Button
            variant="primary"
            icon={Download}
            title={uiTexts.exportVideo}
            aria-label={uiTexts.exportVideo}
            isBusy={state.isExporting}
            disabled={state.isExporting}
            onClick={() => exportVideo(onExport)}
          >
            {uiTexts.export}
          </Button>
        )
      }
      facts={
        <PreviewFacts
          key={src}
          label="视频生成信息"
          fileName={video.fileName || fileNameFromPath(video.filePath, 'video.mp4')}
          facts={{
            模型: video.modelLabel || readModelName(video.subtitle),
            生成时间: formatPreviewTime(video.createdAt),
            参数: video.parametersLabel,
            音频: video.audioLabel,
          }}
          promptTitle="本段视频生成提示词"
          copyTitle="复制视频生成提示词"
          promptUsed={video.promptUsed}
          onCopyFailed={(message) => change({ message })}
        />
      }
      footer={state.message || joinSentences(video.warnings ?? []) || '视频效果以最终生成文件为准'}
      onClose={onClose}
    >
      <RetryingVideo
        key={`${src}:${state.reloads}`}
        source={src}
        poster={video.posterSrc}
        controls
        autoPlay
        preload="auto"
        className={styles.video}
        onReady={() => change({ isBroken: false })}
        onPermanentError={() => change({ isBroken: true })}
      />
      {state.isBroken && (
        <div className={styles.broken}>
          <PartError
            text="视频暂时无法加载"
            retryLabel="重新加载"
            onRetry={() => change({ isBroken: false, reloads: state.reloads + 1 })}
          />
        </div>
      )}
    </PreviewFrame>
  );
}
