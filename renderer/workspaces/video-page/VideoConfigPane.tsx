import { uiTexts } from '../../app-shell/uiTexts.ts';
import { usePage, usePageState } from '../../app-shell/usePage.ts';
import { CheckBox } from '../../ui/CheckBox.tsx';
import { TextArea } from '../../ui/TextArea.tsx';
import styles from '../ConfigPane.module.css';
import { videoPromptFieldId } from '../createVideoGeneration.ts';
import { deriveVideoWorkspace } from '../deriveVideoWorkspace.ts';
import { PromptFieldHeading } from '../PromptFieldHeading.tsx';
import { QueueEditBanner } from '../QueueEditBanner.tsx';
import { VideoSettings } from './VideoSettings.tsx';

/** Settings, prompt and sound of the next video. */
export function VideoConfigPane() {
  const { videoGeneration } = usePage();
  const isEditing = usePageState((state) => state.editedVideoItemId !== null);
  return (
    <div className={styles.pane}>
      <header className={styles.head}>
        <h2>生成设置</h2>
      </header>
      <VideoSettings />
      <PromptField />
      {isEditing && (
        <QueueEditBanner
          text="正在编辑一项独立视频队列参数"
          onCancel={videoGeneration.cancelVideoQueueEdit}
          onSave={() => videoGeneration.enqueueVideoConfiguration('draft')}
        />
      )}
    </div>
  );
}

function PromptField() {
  const { session, videoGeneration } = usePage();
  const prompt = usePageState((state) => state.videoPrompt);
  const message = usePageState((state) => state.videoProgress?.message || deriveVideoWorkspace(state).setupWarning);
  return (
    <div className={styles.prompt}>
      <PromptFieldHeading
        label="输入描述（提示词）"
        htmlFor={videoPromptFieldId}
        onGeneratePrompt={() =>
          session.openPromptGenerator({
            mediaType: 'video',
            title: '视频生成提示词',
            currentPrompt: prompt,
            onUse: videoGeneration.setVideoPrompt,
          })
        }
      />
      <TextArea
        id={videoPromptFieldId}
        className={styles.field}
        value={prompt}
        maxLength={900}
        placeholder={uiTexts.videoPromptPlaceholder}
        note={
          <span className={styles.notes}>
            <AudioChoice />
            {message || '画幅、清晰度、时长与音频按服务端模型目录校验后提交。'}
          </span>
        }
        onChange={(event) => videoGeneration.setVideoPrompt(event.currentTarget.value)}
      />
    </div>
  );
}

function AudioChoice() {
  const { store } = usePage();
  const audioMode = usePageState((state) => deriveVideoWorkspace(state).model?.audioMode ?? 'none');
  const hasAudio = usePageState((state) => state.videoAudio);
  if (audioMode === 'none') return null;
  const isFixed = audioMode === 'model_native';
  return (
    <CheckBox checked={isFixed || hasAudio} disabled={isFixed} onChange={(videoAudio) => store.set({ videoAudio })}>
      {isFixed ? '模型原生音频（固定开启）' : '同时生成音频'}
    </CheckBox>
  );
}
