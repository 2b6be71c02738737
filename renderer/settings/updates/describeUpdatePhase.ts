/*
 * Turns an update status into a short label, with the rounded percentage during a download.
 */
import type { AppUpdatePhase, AppUpdateStatus } from '../../../shared/records/app.ts';

/**
 * Leaving out only `downloading` makes the compiler demand a label for each new phase.
 */
const phaseLabels: Record<Exclude<AppUpdatePhase, 'downloading'>, string> = {
  idle: '尚未检查',
  unsupported: '需手动更新',
  checking: '正在检查',
  available: '发现新版本',
  'not-available': '已是最新',
  downloaded: '等待安装',
  error: '检查失败',
};

/** Where the app's renewal stands, in a few words. */
export function describeUpdatePhase(status: AppUpdateStatus | null): string {
  if (!status) return '读取中…';
  const { phase, percent = 0 } = status;
  return phase === 'downloading' ? `下载 ${Math.round(percent)}%` : phaseLabels[phase];
}
