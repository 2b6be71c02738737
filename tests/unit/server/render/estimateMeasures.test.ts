/*
 * Checks the height and width that are guessed for an opaque product box, once with a kind of
 * product named in the wishes and once with none.
 */
import { expect, test } from 'vitest';
import { estimateMeasures } from '../../../../server/render/estimateMeasures.ts';

const box = (width: number, height: number) =>
  ({ data: Buffer.alloc(width * height * 4, 255), width, height, channels: 4 }) as const;

test.each([
  ['保温杯', box(40, 100), ['高 约 21 cm', '宽 约 8.5 cm']],
  ['', box(100, 60), ['高 约 13 cm', '宽 约 22 cm']],
])('estimates a product as wares of its kind are: "%s"', (wishes, product, measures) => {
  expect(estimateMeasures(wishes, product).map(({ name, value }) => `${name} ${value}`)).toEqual(measures);
});
