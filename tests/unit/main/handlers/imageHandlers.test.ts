import { expect, test, vi } from 'vitest';
import { createImageHandlers, type ImageDependencies } from '../../../../main/handlers/imageHandlers.ts';

const select = (picked: string[], onPartialImport = vi.fn<ImageDependencies['onPartialImport']>()) => {
  const importImage = async (path: string) => {
    if (path.startsWith('broken')) throw new Error(`${path} 无法读取`);
    return { sourceImagePath: path };
  };
  const handlers = createImageHandlers({
    imageService: { importImage },
    onPartialImport,
    showOpenDialog: async () => picked,
  } as unknown as ImageDependencies);
  return handlers['image:select-many']({} as never);
};

test('pictures that cannot be read are left out and named, but never taken for a cancelled choice', async () => {
  const onPartialImport = vi.fn<ImageDependencies['onPartialImport']>();
  const images = await select(['a', 'broken', 'b'], onPartialImport);
  expect(images).toEqual([{ sourceImagePath: 'a' }, { sourceImagePath: 'b' }]);
  expect(onPartialImport.mock.calls).toEqual([[{ importedCount: 2, refusedPaths: ['broken'] }]]);
  expect(await select([])).toEqual([]);
  await expect(select(['broken-1', 'broken-2'])).rejects.toThrow('broken-1 无法读取');
});
