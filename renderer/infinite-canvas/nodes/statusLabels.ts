import type { CanvasQueueStatus, WorkflowNodeStatus } from '../../../shared/records/workflow.ts';

const nodeStatusLabels: Readonly<Record<WorkflowNodeStatus, string>> = {
  idle: '待配置',
  ready: '待生成',
  running: '生成中',
  done: '已完成',
  failed: '失败',
};
export const nodeStatusLabel = (status: WorkflowNodeStatus): string => nodeStatusLabels[status];

const runStepStatusLabels: Readonly<Record<CanvasQueueStatus, string>> = {
  pending: '等待生成',
  running: '生成中',
  completed: '已完成',
  partial: '部分失败',
  failed: '失败',
  blocked: '已阻塞',
  canceled: '已取消',
};
/** Names the state of a queued picture, a run or one step of it. */
export const runStepStatusLabel = (status: CanvasQueueStatus): string => runStepStatusLabels[status];
