/*
 * Shows a finished AI edit with its picture, size and cost, and offers to export it, place it on
 * the canvas or delete it. The card holds no state of its own: it reads the busy task and the
 * document from the editor state and hands each click to the AI task actions together with the
 * task. While this task is the busy one, every button except the preview is disabled, so a second
 * action can't start on the same result from here.
 */
import { Download, ImagePlus, Images, Replace, Trash2 } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { toFileUrl } from '../../../utils/toFileUrl.ts';
import { Button } from '../../../ui/Button.tsx';
import { IconButton } from '../../../ui/IconButton.tsx';
import { Picture } from '../../../ui/Picture.tsx';
import { useEditor, useEditorState } from '../useEditor.ts';
import { getAiEditOperation } from './aiEditOperations.ts';
import styles from './AiEditResultCard.module.css';
import type { FinishedAiEditTask } from './FinishedAiEditTask.ts';
import { findReplaceableTarget } from './findReplaceableTarget.ts';

/** A finished AI edit, and where its picture can go. */
export function AiEditResultCard({ task }: { task: FinishedAiEditTask }) {
  const { store, aiTaskActions } = useEditor();
  const { dismissAiTask, exportAiResult, openAiResultPreview, placeAiResultOnCanvas } = aiTaskActions;
  // The target is looked up in the current document, so once it can't be found there, replacing is
  // turned off while the other actions stay available.
  const { isBusy, canReplace } = useEditorState(({ busyAiTaskId, document }) => ({
    isBusy: busyAiTaskId === task.requestId,
    canReplace: findReplaceableTarget(document, task) !== null,
  }));
  const { imagePath, dimensions, chargedPoints } = task.result;
  const cardRef = useRef<HTMLElement>(null);
  // Brings the card into view only when it belongs to the edit still recorded as running, so older
  // results don't scroll the panel when it opens. The state is read once with get instead of
  // subscribed to, so later changes to the running edit don't scroll again.
  useEffect(() => {
    const isAwaited = store.get().runningAiEdit?.requestId === task.requestId;
    if (isAwaited) cardRef.current?.scrollIntoView({ block: 'nearest' });
  }, [store, task.requestId]);
  return (
    <article ref={cardRef} className={styles.card}>
      <div className={styles.picture}>
        <button type="button" aria-label="查看生成结果" onClick={() => openAiResultPreview(task)}>
          <Picture {...dimensions} src={toFileUrl(imagePath)} alt="AI 完整生成结果" />
        </button>
        <IconButton
          icon={Trash2}
          label="删除生成结果"
          variant="picture"
          isDanger
          disabled={isBusy}
          onClick={() => void dismissAiTask(task)}
        />
      </div>
      <div className={styles.facts}>
        <strong>{getAiEditOperation(task.operation).label}</strong>
        <span className="quiet">
          {dimensions.width} × {dimensions.height} · {chargedPoints} 积分
        </span>
      </div>
      <div className={styles.actions}>
        <Button icon={Download} size="small" disabled={isBusy} onClick={() => void exportAiResult(task, 'file')}>
          导出
        </Button>
        <Button icon={ImagePlus} size="small" disabled={isBusy} onClick={() => void placeAiResultOnCanvas(task, false)}>
          加入画布
        </Button>
        <Button
          icon={Replace}
          size="small"
          title={canReplace ? '替换原目标图片' : '原目标图片不存在'}
          disabled={isBusy || !canReplace}
          onClick={() => void placeAiResultOnCanvas(task, true)}
        >
          替换画布
        </Button>
        <Button icon={Images} size="small" disabled={isBusy} onClick={() => void exportAiResult(task, 'gallery')}>
          加入图库
        </Button>
      </div>
    </article>
  );
}
