/*
 * Lets the user choose how the product picture is fitted to the wanted ratio, and shows how far
 * that has come. The whole state arrives as props and each click goes back out through a callback,
 * so nothing is stored here. describeState turns the props into a badge and a sentence, while the
 * main button's label is worked out in the component itself. The models and the task of the paid
 * way appear in OutpaintModels, which is rendered in that mode alone.
 */
import { CircleAlert } from 'lucide-react';
import { modelKey } from '../../../shared/imageModelChoices.ts';
import type { AiRatioAdaptationModelOption, AiRatioAdaptationTask } from '../../../shared/records/images.ts';
import { Button } from '../../ui/Button.tsx';
import { ChoiceCard } from '../../ui/ChoiceCard.tsx';
import { Spinner } from '../../ui/Spinner.tsx';
import { Tag } from '../../ui/Tag.tsx';
import { uiTexts } from '../../ui/uiTexts.ts';
import { isOutpaintActive } from '../deriveImageWorkspace.ts';
import { providerDisplayName } from '../../works/displayNames.ts';
import type { RatioAdaptationMode } from '../../works/queueRecords.ts';
import styles from './RatioAdaptationSection.module.css';
import { aiOutpaintStatusLabel } from '../../works/workspaceValues.ts';

/**
 * The flags are worked out by the caller and are independent of each other here, so the order in
 * which they are tested below decides what is shown when several hold.
 */
export interface RatioAdaptationProps {
  aspectRatio: string;
  ratioAdaptationMode: RatioAdaptationMode;
  hasSourceImage: boolean;
  /**
   * When this holds there is nothing to adapt, and the main button is disabled.
   */
  sourceMatchesAspectRatio: boolean;
  ratioAdaptationReady: boolean;
  ratioAdaptationBusy: boolean;
  /**
   * Decides on its own whether the undo button appears, apart from ratioAdaptationReady.
   */
  hasRatioAdaptation: boolean;
  aiRatioModels: readonly AiRatioAdaptationModelOption[];
  /**
   * Has to be a value made by modelKey, as it is compared with the keys of the listed models.
   */
  aiRatioSelectedModelKey: string;
  aiRatioModelsLoading: boolean;
  /**
   * An empty string means that there is no error.
   */
  aiRatioModelsError: string;
  aiRatioTask: AiRatioAdaptationTask | null;
  onRatioAdaptationModeSelect: (mode: RatioAdaptationMode) => void;
  onAiRatioModelSelect: (key: string) => void;
  onPrepareRatioAdaptation: () => void;
  onRevertRatioAdaptation: () => void;
  onRetryAiRatioAdaptation: () => void;
  onCancelAiRatioAdaptation: () => void;
}

/**
 * The cards appear in this order.
 */
const modes: { mode: RatioAdaptationMode; title: string; note: string; tag: string }[] = [
  { mode: 'none', title: '不适配', note: '直接发送原始商品图，不改变画布比例', tag: '默认' },
  { mode: 'local-background', title: '本地背景延展', note: '免费 · 保留主体 · 边缘模糊补齐', tag: '免费' },
  { mode: 'ai-outpaint', title: 'AI 扩图', note: '智能补全画面 · 执行前确认额外积分', tag: '付费' },
];

function describeState(props: RatioAdaptationProps): { badge: string; sentence: string } {
  const { aspectRatio: ratio, ratioAdaptationMode, hasSourceImage } = props;
  // The chosen mode comes first, so a picture that happens to match still shows as not enabled
  // while the mode is none.
  const badge = ((): string => {
    if (ratioAdaptationMode === 'none') return '未启用';
    if (props.sourceMatchesAspectRatio) return '原图已匹配';
    return props.ratioAdaptationReady ? '已适配' : '待处理';
  })();
  // Unlike the badge, this looks for the picture first. With no picture and the mode none, the
  // badge says not enabled while the sentence asks for a picture.
  const sentence = ((): string => {
    if (!hasSourceImage) return '添加商品图后可进行比例适配。';
    if (ratioAdaptationMode === 'none') return '当前未启用比例适配；生成时会直接使用原始商品图。';
    // A matching original is tested before a finished adaptation, so the user is told that no work
    // is needed even if a derived picture exists.
    if (props.sourceMatchesAspectRatio) return `原图已严格符合 ${ratio}，无需额外处理。`;
    if (props.ratioAdaptationReady) return `当前派生参考图已严格适配 ${ratio}。`;
    return `生成时会先严格补齐为 ${ratio}，不会覆盖原图。`;
  })();
  return { badge, sentence };
}

/** How a product picture comes to the ratio that the generation asks for. */
export function RatioAdaptationSection(props: RatioAdaptationProps) {
  const { ratioAdaptationMode: mode, ratioAdaptationBusy: isBusy, ratioAdaptationReady: isReady } = props;
  const { badge, sentence } = describeState(props);
  const isPaid = mode === 'ai-outpaint';
  // Later assignments win: busy over ready, and ready over the plain label. In the paid mode a
  // ready picture with a running task therefore shows '任务处理中', not '重新适配'.
  let action = isPaid ? '获取报价' : '立即适配';
  if (isReady) action = '重新适配';
  if (isBusy) action = isPaid ? '任务处理中' : '正在适配';
  // The badge turns green for a ready adaptation, not for the mere choice of a mode. The main
  // button is missing in mode none, and is disabled without a picture, with a matching one, or
  // while busy.
  return (
    <section aria-label="生成前适配比例" className={styles.section}>
      <header>
        <h3>生成前适配比例</h3>
        <p className="quiet">只处理发送给模型的派生参考图，原始上传图片始终保留。</p>
        <Tag tone={mode !== 'none' && isReady ? 'success' : 'neutral'}>{badge}</Tag>
      </header>
      <div role="radiogroup" aria-label="比例适配方式" className={styles.modes}>
        {modes.map((option) => (
          <ChoiceCard
            key={option.mode}
            kind="radio"
            isChosen={option.mode === mode}
            name={
              <>
                {option.title}
                <span className={styles.tag}>{option.tag}</span>
              </>
            }
            hint={option.note}
            onClick={() => props.onRatioAdaptationModeSelect(option.mode)}
          />
        ))}
      </div>
      {isPaid && <OutpaintModels {...props} />}
      <footer>
        <p className="quiet">{sentence}</p>
        {props.hasRatioAdaptation && (
          <Button disabled={isBusy} onClick={props.onRevertRatioAdaptation}>
            撤销适配
          </Button>
        )}
        {mode !== 'none' && (
          <Button
            variant="primary"
            isBusy={isBusy}
            disabled={!props.hasSourceImage || props.sourceMatchesAspectRatio || isBusy}
            onClick={props.onPrepareRatioAdaptation}
          >
            {action}
          </Button>
        )}
      </footer>
    </section>
  );
}

/**
 * Shows the list, the error and the task independently of one another: an error can stand above
 * models that are still listed, and a task stays visible while the list is empty or loading.
 */
function OutpaintModels(props: RatioAdaptationProps) {
  const { aiRatioModels: models, aiRatioModelsError: error, aiRatioTask: task } = props;
  // Retrying is offered for a failed, recoverable task whose stop is not still open; otherwise the
  // user could restart what they have just asked to end. An open stop also replaces the task's
  // status label.
  return (
    <div role="group" aria-label="AI 扩图模型与任务状态" className={styles.outpaint}>
      <header>
        <h4>选择扩图模型</h4>
        <p className="quiet">只显示支持图片编辑和当前目标比例的模型。</p>
        {props.aiRatioModelsLoading && (
          <span role="status" aria-label="正在加载模型">
            <Spinner size={14} />
          </span>
        )}
      </header>
      {error && (
        <p role="alert" className={styles.error}>
          <CircleAlert size={14} aria-hidden />
          {error}
        </p>
      )}
      {models.length > 0 && (
        <div role="radiogroup" aria-label="AI 扩图模型" className={styles.modes}>
          {models.map((model) => {
            // Serves both React and the selection, so two models with the same key could not be
            // told apart here.
            const key = modelKey(model);
            const { providerId, displayName, targetAspectRatio, recommended } = model;
            // The models are locked while an adaptation is busy.
            return (
              <ChoiceCard
                key={key}
                kind="radio"
                isChosen={key === props.aiRatioSelectedModelKey}
                isUnavailable={props.ratioAdaptationBusy}
                name={
                  <>
                    {displayName}
                    {recommended && <span className={styles.tag}>推荐</span>}
                  </>
                }
                hint={`${providerDisplayName(providerId)} · ${targetAspectRatio}`}
                onClick={() => props.onAiRatioModelSelect(key)}
              />
            );
          })}
        </div>
      )}
      {task && (
        <div className={styles.task}>
          <strong>{task.isStopOpen ? uiTexts.canceling : aiOutpaintStatusLabel(task.status)}</strong>
          <span>{describeTask(task)}</span>
          {task.status === 'failed' && task.recoverable && !task.isStopOpen && (
            <Button size="small" onClick={props.onRetryAiRatioAdaptation}>
              重试
            </Button>
          )}
          {isOutpaintActive(task) && (
            <Button size="small" onClick={props.onCancelAiRatioAdaptation}>
              取消
            </Button>
          )}
        </div>
      )}
    </div>
  );
}

function describeTask(task: AiRatioAdaptationTask): string {
  // An open stop request comes first, because the task's other fields may still describe the run
  // that is being ended.
  if (task.isStopOpen) return '取消请求已保存，会继续确认云端状态。';
  // An error goes before a warning, and the || lets an empty error text fall through to the
  // warning.
  if (task.errorMessage || task.warning) return task.errorMessage || task.warning!;
  // A completed task shows what was charged and every other status the estimate: with an estimate
  // of 20 and a charge of 18, the figure changes from 20 to 18 on completion.
  return task.status === 'completed' ? `实际扣除 ${task.chargedPoints} 积分` : `预计 ${task.estimatedPoints} 积分`;
}
