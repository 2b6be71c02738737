import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import type { StorageCleanupKind, StorageLocationKind, StorageStatus } from '../../../shared/records/library.ts';
import { createStore } from '../../utils/createStore.ts';
import { formatGigabytes, gigabyte } from '../formatBytes.ts';

type StorageAction = 'refresh' | `open-${StorageLocationKind}` | 'limit' | `cleanup-${StorageCleanupKind}`;

export interface StorageView {
  /** Null until it is read. */
  status: StorageStatus | null;
  /** What is being done. */
  busy: StorageAction | null;
  error: string;
  /** The limit of the cloud cache as it stands in its field, in gigabytes. */
  limitText: string;
}

export type StorageCare = ReturnType<typeof createStorageCare>;

/** What the app keeps on this computer, and what the settings can do about it. */
export function createStorageCare(bridge: LensmoraApi) {
  const store = createStore<StorageView>({ status: null, busy: null, error: '', limitText: '10' });
  let exportFolder: string | undefined;

  const adopt = (status: StorageStatus): void => {
    const limit = status.cloudCacheLimitBytes;
    const isNewLimit = limit !== store.get().status?.cloudCacheLimitBytes;
    store.set({ status, ...(isNewLimit && { limitText: formatGigabytes(limit) }) });
  };

  async function run(action: StorageAction, failure: string, work: () => Promise<StorageStatus | void>): Promise<void> {
    store.set({ busy: action, error: '' });
    try {
      const status = await work();
      if (status) adopt(status);
    } catch {
      store.set({ error: failure });
    }
    store.set(({ busy }) => ({ busy: busy === action ? null : busy }));
  }

  const refresh = (): Promise<void> =>
    run('refresh', '暂时无法读取存储状态，请稍后重试。', () => bridge.getStorageStatus(exportFolder));

  /** Empty for the folder that the app takes by itself. */
  function setExportFolder(folder: string): void {
    exportFolder = folder || undefined;
    void refresh();
  }

  const openLocation = (kind: StorageLocationKind): Promise<void> =>
    run(`open-${kind}`, '无法打开该目录，请确认目录仍然可用。', () =>
      kind === 'export' ? bridge.openStorageLocation(kind, exportFolder) : bridge.openStorageLocation(kind),
    );

  async function saveLimit(): Promise<void> {
    const gigabytes = Number(store.get().limitText);
    if (!(gigabytes >= 1 && gigabytes <= 100)) {
      return store.set({ error: '云缓存上限请输入 1–100 GB 之间的数值。' });
    }
    const bytes = Math.round(gigabytes * gigabyte);
    await run('limit', '缓存上限保存失败，请稍后重试。', () => bridge.setCloudCacheLimit(bytes, exportFolder));
  }

  const cleanUp = (kind: StorageCleanupKind): Promise<void> =>
    run(`cleanup-${kind}`, '整理未完成，现有项目和生成结果均未被修改。', async () => {
      const { status } = await bridge.cleanupStorage(kind, exportFolder);
      return status;
    });

  return {
    store,
    setExportFolder,
    refresh,
    openLocation,
    changeLimitText: (limitText: string) => store.set({ limitText }),
    saveLimit,
    cleanUp,
    /** Takes over a reset: what was typed as a limit goes too. */
    takeReset: (status: StorageStatus) => {
      adopt(status);
      store.set({ limitText: formatGigabytes(status.cloudCacheLimitBytes) });
    },
  };
}
