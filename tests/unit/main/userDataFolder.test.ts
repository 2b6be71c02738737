/*
 * Checks which folder getUserDataFolder picks: with true the override is ignored, while with false
 * it is trimmed and resolved to an absolute path, and a blank one counts as not set.
 */
import { resolve } from 'node:path';
import { expect, test } from 'vitest';
import { getUserDataFolder } from '../../../main/userDataFolder.ts';

test('the installed app finds the works of its users, whatever a developer has set', () => {
  expect(getUserDataFolder(true, '/elsewhere')).toMatch(/[\\/]Lensmora$/);
  expect(getUserDataFolder(false, ' .data/app ')).toBe(resolve('.data/app'));
  expect(getUserDataFolder(false, ' ')).not.toMatch(/Lensmora/);
});
