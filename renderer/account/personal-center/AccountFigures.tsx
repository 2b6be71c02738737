import type { ReactNode } from 'react';
import { formatCredits } from '../../../shared/creditPricing.ts';
import { uiTexts } from '../../app-shell/uiTexts.ts';
import { usePageState } from '../../app-shell/usePage.ts';
import { isVideoJob } from '../../workspaces/jobRecords.ts';
import { AvailablePointsValue } from '../AvailablePointsValue.tsx';
import { WalletRefundNotice } from '../WalletRefundNotice.tsx';
import styles from './AccountFigures.module.css';
import { countTrashedWorks } from './RecycleBinList.tsx';

export function AccountFigures({ onShowToday }: { onShowToday: (usageDate: string) => void }) {
  const wallet = usePageState((state) => state.wallet);
  const transactionCount = usePageState((state) => state.transactions.length);
  const trashedCount = usePageState((state) => countTrashedWorks(state.trashedJobs));
  const { jobCount, videoJobCount, imageCount } = usePageState(({ historyJobs }) => ({
    jobCount: historyJobs.length,
    videoJobCount: historyJobs.filter(isVideoJob).length,
    imageCount: historyJobs.reduce((sum, job) => sum + (isVideoJob(job) ? 0 : job.results.length), 0),
  }));
  const reserved = wallet?.reservedCents ?? 0;
  const { todayUsedPoints, todayUsageCount, usageDate } = wallet ?? {};
  return (
    <section aria-label="账户数据概览" className={styles.figures}>
      <div>
        <span>{uiTexts.walletBalance}</span>
        <AvailablePointsValue wallet={wallet} />
        <small>
          {uiTexts.walletUsed} {formatCredits(wallet?.usedCents ?? 0)}
          {reserved > 0 && ` · 已预留 ${formatCredits(reserved)}`}
        </small>
        <WalletRefundNotice wallet={wallet} />
      </div>
      <button type="button" title="查看今天的积分消费记录" onClick={() => onShowToday(usageDate ?? '')}>
        <span>今日消耗</span>
        <Figure text={typeof todayUsedPoints === 'number' ? formatCredits(todayUsedPoints) : '待服务端同步'} />
        <small>
          {typeof todayUsageCount === 'number' ? `${todayUsageCount} 笔` : '旧服务端暂未提供'}
          {usageDate && ` · ${usageDate}`}
        </small>
      </button>
      <div>
        <span>累计充值</span>
        <Figure text={formatCredits(wallet?.totalRechargedCents ?? 0)} />
        <small>
          {uiTexts.rechargeDetails} {transactionCount}
        </small>
      </div>
      <div>
        <span>{uiTexts.allHistory}</span>
        <Figure text={jobCount.toLocaleString('zh-CN')} />
        <small>
          {jobCount - videoJobCount} 图片生成 / {videoJobCount} 视频生成
        </small>
      </div>
      <div>
        <span>{uiTexts.generatedImages}</span>
        <Figure text={imageCount.toLocaleString('zh-CN')} />
        <small>
          {uiTexts.recycleBin} {trashedCount}
        </small>
      </div>
    </section>
  );
}

/** The unit stands small beside its number. */
function Figure({ text }: { text: string }): ReactNode {
  const [figure, unit] = text.split(/(?=积分)/);
  return (
    <strong>
      {figure}
      {unit && <span className={styles.unit}>{unit}</span>}
    </strong>
  );
}
