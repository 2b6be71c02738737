/*
 * Lays out the configuration column: a heading, the settings panel, the prompt field and, while a
 * queue item is being edited, a banner to save or cancel that edit. Each part reads its own slice
 * of page state, and the prompt goes back to state through one setter, whether it is typed or
 * taken from the prompt generator. A required but empty prompt is marked here without blocking
 * anything; the blocking is left to the generate action.
 */
import { TriangleAlert } from 'lucide-react';
import { usePage, usePageState } from '../../page/usePage.ts';
import { useImageWorkspace } from '../useImageWorkspace.ts';
import { TextArea } from '../../ui/TextArea.tsx';
import { PromptFieldHeading } from '../templates/PromptFieldHeading.tsx';
import styles from '../configuration/ConfigPane.module.css';
import { imagePromptFieldId } from '../queue/createImageQueueActions.ts';
import { isEdited } from '../../works/generationQueue.ts';
import { QueueEditBanner } from '../queue/QueueEditBanner.tsx';
import { ImageModeButton } from './ImageModeButton.tsx';
import { ImageSettings } from './ImageSettings.tsx';

/**
 * Ties the note under the text area to the field through aria-describedby, so screen readers
 * announce it. Being a fixed id, it allows one prompt field in the document at a time.
 */
const requirementId = 'image-prompt-requirement';

/** Mode, settings and the prompt of the next generation. */
export function ImageConfigPane() {
  // The mode button is shown only for capability-driven models; for others the header holds just
  // its title.
  const isCapabilityDriven = useImageWorkspace((facts) => facts.isCapabilityDriven);
  // One queue item in the edited state is enough to bring up the banner.
  const isEditing = usePageState((state) => state.imageQueue.some(isEdited));
  return (
    <div className={styles.pane}>
      <header className={styles.head}>
        <h2>生成设置</h2>
        {isCapabilityDriven && <ImageModeButton />}
      </header>
      <ImageSettings />
      <PromptField />
      {isEditing && <EditingBanner />}
    </div>
  );
}

function PromptField() {
  const { session, imageInputs } = usePage();
  const prompt = usePageState((state) => state.imagePrompt);
  const isCustom = usePageState((state) => state.imagePresetIds.includes('custom'));
  const isRequired = useImageWorkspace((facts) => facts.promptRequired);
  // Spaces and line breaks count as empty, so a prompt of three blanks is still missing when one
  // is required.
  const isMissing = isRequired && !prompt.trim();
  // Later assignments win, so the order ranks the notes. With the custom preset chosen and a
  // required prompt left empty, the custom note is set first and then replaced by the request to
  // fill in the prompt, which is the more urgent one.
  let note = '模板会提供基础提示词，你可以继续补充商品与场景要求。';
  if (isCustom) note = '自定义模式仅发送你输入的内容，不追加内置提示词。';
  if (isMissing) note = '请先填写图片生成提示词；生成按钮会在提交前提示并聚焦到这里。';
  return (
    <div className={styles.prompt}>
      <PromptFieldHeading
        label="输入描述（提示词）"
        htmlFor={imagePromptFieldId}
        onGeneratePrompt={() =>
          session.openPromptGenerator({
            mediaType: 'image',
            title: '图片生成提示词',
            currentPrompt: prompt,
            onUse: imageInputs.setImagePrompt,
          })
        }
      />
      <TextArea
        id={imagePromptFieldId}
        className={styles.field}
        isFilledByApp
        value={prompt}
        maxLength={5000}
        aria-required={isRequired}
        aria-invalid={isMissing || undefined}
        aria-describedby={requirementId}
        placeholder="选择下方模板会自动填入提示词，也可以在这里直接输入自定义生成要求。"
        note={
          <span id={requirementId} data-warning={isMissing || undefined}>
            {isMissing && <TriangleAlert size={14} aria-hidden />}
            {note}
          </span>
        }
        onChange={(event) => imageInputs.setImagePrompt(event.target.value)}
      />
    </div>
  );
}

function EditingBanner() {
  const { imageGeneration } = usePage();
  return (
    <QueueEditBanner
      text="正在编辑一项独立队列参数"
      onCancel={imageGeneration.cancelImageQueueEdit}
      onSave={() => imageGeneration.enqueueImageConfiguration('draft')}
    />
  );
}
