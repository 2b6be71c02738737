/*
 * Lays out the form for the next video: model settings, prompt with its sound choice and status
 * line, and a banner while a queue item is being edited. The parts get the same props and hold no
 * values of their own, so each edit goes out through a callback and comes back as a new prop.
 */
import { uiTexts } from '../../ui/uiTexts.ts';
import { CheckBox } from '../../ui/CheckBox.tsx';
import { TextArea } from '../../ui/TextArea.tsx';
import styles from '../configuration/ConfigPane.module.css';
import { videoPromptFieldId } from '../queue/createVideoQueueActions.ts';
import { PromptFieldHeading } from '../templates/PromptFieldHeading.tsx';
import { QueueEditBanner } from '../queue/QueueEditBanner.tsx';
import type { VideoGenerationPageProps } from './VideoGenerationPageProps.ts';
import { VideoSettings } from './VideoSettings.tsx';

/** Settings, prompt and sound of the next video. */
export function VideoConfigPane(props: VideoGenerationPageProps & { modelName: string }) {
  // The banner only adds save and cancel. The fields above it are the same ones whether a new
  // video or a queued item is being set up.
  return (
    <div className={styles.pane}>
      <header className={styles.head}>
        <h2>生成设置</h2>
      </header>
      <VideoSettings {...props} />
      <PromptField {...props} />
      {props.editingQueueItem && (
        <QueueEditBanner
          text="正在编辑一项独立视频队列参数"
          onCancel={props.onCancelQueueEdit}
          onSave={props.onSaveQueueEdit}
        />
      )}
    </div>
  );
}

function PromptField(props: VideoGenerationPageProps) {
  // The prompt generator starts from the current text and hands its result to the same callback as
  // typing, so both take one path.
  const { prompt, progress, setupWarning, onPromptChange, onOpenPromptGenerator } = props;
  // Progress comes first, then the warning, then the standing note. It takes `||` and not `??`
  // because an unneeded warning is an empty string, which has to fall through to the note.
  const status = progress?.message || setupWarning || '画幅、清晰度、时长与音频按服务端模型目录校验后提交。';
  return (
    <div className={styles.prompt}>
      <PromptFieldHeading
        label="输入描述（提示词）"
        htmlFor={videoPromptFieldId}
        onGeneratePrompt={() =>
          onOpenPromptGenerator({
            mediaType: 'video',
            title: '视频生成提示词',
            currentPrompt: prompt,
            onUse: onPromptChange,
          })
        }
      />
      <TextArea
        ref={props.promptInputRef}
        id={videoPromptFieldId}
        className={styles.field}
        isFilledByApp
        value={prompt}
        maxLength={900}
        placeholder={uiTexts.videoPromptPlaceholder}
        note={
          <span className={styles.notes}>
            <AudioChoice {...props} />
            <span title={status}>{status}</span>
          </span>
        }
        onChange={(event) => onPromptChange(event.currentTarget.value)}
      />
    </div>
  );
}

/**
 * With 'none' there is no checkbox. With 'model_native' it is checked and locked, even when
 * enableAudio is false. In other modes it follows enableAudio and can be changed.
 */
function AudioChoice({ audioMode, enableAudio, onEnableAudioChange }: VideoGenerationPageProps) {
  if (audioMode === 'none') return null;
  const isFixed = audioMode === 'model_native';
  return (
    <CheckBox checked={isFixed || enableAudio} disabled={isFixed} onChange={onEnableAudioChange}>
      {isFixed ? '模型原生音频（固定开启）' : '同时生成音频'}
    </CheckBox>
  );
}
