import type { CanvasQueueItem } from '../records/workflow.ts';

/** Whether a picture has stopped before anything was agreed to for it. It holds up no other. */
export const isUnasked = ({ status, activeRunId, agreedPoints = {} }: CanvasQueueItem): boolean =>
  status === 'blocked' && !activeRunId && Object.keys(agreedPoints).length === 0;
