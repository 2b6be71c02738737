/*
 * Sums up the cache sizes beside a bar for the share of the cloud limit in use. It only reads the
 * status it is given, and shows a reading note for each figure and no bar while that is null.
 */
import { HardDrive } from 'lucide-react';
import type { StorageStatus } from '../../../shared/records/library.ts';
import { Progress } from '../../ui/Progress.tsx';
import { formatBytes } from '../formatBytes.ts';
import { SummaryFacts } from '../SummaryFacts.tsx';
import styles from './StorageSummary.module.css';

export function StorageSummary({ status }: { status: StorageStatus | null }) {
  // The parameter lists just the fields that hold bytes, so no other field of the status can reach
  // formatBytes.
  const show = (name: 'localRatioCacheBytes' | 'cloudCacheBytes' | 'cloudCacheLimitBytes'): string =>
    status ? formatBytes(status[name]) : '读取中…';
  return (
    <>
      <h2>
        <HardDrive size={16} aria-hidden />
        缓存状态
      </h2>
      <SummaryFacts
        facts={{
          比例适配临时文件: show('localRatioCacheBytes'),
          云缓存: show('cloudCacheBytes'),
          账户上限: show('cloudCacheLimitBytes'),
        }}
      />
      {status && <Progress label="云缓存占用" value={shareInUse(status)} className={styles.bar} />}
      <p>云缓存按账户隔离，并按最近使用顺序自动整理。</p>
    </>
  );
}

/**
 * A share from 0 to 1 for the bar: 4 GB of 10 GB gives 0.4, and 12 GB of 10 GB is held at 1. A
 * limit of zero gives 0 rather than a division by zero.
 */
const shareInUse = ({ cloudCacheBytes, cloudCacheLimitBytes }: StorageStatus): number =>
  cloudCacheLimitBytes > 0 ? Math.min(1, cloudCacheBytes / cloudCacheLimitBytes) : 0;
