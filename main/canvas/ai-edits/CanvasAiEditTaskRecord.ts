import type { CanvasAiEditQuote, CanvasAiEditTask } from '../../../shared/records/canvas.ts';
import type { ProductShotRequest } from '../../../shared/records/generation.ts';

/** A paid edit as it is stored. */
export interface CanvasAiEditTaskRecord extends Omit<CanvasAiEditTask, 'prompt' | 'quality' | 'aspectRatio'> {
  quote: CanvasAiEditQuote;
  productRequest: ProductShotRequest;
  cancelRequested: boolean;
}

const statuses = new Set(['running', 'completed', 'failed', 'canceled', 'claimed']);

export function isStoredTask(value: unknown): value is CanvasAiEditTaskRecord {
  const task = (value ?? {}) as Record<string, unknown>;
  const texts = ['requestId', 'userId', 'projectId', 'operation', 'createdAt', 'updatedAt'];
  const quote = task.quote as { quoteId?: unknown } | null | undefined;
  return (
    texts.every((name) => typeof task[name] === 'string') &&
    statuses.has(task.status as string) &&
    typeof task.recoverable === 'boolean' &&
    typeof quote?.quoteId === 'string' &&
    typeof task.productRequest === 'object' &&
    task.productRequest !== null
  );
}

/** Whether the next resumption takes it up. */
export function isUnfinished({ status, recoverable }: CanvasAiEditTaskRecord): boolean {
  return status === 'running' || (status === 'failed' && recoverable);
}

/** Whether its image job is still to bring a picture that somebody wants. */
export function isAwaited(task: CanvasAiEditTaskRecord): boolean {
  return isUnfinished(task) && !task.cancelRequested;
}

/** What the page gets to see: always a copy. */
export function toPageTask(record: CanvasAiEditTaskRecord): CanvasAiEditTask {
  const { quote, productRequest, cancelRequested: _, ...task } = structuredClone(record);
  const { quality, aspectRatio } = quote;
  return { ...task, prompt: productRequest.productBrief ?? '', quality, aspectRatio };
}

/** The files that an edit needs until the page has taken its result. */
export function listTaskPaths({ productRequest, result }: CanvasAiEditTaskRecord): string[] {
  const { sourceImagePath, referenceImagePath, referenceImagePaths = [], maskImagePath } = productRequest;
  const paths = [sourceImagePath, referenceImagePath, ...referenceImagePaths, maskImagePath, result?.imagePath];
  return paths.filter((path) => path !== undefined);
}
