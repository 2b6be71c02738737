/*
 * Settles the waiting times, in milliseconds, that repeated requests work with. Callers may leave
 * out any option; both resolvers pass each one through the same clamp, with its own fallback and
 * range, and give back a complete record.
 */
import { timeLimits } from './timeLimits.ts';

export interface PromptRetryOptions {
  retryWindowMs?: number;
  networkRetryDelayMs?: number;
  maxRetryDelayMs?: number;
}

export interface ImageRetryOptions extends PromptRetryOptions {
  requestTimeoutMs?: number;
  artifactTimeoutMs?: number;
}

/**
 * With fallback 200 and range 0 to 10000, 2500.9 gives 2500, -5 gives 0, and 20000 gives 10000.
 * NaN, Infinity and the string '300' give 200. The fallback itself is returned unclamped.
 */
export function clampPromptRetryOption(value: unknown, fallback: number, min: number, max: number): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return fallback;
  return Math.min(max, Math.max(min, Math.floor(value)));
}

export function resolvePromptRetryOptions(options: PromptRetryOptions): Required<PromptRetryOptions> {
  return {
    retryWindowMs: clampPromptRetryOption(options.retryWindowMs, timeLimits.promptRepetition, 0, 300_000),
    networkRetryDelayMs: clampPromptRetryOption(options.networkRetryDelayMs, 200, 0, 10_000),
    maxRetryDelayMs: clampPromptRetryOption(options.maxRetryDelayMs, 2000, 0, 30_000),
  };
}

/**
 * By these defaults `receiveFile` pauses 250, 500, 1000 and then 2000 ms between its attempts.
 */
export function resolveImageRetryOptions(options: ImageRetryOptions): Required<ImageRetryOptions> {
  return {
    retryWindowMs: clampPromptRetryOption(options.retryWindowMs, timeLimits.repetition, 0, 180_000),
    networkRetryDelayMs: clampPromptRetryOption(options.networkRetryDelayMs, 250, 0, 10_000),
    maxRetryDelayMs: clampPromptRetryOption(options.maxRetryDelayMs, 2000, 0, 30_000),
    requestTimeoutMs: clampPromptRetryOption(options.requestTimeoutMs, timeLimits.call, 100, 180_000),
    artifactTimeoutMs: clampPromptRetryOption(options.artifactTimeoutMs, timeLimits.file, 100, 600_000),
  };
}
