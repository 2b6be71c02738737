/*
 * Checks the list of release notes against the version in package.json, its order in time, and the
 * uniqueness of ids, headings and items.
 */
import { expect, test } from 'vitest';
import packageFile from '../../../../package.json' with { type: 'json' };
import {
  getLatestUpdateAnnouncements,
  updateAnnouncements,
} from '../../../../renderer/settings/updates/updateAnnouncements.ts';

test('the release notes begin with this version and go back in time', () => {
  expect(getLatestUpdateAnnouncements().map(({ version }) => version)).toEqual([packageFile.version, '0.7.6', '0.7.5']);
  const times = updateAnnouncements.map(({ publishedAt }) => Date.parse(publishedAt.replace(' ', 'T')));
  // An unreadable date has to be ruled out first, since sorting cannot place NaN and might leave
  // it where it stands.
  expect(times).not.toContain(Number.NaN);
  expect(times.toSorted((a, b) => b - a)).toEqual(times);
});

test('what the lists of release notes use as keys is unique', () => {
  const expectUnique = (keys: readonly string[]): void => expect(keys).toEqual([...new Set(keys)]);
  expectUnique(updateAnnouncements.map(({ id }) => id));
  for (const { sections } of updateAnnouncements) {
    // Headings may come again in another announcement, and items in another section.
    expectUnique(sections.map(({ heading }) => heading));
    for (const { items } of sections) expectUnique(items);
  }
});
