import type { CanvasQueueItem, CanvasQueueStatus, CanvasRunStep } from '../../shared/records/workflow.ts';

// Who has got further, when two computers have gone on with the same product.

type Rank = (number | string)[];

/** The clocks of two computers differ: what has happened decides before them. */
const statusRanks: Readonly<Record<CanvasQueueStatus, number>> = {
  pending: 0,
  running: 0,
  blocked: 1,
  canceled: 1,
  failed: 1,
  partial: 2,
  completed: 3,
};

/** Above 0 when the first has got further. Every computer comes to the same answer. */
export function compareProgress(a: CanvasQueueItem, b: CanvasQueueItem): number {
  const rank = ({ attempt, status, updatedAt, id }: CanvasQueueItem): Rank => [
    attempt,
    statusRanks[status],
    updatedAt,
    id,
  ];
  return compareRanks(rank(a), rank(b));
}

/** What was made, and paid, also outdoes later tries that have come to nothing. */
export function compareSteps(a: CanvasRunStep, b: CanvasRunStep): number {
  const rank = ({ attempt, status, updatedAt }: CanvasRunStep): Rank => [
    Number(status === 'completed'),
    attempt,
    statusRanks[status],
    updatedAt,
  ];
  return compareRanks(rank(a), rank(b));
}

function compareRanks(ranks: Rank, others: Rank): number {
  const different = ranks.findIndex((value, index) => value !== others[index]);
  if (different < 0) return 0;
  return ranks[different]! > others[different]! ? 1 : -1;
}
