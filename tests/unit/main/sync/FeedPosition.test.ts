/*
 * Steps a FeedPosition through 41 simulated reads to pin down when it offers the stored position
 * again after that position has failed.
 */
import { expect, test } from 'vitest';
import { FeedPosition } from '../../../../main/sync/FeedPosition.ts';

test('what cannot be taken over is read again soon, and later only now and then', () => {
  const feed = new FeedPosition();
  let isBroken = true;
  const run = (): string | undefined => {
    const from = feed.choose('stored', false);
    const isDone = feed.advance('end', isBroken && from === 'stored');
    return isDone ? 'done' : from;
  };
  const positions = Array.from({ length: 21 }, run);
  expect(positions).toEqual([...Array(5).fill('stored'), ...Array(15).fill('end'), 'stored']);
  isBroken = false;
  // Read 21 was the last from the stored position, so the next falls on read 41, the twentieth
  // here.
  expect(Array.from({ length: 20 }, run)).toEqual([...Array(19).fill('end'), 'done']);
});
