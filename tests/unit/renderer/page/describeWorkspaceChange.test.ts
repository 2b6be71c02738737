/*
 * Keeps a written workspace in a library held in memory, hands the library descriptions of changes
 * and compares the text it then holds with the parts of the new workspace joined. A change that
 * starts from a text the library does not hold has to be rejected.
 */
import { expect, test } from 'vitest';
import { describeWorkspaceChange } from '../../../../renderer/page/describeWorkspaceChange.ts';
import {
  parseGenerationWorkspace,
  writeGenerationWorkspace,
} from '../../../../renderer/page/generationWorkspaceText.ts';
import { openMemoryLibrary } from '../../main/library/testLibrary.ts';

/**
 * Becomes savedAt in milliseconds, so two calls of write with equal arguments still start from
 * different JSON.
 */
let saves = 0;
const write = (prompt: string, results: string[], video = '') =>
  writeGenerationWorkspace(
    parseGenerationWorkspace(
      JSON.stringify({
        version: 1,
        savedAt: new Date((saves += 1)).toISOString(),
        image: { prompt, sessionResults: results.map((resultId) => ({ resultId })) },
        video: { prompt: video },
      }),
      String,
    )!,
  );

test('the library makes each change of a workspace exactly, and refuses one that was made for another text', async () => {
  const database = await openMemoryLibrary();
  // The first result id is 8,000 UTF-16 units long but 22,000 bytes in UTF-8, so a position
  // counted in one measure is wrong in the other.
  const results = ['木桌上的杯子😀'.repeat(1000), '夜里的灯'];
  const stored = write('杯', results);
  await database.saveGenerationWorkspaceSnapshot('ann', stored.join(''));
  // 😀 and 😁 share their first UTF-16 unit and differ in the second, so a common start counted in
  // units can end inside a character.
  for (const next of [
    write('杯子😀', results),
    write('杯子😁', results),
    write('杯子😁', results, 'a椅子a'),
    write('杯子😁', results, 'a椅子a'),
    write('"\\', ['新的', ...results], 'a椅子a'),
    write('', results.slice(1), 'a椅子a'),
    write('', [], '椅'),
  ]) {
    const change = describeWorkspaceChange(stored, next);
    await database.changeGenerationWorkspaceSnapshot('ann', change);
    expect(database.getGenerationWorkspaceSnapshot('ann')).toBe(next.join(''));
  }
  // Neither of these two texts is stored, so the library must ask for a complete save instead of
  // patching.
  const late = describeWorkspaceChange(write('旧', results), write('更旧', results));
  await expect(database.changeGenerationWorkspaceSnapshot('ann', late)).rejects.toThrow('需要完整保存');

  const whole = write('杯子', results);
  await database.saveGenerationWorkspaceSnapshot('ann', whole.join(''));
  expect(database.getGenerationWorkspaceSnapshot('ann')).toBe(whole.join(''));
  await expect(
    database.changeGenerationWorkspaceSnapshot('ann', describeWorkspaceChange(stored, whole)),
  ).rejects.toThrow();
});
