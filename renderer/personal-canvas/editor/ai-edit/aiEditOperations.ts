/*
 * Holds the table of AI edit operations and looks up a row by its id.
 */
import type { CanvasAiEditOperation, CanvasAiMaskMode } from '../../../../shared/records/canvas.ts';

interface AiEditOperationRow {
  id: CanvasAiEditOperation;
  /** Names the tasks, results, layers and files of the operation. */
  label: string;
  description: string;
  preferredMaskMode: CanvasAiMaskMode;
  needsSelection: boolean;
}

/**
 * needsSelection follows from the mask mode and is true for 'inside' only, so 'background' with
 * 'outside' doesn't need one, nor do the rows left at 'none'.
 */
const row = (
  id: CanvasAiEditOperation,
  label: string,
  description: string,
  preferredMaskMode: CanvasAiMaskMode = 'none',
): AiEditOperationRow => ({
  id,
  label,
  description,
  preferredMaskMode,
  needsSelection: preferredMaskMode === 'inside',
});

export const aiEditOperations: readonly [AiEditOperationRow, ...AiEditOperationRow[]] = [
  row('remove', '删除物体', '圈住后自然补全背景', 'inside'),
  row('replace', '替换内容', '把选区换成指定物体', 'inside'),
  row('repaint', '局部重绘', '修包装、材质和瑕疵', 'inside'),
  row('background', '更换背景', '选中商品后只改外部', 'outside'),
  row('relight', '重新布光', '改善曝光、反射和阴影'),
  row('retouch', '一键精修', '一次完成常用电商精修'),
  row('transparent-background', '透明背景', '输出带透明通道商品图'),
  row('outpaint', 'AI 扩图', '扩展到新的常用比例'),
];

/**
 * An unknown id gets the first row, 'remove', so callers can read the label without a check; the
 * table's type guarantees that a first row exists.
 */
export const getAiEditOperation = (id: string): AiEditOperationRow =>
  aiEditOperations.find((operation) => operation.id === id) ?? aiEditOperations[0];
