/*
 * Checks that a page which remembers another data folder than the current one rewrites the paths
 * in its stored prompt history as well as the remembered folder itself.
 */
import { expect, test, vi } from 'vitest';
import { openTestPage } from '../../doubles/openTestPage.ts';

test('what the page keeps follows the data folder to its new place', async () => {
  const write = (folder: string): string => JSON.stringify([{ productImagePath: `${folder}/source-images/cup.png` }]);
  const storage = { 'lensmora.userDataPath': '/old/data', 'lensmora.prompt-history.v1': write('/old/data') };
  openTestPage({}, storage);
  await vi.waitUntil(() => localStorage.getItem('lensmora.userDataPath') === '/data');
  expect(localStorage.getItem('lensmora.prompt-history.v1')).toBe(write('/data'));
});
