/*
 * Lays out the side panel for AI edits from top to bottom: tasks without a result, framing and
 * describing regions, quality, the overall request, the quote and the results. The sections pass
 * no props to each other; each reads its part of the shared editor state and writes back through
 * the store or the editor's actions. Both the submit key in the request field and the main button
 * lead to prepareAiEditQuote.
 */
import { Aperture, Scan } from 'lucide-react';
import { Button } from '../../../ui/Button.tsx';
import { Segments } from '../../../ui/Segments.tsx';
import { TextArea } from '../../../ui/TextArea.tsx';
import { canWriteInstructions, isEditorIdle } from '../isEditorIdle.ts';
import optionStyles from '../screen/options.module.css';
import { useEditor, useEditorState } from '../useEditor.ts';
import { AiEditResultCard } from './AiEditResultCard.tsx';
import { AiEditTaskCard } from './AiEditTaskCard.tsx';
import styles from './AiPanel.module.css';
import { AnnotationDraft } from './AnnotationDraft.tsx';
import { AnnotationList } from './AnnotationList.tsx';
import { isFinishedAiEdit } from './FinishedAiEditTask.ts';
import { findSelectedImageInput } from './prepareAiEditInput.ts';
import { isSubmitKey } from './isSubmitKey.ts';
import { maxRegionAnnotations } from './RegionAnnotation.ts';

/**
 * Counted in UTF-16 units, as length and slice do, so an emoji can take two. Longer input is cut
 * rather than refused: a paste of 620 keeps the first 500.
 */
const maxPromptLength = 500;
const qualities = [
  { value: 'standard', label: '标准' },
  { value: 'high', label: '高清' },
  { value: 'ultra', label: '超清' },
] as const;

/** Everything about AI edits: what to change where, its price, and what came of it. */
export function AiPanel() {
  const { store } = useEditor();
  const { isIdle, aiQuality } = useEditorState((state) => ({
    isIdle: isEditorIdle(state),
    aiQuality: state.aiQuality,
  }));
  return (
    <aside aria-label="AI 图片修改" className={styles.panel}>
      <UnfinishedTasks />
      <AnnotationMode />
      <InputScope />
      <AnnotationDraft />
      <AnnotationList />
      <div className={optionStyles.field}>
        <span>生成质量</span>
        <Segments
          label="生成质量"
          value={aiQuality}
          options={qualities}
          disabled={!isIdle}
          onChange={(quality) => store.set({ aiQuality: quality })}
        />
      </div>
      <OverallRequest />
      <GenerateButton />
      <Results />
    </aside>
  );
}

function UnfinishedTasks() {
  // The exact complement of the filter in Results, so a task shows up in one of the two lists and
  // never in both. It moves down there as soon as it has a result.
  const tasks = useEditorState(({ aiTasks }) => aiTasks.filter((task) => !isFinishedAiEdit(task)));
  if (tasks.length === 0) return null;
  return (
    <section aria-label="画布 AI 任务恢复" className={styles.list}>
      <h3 className={optionStyles.head}>
        未完成任务 <span>{tasks.length} 项</span>
      </h3>
      {tasks.map((task) => (
        <AiEditTaskCard key={task.requestId} task={task} />
      ))}
    </section>
  );
}

function AnnotationMode() {
  const { annotations } = useEditor();
  // Framing needs an idle editor, room in the list and no open draft. With 8 regions, 8 < 8 fails
  // and the button stays disabled until one is removed.
  const { isActive, canAnnotate } = useEditorState((state) => ({
    isActive: state.activeTool === 'annotation',
    canAnnotate: isEditorIdle(state) && state.regionAnnotations.length < maxRegionAnnotations && !state.annotationDraft,
  }));
  return (
    <button
      type="button"
      aria-pressed={isActive}
      disabled={!canAnnotate}
      className={styles.mode}
      onClick={annotations.toggleAnnotationMode}
    >
      <Scan size={20} aria-hidden />
      <strong>{isActive ? '正在框选，点击退出' : '框选注释'}</strong>
      <small>在图片上框选需要单独修改的区域</small>
    </button>
  );
}

function InputScope() {
  const { store } = useEditor();
  // Two separate checks: canSendImage decides whether the picture option can be chosen, while
  // hasImages only picks the explanation. Without a visible image layer, the text speaks of the
  // project's original picture instead of a selected one.
  const { scope, canSendImage, hasImages } = useEditorState(({ aiInputScope, document }) => ({
    scope: aiInputScope,
    canSendImage: findSelectedImageInput(document) !== null,
    hasImages: document.layers.some(({ kind, visible }) => kind === 'image' && visible),
  }));
  const explanations = {
    canvas: '上传当前画布裁剪范围内的全部可见内容。',
    'selected-image': hasImages
      ? '以当前选中的图片元素作为 AI 输入，只上传该图片变换后的实际边界；一次只能上传一张图片。'
      : '以项目原图作为 AI 输入，只上传原图实际边界；一次只能上传一张图片。',
  };
  return (
    <div className={optionStyles.field}>
      <Segments
        label="AI 输入范围"
        value={scope}
        options={[
          { value: 'selected-image', label: '选中图片', disabled: !canSendImage },
          { value: 'canvas', label: '整个画布' },
        ]}
        onChange={(aiInputScope) => store.set({ aiInputScope })}
      />
      <p className="quiet">{explanations[scope]}</p>
    </div>
  );
}

function OverallRequest() {
  const { store, aiEdits } = useEditor();
  const { prompt, canWrite } = useEditorState((state) => ({
    prompt: state.overallPrompt,
    canWrite: canWriteInstructions(state),
  }));
  return (
    <section className={optionStyles.field}>
      <h3 className={optionStyles.head}>
        整体修改要求{' '}
        <span>
          {prompt.length}/{maxPromptLength}
        </span>
      </h3>
      <TextArea
        aria-label="整体修改要求"
        rows={3}
        value={prompt}
        disabled={!canWrite}
        placeholder="例如：保持猫和猫窝不变，把整体改成明亮自然的电商摄影风格"
        onChange={({ currentTarget }) => store.set({ overallPrompt: currentTarget.value.slice(0, maxPromptLength) })}
        onKeyDown={(event) => {
          // The state is read at the key press, so an open region draft blocks the quote here just
          // as it does at the button.
          if (isSubmitKey(event) && !store.get().annotationDraft) void aiEdits.prepareAiEditQuote();
        }}
      />
    </section>
  );
}

function GenerateButton() {
  const { aiEdits } = useEditor();
  // One text that isn't blank is enough, be it the overall request or a region's note: an empty
  // request with one written note may ask, while spaces alone may not. An open draft blocks
  // asking, because its region isn't in the list yet.
  const { canAsk, isQuoting, running } = useEditorState((state) => ({
    canAsk:
      isEditorIdle(state) &&
      !state.annotationDraft &&
      [state.overallPrompt, ...state.regionAnnotations.map(({ text }) => text)].some((text) => text.trim()),
    isQuoting: state.aiQuoting,
    running: state.runningAiEdit,
  }));
  // Quoting is tested first, so its words win if both states hold. The cancel button exists only
  // while an edit runs, and canceling disables it against a second click.
  return (
    <>
      <Button
        variant="primary"
        size="large"
        icon={Aperture}
        isBusy={isQuoting || running !== null}
        disabled={!canAsk}
        onClick={() => void aiEdits.prepareAiEditQuote()}
      >
        {isQuoting ? '正在获取报价…' : running ? '正在生成…' : '获取报价并生成'}
      </Button>
      {running && (
        <Button disabled={running.canceling} onClick={() => void aiEdits.cancelRunningAiEdit()}>
          {running.canceling ? '正在取消…' : '取消本次生成'}
        </Button>
      )}
    </>
  );
}

function Results() {
  const tasks = useEditorState(({ aiTasks }) => aiTasks.filter(isFinishedAiEdit));
  if (tasks.length === 0) return null;
  return (
    <section aria-label="AI 生成结果" className={styles.list}>
      <h3 className={optionStyles.head}>
        生成结果 <span>{tasks.length} 张</span>
      </h3>
      {tasks.map((task) => (
        <AiEditResultCard key={task.requestId} task={task} />
      ))}
    </section>
  );
}
