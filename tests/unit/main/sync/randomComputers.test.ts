import { afterAll, beforeAll, expect, test } from 'vitest';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';
import { playComputers } from './playComputers.ts';

let standIn: StandIn;
beforeAll(async () => void (standIn = await startStandIn()));
afterAll(() => standIn.stop());

// Any number of others: SYNC_SEEDS=500-900 npx vitest run --project unit randomComputers
const [first = 1, last = 6] = (process.env.SYNC_SEEDS ?? '1-6').split('-').map(Number);

test.each(Array.from({ length: last - first + 1 }, (_, index) => first + index))(
  'whatever happens to several computers, in the end they agree and nothing is lost: %d',
  async (seed) => {
    // Logging needs a SYNC_SEEDS range of one seed, such as 7-7, so wider runs stay quiet.
    const isLogged = process.env.SYNC_SEEDS !== undefined && first === last;
    const complaints = await playComputers(() => standIn, `${seed}`, { count: seed % 3 === 0 ? 3 : 2, log: isLogged });
    expect(complaints.join('\n')).toBe('');
  },
);
