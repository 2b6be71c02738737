import { afterAll, beforeAll, expect, test } from 'vitest';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';
import { playCanvas } from './playCanvas.ts';

let standIn: StandIn;
beforeAll(async () => void (standIn = await startStandIn()));
afterAll(() => standIn.stop());

// Longer, and others: CANVAS_DAYS=200 CANVAS_SEEDS=5-8 npx vitest run --project unit randomDays
const days = Number(process.env.CANVAS_DAYS ?? 12);
/**
 * '5-8' plays four seeds and '3' just one, because a missing end falls back to the start. Only a
 * single seed prints its diary.
 */
const [first = 1, last = first] = (process.env.CANVAS_SEEDS ?? '1-2').split('-').map(Number);

test.each(Array.from({ length: last - first + 1 }, (_, index) => first + index))(
  'whatever is clicked on a canvas, nothing is charged unannounced, mixed up or forgotten: %d',
  async (seed) => {
    const complaints = await playCanvas(standIn, { seed, days, log: first === last });
    expect(complaints.join('\n')).toBe('');
  },
  days * 5000,
);
