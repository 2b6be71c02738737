/*
 * Checks that the canvas resumes only after both recoveries have settled, and that a failed one is
 * reported without stopping the rest.
 */
import { expect, test } from 'vitest';
import { recoverCloudJobsBeforeCanvas } from '../../../main/recoverCloudJobsBeforeCanvas.ts';

test.each([
  [true, 'resumed', ['image failed', 'videos', 'canvas']],
  [false, 'session-changed', ['image failed', 'videos']],
])(
  'workflows go on after the recovery, a failed one too, while the user is there: %s',
  async (isThere, outcome, log) => {
    const happened: string[] = [];
    const recovery = recoverCloudJobsBeforeCanvas({
      recoverImages: () => Promise.reject(new Error('offline')),
      recoverVideos: async () => {
        await new Promise(setImmediate);
        happened.push('videos');
      },
      // It is also false until the videos are done, so a check made too early would turn the first
      // row into 'session-changed'.
      isSessionCurrent: () => happened.includes('videos') && isThere,
      resumeCanvas: async () => void happened.push('canvas'),
      onRecoveryError: (kind) => happened.push(`${kind} failed`),
    });
    expect(await recovery).toBe(outcome);
    expect(happened).toEqual(log);
  },
);
