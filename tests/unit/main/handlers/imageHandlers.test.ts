import { expect, test } from 'vitest';
import { createImageHandlers, type ImageDependencies } from '../../../../main/handlers/imageHandlers.ts';

const select = (picked: string[]) => {
  const importImage = async (path: string) => {
    if (path.startsWith('broken')) throw new Error(`${path} 无法读取`);
    return { sourceImagePath: path };
  };
  const handlers = createImageHandlers({
    imageService: { importImage },
    showOpenDialog: async () => picked,
  } as unknown as ImageDependencies);
  return handlers['image:select-many']({} as never);
};

test('pictures that cannot be read are left out, but never taken for a cancelled choice', async () => {
  expect(await select(['a', 'broken', 'b'])).toEqual([{ sourceImagePath: 'a' }, { sourceImagePath: 'b' }]);
  expect(await select([])).toEqual([]);
  await expect(select(['broken-1', 'broken-2'])).rejects.toThrow('broken-1 无法读取');
});
