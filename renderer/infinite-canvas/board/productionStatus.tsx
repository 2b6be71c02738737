/*
 * Turns run and cell statuses into the words and icons of the production board. Both tables are
 * typed as full records, so a status added to either type without a label fails to compile.
 */
import { CircleCheck, Clock, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import type { CanvasQueueStatus } from '../../../shared/records/workflow.ts';
import { Spinner } from '../../ui/Spinner.tsx';
import type { ProductionCellStatus } from './buildProductionBoardRows.ts';

// What the board calls the states of products and cells.

const runLabels: Readonly<Record<CanvasQueueStatus, string>> = {
  pending: '排队中',
  running: '运行中',
  completed: '已完成',
  partial: '部分完成',
  failed: '失败',
  blocked: '已阻塞',
  canceled: '已取消',
};
export const canvasRunStatusLabel = (status: CanvasQueueStatus): string => runLabels[status];

/**
 * The spread comes first so that later entries win: a running run reads 运行中, a running cell 生成中.
 */
const cellLabels: Readonly<Record<ProductionCellStatus, string>> = {
  ...runLabels,
  running: '生成中',
  waiting: '等待运行',
  stale: '待更新',
  apart: '不经过此节点',
};
export const productionCellStatusLabel = (status: ProductionCellStatus): string => cellLabels[status];

/** Says nothing that the words beside it don't say. */
export function productionStatusIcon(status: ProductionCellStatus): ReactNode {
  if (status === 'completed') return <CircleCheck size={20} aria-hidden />;
  if (status === 'running') return <Spinner size={20} />;
  // What is neither completed, running nor listed here, such as waiting or apart, gets the clock.
  const isTrouble = ['failed', 'blocked', 'partial', 'stale'].includes(status);
  return isTrouble ? <TriangleAlert size={20} aria-hidden /> : <Clock size={20} aria-hidden />;
}
