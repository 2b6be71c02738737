/*
 * Pins down which state findAgreement takes as the last one that both sides shared, given what is
 * here, what is there, the link and what was sent. An undefined answer means that there is no such
 * state.
 */
import { expect, test } from 'vitest';
import { findAgreement, type KnownStates } from '../../../../main/sync/findAgreement.ts';
import type { RecordState, ResultPlace } from '../../../../main/sync/recordParts.ts';

const createState = (content: string, ...ids: string[]): RecordState => ({
  parts: { content, view: '', results: Object.fromEntries(ids.map((id): [string, ResultPlace] => [id, 'active'])) },
  isDeleted: false,
});
/**
 * The contents differ, so that an answer shows which of the states was chosen.
 */
const [first, second, there] = [createState('1'), createState('2'), createState('3')];
const linked = createState('linked');
const gone = { ...linked, isDeleted: true };
const [work, pin, canvas] = ['history_job', 'gallery_item', 'canvas_project'] as const;
const deletedHere = { isDeletedHere: true };

test.each<[string, KnownStates['kind'], Partial<KnownStates>, unknown]>([
  ['is new here', canvas, {}, undefined],
  ['has got lost here', canvas, { linked }, undefined],
  ['has not changed since the link', canvas, { here: first, linked }, linked],
  ['was sent, and only the answer was lost', canvas, { here: first, linked, sent: [second, there] }, there],
  ['was changed by others after an answer was lost', pin, { here: first, sent: [first, second] }, first],
  ['was made here and there', canvas, { here: first }, { isDeleted: false }],
  ['was deleted here', canvas, { ...deletedHere, linked }, linked],
  ['was deleted here before there was a link', canvas, deletedHere, there],
  ['was deleted here and there, and then brought back', work, { ...deletedHere, linked: gone }, undefined],
  ['was deleted for good, and then brought back', work, deletedHere, undefined],
  ['is a canvas that nobody can bring back', canvas, { ...deletedHere, linked: gone }, gone],
])('what both sides last agreed on when the record %s', (_case, kind, known, agreed) => {
  // A row overrides these defaults, so it names only what matters to its case. toEqual passes over
  // members that are undefined.
  expect(findAgreement({ kind, isDeletedHere: false, there, sent: [], ...known })).toEqual(agreed);
});

test('of a work that two computers have made of one order, nothing counts as deleted', () => {
  const known = { kind: work, isDeletedHere: false, there: createState('3', 'front', 'side') };
  const here = createState('1', 'front', 'back');
  // Front is on both sides, but nothing shows that one came from the other, so no result counts as
  // agreed.
  expect(findAgreement({ ...known, here, sent: [] })?.parts?.results).toEqual({});
  // Once the state here was sent, front is agreed. Back and side are each on one side only and
  // stay out.
  expect(findAgreement({ ...known, here, sent: [here] })?.parts?.results).toEqual({ front: 'active' });
});
