/*
 * Sums up the update status as facts, with a note on what protects an installation. The available
 * version is listed only when the status names one, even if it equals the current version. An
 * empty blocking reason gives way to the general explanation.
 */
import { BadgeInfo } from 'lucide-react';
import type { AppUpdateStatus } from '../../../shared/records/app.ts';
import { SummaryFacts } from '../SummaryFacts.tsx';
import { describeUpdatePhase } from './describeUpdatePhase.ts';

interface UpdateSummaryProps {
  status: AppUpdateStatus | null;
  installBlockedReason: string;
}

export function UpdateSummary({ status, installBlockedReason }: UpdateSummaryProps) {
  return (
    <>
      <h2>
        <BadgeInfo size={16} aria-hidden />
        版本状态
      </h2>
      <SummaryFacts
        facts={{
          当前版本: status?.currentVersion ?? '读取中…',
          检查状态: describeUpdatePhase(status),
          ...(status?.availableVersion && { 可用版本: status.availableVersion }),
        }}
      />
      <hr />
      <h3>安装保护</h3>
      <p>{installBlockedReason || '执行中的生成任务会阻止立即安装；更新不会自动下载或静默安装。'}</p>
    </>
  );
}
