/*
 * Tests the storage care logic without any interface, through its store and the calls it makes on
 * a scripted bridge. Each test starts from a loaded status with an empty call record, so the calls
 * it sees are its own.
 */
import { expect, test } from 'vitest';
import { createStorageCare } from '../../../renderer/settings/storage/createStorageCare.ts';
import type { StorageStatus } from '../../../shared/records/library.ts';
import { createScriptedBridge } from '../../doubles/createScriptedBridge.ts';

const gigabyte = 1024 ** 3;
const status: StorageStatus = {
  appDataPath: '/data',
  exportPath: '/exports',
  localRatioCacheBytes: 1536,
  cloudCacheBytes: 5 * gigabyte,
  cloudCacheLimitBytes: 10 * gigabyte,
};

/**
 * The given script is spread last and can replace the status too. The record is emptied in place
 * because the bridge goes on writing to this same array.
 */
async function openCare(script: Parameters<typeof createScriptedBridge>[0] = {}) {
  const { api, calls } = createScriptedBridge({ getStorageStatus: async () => status, ...script });
  const care = createStorageCare(api);
  await care.refresh();
  calls.length = 0;
  return { care, calls };
}

// The cases lie on both sides of 1 to 100, next to text that is empty or no number.
test.for(['', '0', '0.9', '101', 'zehn'])('a cache limit of "%s" is refused before anything is sent', async (text) => {
  const { care, calls } = await openCare();
  care.changeLimitText(text);
  await care.saveLimit();
  expect(care.store.get().error).toBe('云缓存上限请输入 1–100 GB 之间的数值。');
  expect(calls).toEqual([]);
});

test('a new cache limit is sent in bytes, and a refresh leaves what is being typed', async () => {
  const { care, calls } = await openCare({
    setCloudCacheLimit: async (bytes) => ({ ...status, cloudCacheLimitBytes: bytes }),
  });
  expect(care.store.get().limitText).toBe('10');
  care.changeLimitText('1.5');
  await care.refresh();
  expect(care.store.get().limitText).toBe('1.5');
  await care.saveLimit();
  // 1.5 GB is 1.5 × 1024³ = 1,610,612,736 bytes.
  expect(calls.at(-1)).toEqual(['setCloudCacheLimit', 1.5 * gigabyte, undefined]);
  expect(care.store.get().status?.cloudCacheLimitBytes).toBe(1.5 * gigabyte);
});

test('a cleanup that fails says so and keeps the figures', async () => {
  const { care } = await openCare({ cleanupStorage: () => Promise.reject(new Error('disk')) });
  // Not awaited yet, so the busy state can be seen while the cleanup runs.
  const cleanup = care.cleanUp('local-ratio');
  expect(care.store.get().busy).toBe('cleanup-local-ratio');
  // The failure ends up in the store; the promise itself resolves.
  await cleanup;
  expect(care.store.get()).toMatchObject({
    status,
    busy: null,
    error: '整理未完成，现有项目和生成结果均未被修改。',
  });
});
