import { expect, test } from 'vitest';
import { stableStringify } from '../../../../main/sync/hashJson.ts';

// Libraries hold hashes of this text. In another order, every record would be sent again.
test('the members of a record stand in one order on every computer', () => {
  const record = {
    Zoom: 1,
    z: 1,
    y: 1,
    cz: 1,
    ch: 1,
    ab: 1,
    aa: 1,
    B: 1,
    b: 1,
    u: { i: [1, undefined], j: undefined },
  };
  const text = '{"aa":1,"ab":1,"b":1,"B":1,"ch":1,"cz":1,"u":{"i":[1,null]},"y":1,"z":1,"Zoom":1}';
  expect(stableStringify(record)).toBe(text);
});
