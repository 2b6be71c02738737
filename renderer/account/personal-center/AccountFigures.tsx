/*
 * Sums up the account in five figures: balance, today's use, top-ups, works and images. All is
 * computed from props at each render and no state is kept. Today's figure is also a button that
 * hands its date to the caller, which can then show the matching entries.
 */
import { formatCredits } from '../../../shared/creditPricing.ts';
import { formatBalance } from '../../page/walletPoints.ts';
import { classNames } from '../../ui/classNames.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { isVideoJob } from '../../works/jobRecords.ts';
import { AvailablePointsValue } from '../AvailablePointsValue.tsx';
import { Figure } from '../Figure.tsx';
import { WalletRefundNotice } from '../WalletRefundNotice.tsx';
import styles from './AccountFigures.module.css';
import type { PersonalCenterPageProps } from './PersonalCenterPageProps.ts';
import { countTrashedWorks } from './RecycleBinList.tsx';

type ShownData = 'wallet' | 'transactions' | 'jobs' | 'isReadingJobs' | 'trashedJobs';
type AccountFiguresProps = Pick<PersonalCenterPageProps, ShownData> & {
  /**
   * Gets an empty string when the wallet names no day.
   */
  onShowToday: (usageDate: string) => void;
};

export function AccountFigures(props: AccountFiguresProps) {
  const { wallet, transactions, jobs, isReadingJobs, trashedJobs, onShowToday } = props;
  const videoJobCount = jobs.filter(isVideoJob).length;
  // Counts the pictures, not the jobs. Two image jobs with 4 and 1 results and one video job make
  // 5 images, but 3 works.
  const imageCount = jobs.reduce((sum, job) => sum + (isVideoJob(job) ? 0 : job.results.length), 0);
  // While the history is being read the list may be incomplete, so a text stands in place of a
  // number that would be too low.
  const countWorks = (count: number): string => (isReadingJobs ? '读取中…' : count.toLocaleString('zh-CN'));
  // Zero, whether given or assumed, hides the reserved part of the line.
  const reserved = wallet?.reservedCents ?? 0;
  // The empty object lets a null wallet be taken apart. The values are then undefined, and the
  // `typeof` checks below tell that from a real 0, which is shown as a number.
  const { todayUsedPoints, todayUsageCount, usageDate } = wallet ?? {};
  return (
    <section aria-label="账户数据概览" className={classNames('surface', styles.figures)}>
      <div>
        <small>{uiTexts.walletBalance}</small>
        <AvailablePointsValue wallet={wallet} />
        <WalletRefundNotice wallet={wallet} />
        {wallet && (
          <small>
            {uiTexts.walletUsed} {formatCredits(wallet.usedCents ?? 0)}
            {reserved > 0 && ` · 已预留 ${formatCredits(reserved)}`}
          </small>
        )}
      </div>
      <button type="button" title="查看今天的积分消费记录" onClick={() => onShowToday(usageDate ?? '')}>
        <small>今日消耗</small>
        <Figure text={typeof todayUsedPoints === 'number' ? formatCredits(todayUsedPoints) : '待服务端同步'} />
        <small>
          {typeof todayUsageCount === 'number' ? `${todayUsageCount} 笔` : '旧服务端暂未提供'}
          {usageDate && ` · ${usageDate}`}
        </small>
      </button>
      <div>
        <small>累计充值</small>
        <Figure text={formatBalance(wallet && (wallet.totalRechargedCents ?? 0))} />
        <small>
          {uiTexts.rechargeDetails} {transactions.length}
        </small>
      </div>
      <div>
        <small>{uiTexts.allHistory}</small>
        <Figure text={countWorks(jobs.length)} />
        <small>
          {isReadingJobs ? '\u00a0' : `${jobs.length - videoJobCount} 图片生成 / ${videoJobCount} 视频生成`}
        </small>
      </div>
      <div>
        <small>{uiTexts.generatedImages}</small>
        <Figure text={countWorks(imageCount)} />
        <small>
          {uiTexts.recycleBin} {countTrashedWorks(trashedJobs)}
        </small>
      </div>
    </section>
  );
}
