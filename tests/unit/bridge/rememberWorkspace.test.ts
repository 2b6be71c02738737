/*
 * Saves workspace texts through the bridge's memory into a real library and measures how much
 * travels for each. After a save that went through, the next text of the same user should cost
 * little; after a change of user, a failure or a write from elsewhere, the whole text has to go
 * again. Each step builds on the text saved before it, so their order matters.
 */
import { expect, test } from 'vitest';
import { createLensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import { rememberWorkspace } from '../../../bridge/rememberWorkspace.ts';
import { createAccountHandlers } from '../../../main/handlers/accountHandlers.ts';
import { openMemoryLibrary } from '../main/library/testLibrary.ts';

test('the library holds each saved workspace exactly, while only what has changed travels', async () => {
  const database = await openMemoryLibrary();
  const handlers = createAccountHandlers({ database } as never);
  let sent = 0;
  let isOffline = false;
  const api = createLensmoraApi(
    rememberWorkspace({
      platform: 'linux',
      async invoke(_channel, userId, content) {
        // The length is added before the offline error, so a failed attempt is counted as well.
        sent += JSON.stringify(content).length;
        if (isOffline) throw new Error('offline');
        await handlers['workspace:save-generation']({ userId } as never, userId as never, content as never);
      },
      on: () => () => {},
      getPathForFile: () => '',
    }),
  );
  let saves = 0;
  // Eight UTF-16 units, the emoji being two of them, repeated 10,000 times give 80,000, far above
  // the limit of 1000 for a change.
  const results = '木桌上的杯子😀'.repeat(10_000);
  // `savedAt` stands before the long text and `video` after it. When both change, one span from
  // the first difference to the last would hold all 80,000 units.
  const write = (prompt: string, video = '', kept = results) =>
    JSON.stringify({ version: 1, savedAt: new Date((saves += 1)).toISOString(), image: { prompt, kept }, video });
  const save = async (text: string, userId = 'ann') => {
    sent = 0;
    await api.saveGenerationWorkspaceSnapshot(userId, text);
    expect(database.getGenerationWorkspaceSnapshot(userId) === text).toBe(true); // a difference would fill the screen
    return sent;
  };

  expect(await save(write('杯'))).toBeGreaterThan(results.length);
  const texts = [
    write('杯子'),
    write('杯子😀'),
    write('杯子😁'), // shares its first half with the one before
    write('杯子🐀'), // and this its second half with the first
    write('杯子😀😀'),
    write('杯子😀'),
    write('杯子😀', 'aa'),
    write('杯子😀', 'a椅子a'),
    write('杯子😀', 'a椅子a'),
    write('"\\', 'a椅子a'),
  ];
  for (const text of texts) expect(await save(text)).toBeLessThan(1000);

  expect(await save(write('本'), 'ben')).toBeGreaterThan(results.length);
  // Ann's earlier text is no longer a base once ben has saved.
  expect(await save(write('安娜'))).toBeGreaterThan(results.length);
  isOffline = true;
  await expect(save(write('没有保存'))).rejects.toThrow('失败');
  isOffline = false;
  // After the failed save the text goes whole again.
  expect(await save(write('又保存了'))).toBeGreaterThan(results.length);
  await database.saveGenerationWorkspaceSnapshot('ann', write('别处')); // a change of another text is refused
  expect(await save(write('这里'))).toBeGreaterThan(results.length);
  // Cutting off the first four units shifts everything behind them, yet this must still count as a
  // small change.
  expect(await save(write('这里', '', results.slice(4)))).toBeLessThan(1000);
});
