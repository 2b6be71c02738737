/*
 * Shows an AI edit that has no result, with a spinner while it runs and a warning sign otherwise.
 * The status picks the words and what the one button does: a running task is cancelled, any other
 * is dismissed. Both go to the AI task actions, and the button is blocked while this task is the
 * busy one.
 */
import { TriangleAlert } from 'lucide-react';
import type { CanvasAiEditTask } from '../../../../shared/records/canvas.ts';
import { Button } from '../../../ui/Button.tsx';
import { Spinner } from '../../../ui/Spinner.tsx';
import { useEditor, useEditorState } from '../useEditor.ts';
import { getAiEditOperation } from './aiEditOperations.ts';
import styles from './AiEditTaskCard.module.css';

/**
 * A status without an entry here gives undefined, which React renders as nothing after the dot.
 */
const statusWords: Partial<Record<CanvasAiEditTask['status'], string>> = {
  running: '进行中',
  failed: '失败',
  canceled: '已取消',
};

/** An AI edit without a result: it still runs, or came to nothing. */
export function AiEditTaskCard({ task }: { task: CanvasAiEditTask }) {
  const { aiTaskActions } = useEditor();
  const isBusy = useEditorState(({ busyAiTaskId }) => busyAiTaskId === task.requestId);
  const { operation, status, errorMessage, recoverable } = task;
  const isRunning = status === 'running';
  // A cancelled task doesn't get the hint about going on, even when it is recoverable.
  const willGoOn = status === 'failed' && recoverable;
  return (
    <article className={styles.card}>
      {isRunning ? <Spinner size={16} /> : <TriangleAlert size={16} className="danger" aria-hidden />}
      <div className={styles.words}>
        <strong>
          {getAiEditOperation(operation).label} · {statusWords[status]}
        </strong>
        <p>{isRunning ? '关闭页面后仍会继续跟踪' : errorMessage || '没有可用结果'}</p>
        {/* Who orders the same edit again would pay for both. */}
        {willGoOn && <p>恢复连接或重新登录后会自动继续，不需要时请移除。</p>}
      </div>
      <Button
        variant="plain"
        size="small"
        disabled={isBusy}
        onClick={() => void (isRunning ? aiTaskActions.cancelAiTask(task) : aiTaskActions.dismissAiTask(task))}
      >
        {isRunning ? '取消' : '移除'}
      </Button>
    </article>
  );
}
