/*
 * Tells finished AI edits by the presence of a result, not by their status.
 */
import type { CanvasAiEditResult, CanvasAiEditTask } from '../../../../shared/records/canvas.ts';

export type FinishedAiEditTask = CanvasAiEditTask & { result: CanvasAiEditResult };

export const isFinishedAiEdit = (task: CanvasAiEditTask): task is FinishedAiEditTask => task.result !== undefined;
