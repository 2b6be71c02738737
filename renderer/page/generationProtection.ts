/*
 * Decides when a user is reminded of spending, and keeps what that takes in the page's storage
 * under one key per user. Whatever is loaded, saved or evaluated first passes through
 * normalizeGenerationProtectionState, so the rules below it can rely on complete values in range.
 * The two evaluations store nothing themselves: they return the next state beside the answer, and
 * a caller that doesn't carry that state on gets its next answer from old values.
 */
import { clamp } from '../../shared/clamp.ts';
import { isPlainObject } from '../../shared/isPlainObject.ts';
import { getPageStorage } from '../utils/getPageStorage.ts';
import { keep, readRecord } from './pageStorage.ts';

/** What is remembered of the two spending reminders, for each user of this computer. */
export interface GenerationProtectionState {
  version: 1;
  lowBalance: {
    /** A fall below the threshold will be announced. */
    armed: boolean;
    /** The threshold of the last evaluation. */
    thresholdPoints: number | null;
  };
  continuousGeneration: {
    /** Submissions in a row since the last reminder. */
    submissionCount: number;
    /**
     * Milliseconds as from Date.now(); null means that the next submission opens a streak.
     */
    lastSubmittedAt: number | null;
  };
}

interface ReminderEvaluation {
  /**
   * Must be carried on even when shouldNotify is false, since counting and arming happen here.
   */
  state: GenerationProtectionState;
  shouldNotify: boolean;
}

export const continuousGenerationReminderCount = 20;
/**
 * In milliseconds. A gap of exactly this length already ends the streak.
 */
const streakGap = 30 * 60 * 1000;
const defaultThreshold = 1000;
const keyPrefix = 'lensmora.generationProtectionState';

export const defaultProtectionState = (): GenerationProtectionState => ({
  version: 1,
  lowBalance: { armed: true, thresholdPoints: null },
  continuousGeneration: { submissionCount: 0, lastSubmittedAt: null },
});

const isFiniteNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);

/**
 * Rounds before it limits: 99.6 gives 100, 50 also gives 100, and NaN or Infinity gives 1000.
 */
export const clampReminderThreshold = (points: number): number =>
  clamp(Math.round(isFiniteNumber(points) ? points : defaultThreshold), 100, 1_000_000);

export function normalizeGenerationProtectionState(value: unknown): GenerationProtectionState {
  // A record without a version is accepted, one with another version is dropped whole. After this
  // check each field is repaired on its own, so one bad value doesn't cost the others.
  if (!isPlainObject(value) || ('version' in value && value['version'] !== 1)) return defaultProtectionState();
  const balance = isPlainObject(value['lowBalance']) ? value['lowBalance'] : {};
  const streak = isPlainObject(value['continuousGeneration']) ? value['continuousGeneration'] : {};
  const { armed, thresholdPoints } = balance;
  const { submissionCount, lastSubmittedAt } = streak;
  // The count stops at 19, one short of the reminder: a stored 25 becomes 19, and the next
  // submission of the streak is due.
  return {
    version: 1,
    lowBalance: {
      armed: typeof armed === 'boolean' ? armed : true,
      thresholdPoints: isFiniteNumber(thresholdPoints) ? clampReminderThreshold(thresholdPoints) : null,
    },
    continuousGeneration: {
      submissionCount: isFiniteNumber(submissionCount)
        ? clamp(Math.round(submissionCount), 0, continuousGenerationReminderCount - 1)
        : 0,
      lastSubmittedAt: isFiniteNumber(lastSubmittedAt) && lastSubmittedAt >= 0 ? Math.round(lastSubmittedAt) : null,
    },
  };
}

export function protectionStateKey(userId: string): string {
  // Blank ids share the record 'anonymous'; spaces around an id make no difference.
  return `${keyPrefix}.${encodeURIComponent(userId.trim() || 'anonymous')}`;
}

export function loadProtectionState(
  userId: string,
  storage: Pick<Storage, 'getItem'> | null = getPageStorage(),
): GenerationProtectionState {
  return normalizeGenerationProtectionState(readRecord(protectionStateKey(userId), storage));
}

export function saveProtectionState(
  userId: string,
  state: GenerationProtectionState,
  storage: Pick<Storage, 'setItem'> | null = getPageStorage(),
): GenerationProtectionState {
  // The repaired state is both written and returned, so the page goes on with the values that were
  // handed to storage.
  const normalized = normalizeGenerationProtectionState(state);
  keep(protectionStateKey(userId), JSON.stringify(normalized), storage);
  return normalized;
}

/** A reminder that is switched off forgets what it knew, so that it starts afresh when it is switched on again. */
export function applyReminderSwitches(
  state: GenerationProtectionState,
  switches: { lowBalanceReminderEnabled: boolean; continuousGenerationReminderEnabled: boolean },
): GenerationProtectionState {
  const { version, lowBalance, continuousGeneration } = normalizeGenerationProtectionState(state);
  const initial = defaultProtectionState();
  return {
    version,
    lowBalance: switches.lowBalanceReminderEnabled ? lowBalance : initial.lowBalance,
    continuousGeneration: switches.continuousGenerationReminderEnabled
      ? continuousGeneration
      : initial.continuousGeneration,
  };
}

/** Due once when the credits fall below the threshold; armed again when they recover or the threshold changes. */
export function evaluateLowBalanceReminder(input: {
  state: GenerationProtectionState;
  enabled: boolean;
  availablePoints: number;
  thresholdPoints: number;
}): ReminderEvaluation {
  const state = normalizeGenerationProtectionState(input.state);
  if (!input.enabled)
    return { state: { ...state, lowBalance: defaultProtectionState().lowBalance }, shouldNotify: false };
  const thresholdPoints = clampReminderThreshold(input.thresholdPoints);
  // A new threshold arms again: after a reminder at 900 points under 1000, raising it to 2000
  // makes 900 due once more.
  const wasArmed = state.lowBalance.thresholdPoints !== thresholdPoints || state.lowBalance.armed;
  const isBelow = Number.isFinite(input.availablePoints) && input.availablePoints < thresholdPoints;
  const hasRecovered = Number.isFinite(input.availablePoints) && !isBelow;
  // With threshold 1000: 1200 arms, 900 notifies and disarms, 800 stays silent, and 1000 arms
  // again because it isn't below. Points that aren't finite are neither below nor recovered, so
  // they leave the arming as it was.
  const armed = hasRecovered || (wasArmed && !isBelow);
  return { state: { ...state, lowBalance: { armed, thresholdPoints } }, shouldNotify: isBelow && wasArmed };
}

/** Due at the twentieth submission without a pause of half an hour. */
export function recordGenerationSubmission(input: {
  state: GenerationProtectionState;
  enabled: boolean;
  now?: number;
}): ReminderEvaluation {
  const state = normalizeGenerationProtectionState(input.state);
  if (!input.enabled) {
    return {
      state: { ...state, continuousGeneration: defaultProtectionState().continuousGeneration },
      shouldNotify: false,
    };
  }
  const now = Math.round(isFiniteNumber(input.now) && input.now >= 0 ? input.now : Date.now());
  const { lastSubmittedAt, submissionCount } = state.continuousGeneration;
  // A clock that was set back also starts afresh; the negative gap would otherwise pass as a short
  // pause.
  const isNewStreak = lastSubmittedAt === null || now < lastSubmittedAt || now - lastSubmittedAt >= streakGap;
  const count = isNewStreak ? 1 : submissionCount + 1;
  // A stored 19 becomes 20 and is due, then 0 is kept, so the next reminder needs twenty more
  // submissions.
  const shouldNotify = count >= continuousGenerationReminderCount;
  return {
    state: { ...state, continuousGeneration: { submissionCount: shouldNotify ? 0 : count, lastSubmittedAt: now } },
    shouldNotify,
  };
}
