/*
 * Turns typed, stored or outdated workspace values into ones that the page and the chosen model
 * can use, mostly by falling back to a default or the nearest choice instead of failing. The
 * functions keep no state and leave the lists and models they are given unchanged.
 */
import { clamp } from '../../shared/clamp.ts';
import type { AiRatioAdaptationTask, ImportedImage } from '../../shared/records/images.ts';
import type { ManagedVideoModel } from '../../shared/records/models.ts';
import { firstFrameRatio } from '../../shared/videoModelCatalogue.ts';
import { createId } from '../utils/createId.ts';
import { maxGenerationOutputCount } from './generationModes.ts';
import type { RatioAdaptationMode } from './queueRecords.ts';

// Fits single values of the workspaces into what is possible.

export function clampOutputCount(value: unknown): number {
  // '3.7' becomes 3; text that is no number, and 0, become 1 before the limits apply.
  return clamp(Math.floor(Number(value)) || 1, 1, maxGenerationOutputCount);
}

/** A typed ratio such as "16：9", or null. The numbers stay as typed. */
export function parseManualAspectRatio(text: string): string | null {
  const compact = text.replaceAll('：', ':').replace(/\s+/g, '');
  // Without a match both sides are undefined, which isUsable turns down as it does a zero: '0:9'
  // gives null.
  const [, width, height] = /^(\d+(?:\.\d+)?):(\d+(?:\.\d+)?)$/.exec(compact) ?? [];
  const isUsable = (side?: string): boolean => Number.isFinite(Number(side)) && Number(side) > 0;
  return isUsable(width) && isUsable(height) ? `${width}:${height}` : null;
}

export function pickActiveImagePath(path: string | null, images: readonly ImportedImage[]): string | null {
  // A path whose picture has gone gives way to the first picture, or to null when there is none.
  return images.some(({ sourceImagePath }) => sourceImagePath === path) ? path : (images[0]?.sourceImagePath ?? null);
}

/** Under it the page keeps a picture's adapted copy and its outpaint task. */
export function ratioAdaptationKey(sourceImagePath: string, targetRatio: string, mode: RatioAdaptationMode): string {
  // File paths can't contain the NUL character, so the path can't blur the borders between the
  // parts.
  return `${mode}\0${targetRatio}\0${sourceImagePath}`;
}

const outpaintStatusLabels: Record<AiRatioAdaptationTask['status'], string> = {
  creating: '正在创建任务',
  queued: '云端排队中',
  running: 'AI 正在扩展画面',
  completed: 'AI 扩图已完成',
  failed: 'AI 扩图失败',
  canceled: 'AI 扩图已取消',
};
export const aiOutpaintStatusLabel = (status: AiRatioAdaptationTask['status']): string => outpaintStatusLabels[status];

export const serverManagedVideoModels = (models: readonly ManagedVideoModel[]): ManagedVideoModel[] =>
  models.filter(({ serverManaged }) => serverManaged);

export function resolveVideoAspectRatio(model: ManagedVideoModel | null | undefined, value: string): string {
  const ratio = value.replace(/\s+/g, '');
  if (!model) return ratio || '16:9';
  // Such a model ignores the value asked for.
  if (model.aspectRatioMode === 'source') return model.aspectRatios[0] ?? firstFrameRatio;
  return model.aspectRatios.includes(ratio) ? ratio : (model.aspectRatios[0] ?? '16:9');
}

/** The allowed duration nearest to the wanted one; of two equally near the shorter. */
export function snapVideoDuration(model: ManagedVideoModel | null | undefined, value: unknown): number {
  // Sorted in a copy, shortest first: with the strict comparison below, this lets the shorter win
  // a tie.
  const durations = model?.durations.length ? model.durations.toSorted((a, b) => a - b) : [5];
  // Fractions round up first: with 5 and 10 allowed, 7.2 counts as 8 and gives 10, while 7 gives
  // 5. Zero or no number gives the shortest.
  const target = Math.ceil(Number(value)) || durations[0]!;
  return durations.reduce((best, next) => (Math.abs(next - target) < Math.abs(best - target) ? next : best));
}

export const createVideoRequestId = (id = createId()): string => `video-ui-${id}`;

export interface WorkflowStep {
  label: string;
  description: string;
  done: boolean;
  active: boolean;
}

/** Steps go in order: nothing counts as done behind a step that is not. */
export function sequenceWorkflowSteps<Step extends WorkflowStep>(steps: readonly Step[]): Step[] {
  // -1 when all steps are done; then none is reset.
  const firstOpen = steps.findIndex(({ done }) => !done);
  return steps.map((step, index) => {
    // With done flags true, false, true the third step becomes undone, and it can't be active
    // either.
    if (firstOpen !== -1 && index > firstOpen) return { ...step, done: false, active: false };
    return { ...step, active: step.active && !step.done };
  });
}
