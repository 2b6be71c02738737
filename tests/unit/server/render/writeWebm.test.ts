/*
 * Writes a short film and follows each index entry back to the bytes it points at.
 */
import { expect, test } from 'vitest';
import { writeWebm } from '../../../../server/render/writeWebm.ts';

test('the index of a film points at its clusters, so that players can seek', () => {
  const frames = Array.from({ length: 60 }, (_, index) => Buffer.alloc(10 + index, index));
  const film = writeWebm({ frames, framesPerSecond: 24, width: 16, height: 16 });

  // Positions count from the segment's content, which starts after a four-byte id and an
  // eight-byte size.
  const segment = film.indexOf(Buffer.from('18538067', 'hex')) + 12;
  const positions: number[] = [];
  // The byte f1 can turn up elsewhere too, so a hit counts when the size after it says eight
  // bytes.
  for (let at = film.indexOf('f1', 'hex'); positions.length < 3; at = film.indexOf('f1', at + 1, 'hex')) {
    if (film.readBigUInt64BE(at + 1) === 0x0100000000000008n) positions.push(Number(film.readBigUInt64BE(at + 9)));
  }
  expect(positions.map((position) => film.toString('hex', segment + position, segment + position + 4))).toEqual(
    Array.from({ length: 3 }, () => '1f43b675'),
  );
});
