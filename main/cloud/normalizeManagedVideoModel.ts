/*
 * Rebuilds one video model from untyped backend data, so that later code finds every list, limit
 * and default in a usable form. The provider is read first and decides whether there is a result
 * at all; then come the duration limits, because the offered durations are filtered by them, and
 * last the check whether the entry is complete enough to be enabled. Bad single values are dropped
 * or replaced and do not throw. The credit readers further down follow the same rule, and one of
 * them is exported for use on its own.
 */
import { clamp } from '../../shared/clamp.ts';
import { oneOf, plain, type Reader } from '../../shared/node/recordReaders.ts';
import type { ManagedVideoModel, VideoResolution, VideoSettlementMode } from '../../shared/records/models.ts';

const providers = ['aliyun', 'volcano', 'tencent', 'tovira-cloud'] as const;
const resolutionNames = ['720p', '1080p'] as const;
const settlementModes = ['duration_seconds', 'completion_tokens'] as const;
const longestDuration = 300;
const readPlain: Reader<string> = plain;

/** Rebuilds an entry of the backend's video catalogue. An incomplete one comes disabled, one of a foreign provider not at all. */
export function normalizeManagedVideoModel(entry: unknown): ManagedVideoModel | undefined {
  const sent = (entry ?? {}) as Partial<Record<keyof ManagedVideoModel, unknown>>;
  const providerId = oneOf(providers)(sent.providerId);
  if (!providerId) return undefined;

  // A missing, zero or unreadable minimum becomes 1 through the `||`; a negative one passes that
  // and is raised by Math.max.
  const minDurationSeconds = Math.max(1, readWhole(sent.minDurationSeconds) || 1);
  const sentMaximum = readWhole(sent.maxDurationSeconds) || minDurationSeconds;
  // The outer Math.max keeps the range from turning inside out. With a minimum of 4, a sent 600
  // becomes 300 and a missing maximum becomes 4; with a minimum of 400 the maximum is 400 too,
  // above the usual cap.
  const maxDurationSeconds = Math.max(minDurationSeconds, Math.min(longestDuration, sentMaximum));
  // Rounding comes before the Set, so values that become equal merge: for limits 1 to 300, [5,
  // 5.9, '10', 400] leaves 5 and 10. Unreadable items turn into 0 and fall below the minimum,
  // which is at least 1.
  const durations = [...new Set(readList(sent.durations).map(readWhole))].filter(
    (seconds) => seconds >= minDurationSeconds && seconds <= maxDurationSeconds,
  );
  const resolutions = readList(sent.resolutions).filter(isResolution);
  const aspectRatios = readList(sent.aspectRatios).map(readText).filter(Boolean);
  const audioMode = oneOf(['model_native', 'selectable', 'none'] as const)(sent.audioMode) ?? 'none';
  const settlementMode: VideoSettlementMode | undefined = oneOf(settlementModes)(sent.settlementMode);
  const pricingVersion = readText(sent.pricingVersion);
  // Judged on the filtered lists: a model whose durations all lie outside its limits counts as
  // incomplete, just like one that sent none.
  const isComplete =
    sent.sourceMode === 'first_frame' &&
    [durations, resolutions, aspectRatios].every((list) => list.length > 0) &&
    settlementMode !== undefined &&
    pricingVersion !== '';

  // The last fallbacks for settlementMode, defaultResolution and the default duration apply when
  // the mode or a list is missing. Such an entry is incomplete and therefore disabled, so nothing
  // is sold on these invented values.
  return {
    providerId,
    modelId: readPlain(sent.modelId) as string,
    displayName: readPlain(sent.displayName) as string,
    serverManaged: true,
    enabled: sent.enabled === true && isComplete,
    disabledReason:
      sent.enabled === true && !isComplete
        ? '服务端视频模型规格不完整，当前模型暂未开放。'
        : readPlain(sent.disabledReason),
    sourceMode: 'first_frame',
    aspectRatioMode: oneOf(['source', 'selectable'] as const)(sent.aspectRatioMode) ?? 'selectable',
    audioMode,
    aspectRatios,
    durations,
    resolutions,
    minDurationSeconds,
    maxDurationSeconds,
    defaultDurationSeconds: clamp(
      readWhole(sent.defaultDurationSeconds) || (durations[0] ?? minDurationSeconds),
      minDurationSeconds,
      maxDurationSeconds,
    ),
    defaultResolution: oneOf(resolutions)(sent.defaultResolution) ?? resolutions[0] ?? '720p',
    supportsImageToVideo: true,
    supportsAudio: sent.supportsAudio === true && audioMode !== 'none',
    pointsPerSecondByResolution: readPointsByResolution(sent.pointsPerSecondByResolution),
    settlementMode: settlementMode ?? 'duration_seconds',
    reservationPoints: readWholePoints(sent.reservationPoints),
    reservationPointsByResolution: normalizeManagedVideoResolutionPoints(sent.reservationPointsByResolution),
    maxReservationCompletionTokens: readWholePoints(sent.maxReservationCompletionTokens),
    pricingVersion,
    sourceUrl: readText(sent.sourceUrl),
  };
}

/** Credits reserved for one video of each resolution, in whole credits. */
export function normalizeManagedVideoResolutionPoints(
  value: unknown,
): Partial<Record<VideoResolution, number>> | undefined {
  // Negative and infinite amounts are already gone here, so rounding 12.9 down to 12 cannot yield
  // a value below 0. An empty result becomes undefined, which tells "nothing stated" from a
  // reservation of 0.
  const points = Object.entries(readPointsByResolution(value)).map(([name, number]) => [name, Math.floor(number)]);
  return points.length > 0 ? Object.fromEntries(points) : undefined;
}

function readPointsByResolution(value: unknown): Partial<Record<VideoResolution, number>> {
  if (typeof value !== 'object' || value === null) return {};
  const points = Object.entries(value).map(([name, number]) => [name, Number(number)] as const);
  // Filters pair by pair: an unknown resolution or a bad amount costs only its own entry.
  return Object.fromEntries(points.filter(([name, number]) => isResolution(name) && isPoints(number)));
}

function readWholePoints(value: unknown): number | undefined {
  const points = Math.floor(Number(value));
  return isPoints(points) ? points : undefined;
}

const isPoints = (value: number): boolean => Number.isFinite(value) && value >= 0;
const isResolution = (value: unknown): value is VideoResolution => oneOf(resolutionNames)(value) !== undefined;
const readList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
/**
 * A numeric version such as 3 becomes '3'. Other types give the empty string, which the callers
 * treat as missing.
 */
const readText = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';

/** 0 for everything that is no number. */
function readWhole(value: unknown): number {
  const number = Math.floor(Number(value));
  return Number.isFinite(number) ? number : 0;
}
