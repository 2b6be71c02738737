/*
 * Runs the two reminders, for a low balance and for long work without a rest, through series of
 * inputs. Both are functions from a state to a new state and a verdict, so the helpers here carry
 * the state from call to call. The last test covers how a stored state is repaired and what
 * switching a reminder off clears.
 */
import { expect, test } from 'vitest';
import {
  applyReminderSwitches,
  defaultProtectionState,
  evaluateLowBalanceReminder,
  loadProtectionState,
  protectionStateKey,
  recordGenerationSubmission,
} from '../../../../renderer/page/generationProtection.ts';

test('a low balance is told once, and again after it has recovered or the threshold has changed', () => {
  let state = defaultProtectionState();
  const isTold = (availablePoints: number, thresholdPoints = 1000): boolean => {
    const evaluation = evaluateLowBalanceReminder({ state, enabled: true, availablePoints, thresholdPoints });
    state = evaluation.state;
    return evaluation.shouldNotify;
  };
  // The first 900 is told and disarms the reminder; 1000 reaches the threshold and arms it again,
  // so 990 is told. NaN neither tells nor arms, which is why 300 stays silent.
  expect([900, 900, 1000, 990, Number.NaN, 300].map((points) => isTold(points))).toEqual([
    true,
    false,
    false,
    true,
    false,
    false,
  ]);
  // A new threshold arms the reminder again. The 50 is raised to 100, so 99 points already count
  // as low.
  expect([isTold(300, 500), isTold(300, 500), isTold(99, 50)]).toEqual([true, false, true]);
  expect(state.lowBalance.thresholdPoints).toBe(100);
});

test('the twentieth submission without half an hour of rest is told', () => {
  const minute = 60_000;
  const submit = (times: number[]) => {
    let state = defaultProtectionState();
    return times.map((now) => {
      const evaluation = recordGenerationSubmission({ state, enabled: true, now });
      state = evaluation.state;
      return evaluation.shouldNotify ? 'told' : state.continuousGeneration.submissionCount;
    });
  };
  const every29Minutes = Array.from({ length: 21 }, (_, index) => index * 29 * minute);
  // At 29 minutes apart no gap is a rest: the twentieth is told, and counting starts over with the
  // twenty-first.
  expect(submit(every29Minutes).slice(-3)).toEqual([19, 'told', 1]);
  // Exactly 30 minutes is a rest and starts again at 1, and so does a clock that went back from
  // minute 31 to minute 5.
  expect(submit([0, 30 * minute, 31 * minute, 5 * minute])).toEqual([1, 1, 2, 1]);
});

test('what was stored is put right, and a reminder that is off forgets only its own part', () => {
  const stored = {
    lowBalance: { armed: false, thresholdPoints: 20 },
    continuousGeneration: { submissionCount: 25, lastSubmittedAt: -5 },
  };
  // Answers only to the key of a blank name, so loading for an empty name must lead to the same
  // key.
  const storage = { getItem: (key: string) => (key === protectionStateKey(' ') ? JSON.stringify(stored) : null) };
  const state = loadProtectionState('', storage);
  expect(state).toEqual({
    version: 1,
    lowBalance: { armed: false, thresholdPoints: 100 },
    continuousGeneration: { submissionCount: 19, lastSubmittedAt: null },
  });
  expect(loadProtectionState('a', storage)).toEqual(defaultProtectionState());
  const switches = { lowBalanceReminderEnabled: false, continuousGenerationReminderEnabled: true };
  expect(applyReminderSwitches(state, switches)).toEqual({ ...state, lowBalance: defaultProtectionState().lowBalance });
});
