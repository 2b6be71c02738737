/*
 * Shows credit use in two linked parts, a panel by day and a filtered list of entries with pages.
 * The view with its filters belongs to the caller, and every change of the entries' filters goes
 * through `query`, which reports the new view and loads the matching page. Choosing a day in the
 * panel filters the list and, once it has loaded, scrolls to it. The two parts load and fail
 * separately.
 */
import { type ReactNode, useEffect, useRef } from 'react';
import { Button } from '../../ui/Button.tsx';
import { DateField } from '../../ui/DateField.tsx';
import { PartError } from '../../ui/PartError.tsx';
import { PartLoading } from '../../ui/PartLoading.tsx';
import { Segments } from '../../ui/Segments.tsx';
import { UsageAnalyticsPanel } from '../usage/UsageAnalyticsPanel.tsx';
import { describeUsageModel } from './describeUsageModel.ts';
import { changeLedger, type LedgerView, toLedgerQuery } from './ledgerView.ts';
import { PageSwitch } from './PageSwitch.tsx';
import type { PersonalCenterPageProps } from './PersonalCenterPageProps.ts';
import styles from './PointsLedger.module.css';
import { TransactionList } from './TransactionList.tsx';

interface PointsLedgerProps extends PersonalCenterPageProps {
  tabs: ReactNode;
  /**
   * Must come back changed after `onViewChange`, or the fields will show the former filters beside
   * newly loaded entries.
   */
  view: LedgerView;
  onViewChange: (view: LedgerView) => void;
}

/** Where the credits went: by day, and entry by entry. */
export function PointsLedger(props: PointsLedgerProps) {
  // `page` can be null. The list is then drawn, empty, only if nothing is loading and no error is
  // shown, so that no one takes a wait for an empty ledger. A page already there stays visible
  // during the next load.
  const { tabs, view, onViewChange, transactionPage: page, transactionPageLoading: isLoading } = props;
  // The change names only what differs; `changeLedger` works out the rest from the current view.
  const query = (change: Parameters<typeof changeLedger>[1]): void => {
    // Used for both calls below, because `view` stays the old one until the caller renders again.
    const next = changeLedger(view, change);
    onViewChange(next);
    props.onLoadTransactionPage(toLedgerQuery(next));
  };
  // Marks where the entries begin, as the target for scrolling.
  const entries = useRef<HTMLElement>(null);
  /** Before, there is not enough below to scroll so far. */
  const isWhole = props.usageAnalytics !== null && !isLoading;
  // Choosing a day starts a load, which makes `isWhole` false; its end makes it true again and
  // runs this. So the scroll waits for the new entries, and happens again after any later load
  // while a day is highlighted.
  useEffect(() => {
    // Whoever chooses a day above wants to see its entries below.
    if (isWhole && view.highlightedDate) entries.current?.scrollIntoView({ block: 'start' });
  }, [isWhole, view.highlightedDate]);
  return (
    <>
      <header className={styles.head}>{tabs}</header>
      <div className={styles.body}>
        <UsageAnalyticsPanel
          analytics={props.usageAnalytics}
          loading={props.usageAnalyticsLoading}
          error={props.usageAnalyticsError}
          rangeDays={view.rangeDays}
          selectedDate={view.highlightedDate}
          onRangeChange={(rangeDays) => {
            // The highlighted day may lie outside the new range, so it is cleared. The date filter
            // of the entries stays, which is why only the analytics are loaded and `query` is not
            // used.
            onViewChange({ ...view, rangeDays, highlightedDate: '' });
            props.onLoadUsageAnalytics(rangeDays);
          }}
          onSelectDate={(date) => query({ date, type: 'usage' })}
          onRetry={() => props.onLoadUsageAnalytics(view.rangeDays)}
          resolveModelLabel={describeUsageModel}
        />
        <section ref={entries} className={styles.ledger}>
          <h2>查看全部流水</h2>
          <p className="quiet">北京时间 · 支持按日期查看全部、充值积分或消耗积分，每页固定显示 20 条</p>
          <div className={styles.filters}>
            {/* Usable while entries load: they do with each digit that makes a date. */}
            <DateField aria-label="流水日期" value={view.date} onChange={(date) => query({ date })} />
            <Button aria-pressed={!view.date} disabled={isLoading || !view.date} onClick={() => query({ date: '' })}>
              全部日期
            </Button>
            <Segments
              label="流水类型"
              value={view.type}
              options={[
                { value: 'all', label: '全部' },
                { value: 'recharge', label: '充值积分' },
                { value: 'usage', label: '消耗积分' },
              ]}
              disabled={isLoading}
              onChange={(type) => query({ type })}
            />
          </div>
          {isLoading && <PartLoading text="正在加载流水…" />}
          {props.transactionPageError && (
            <PartError text={props.transactionPageError} onRetry={() => query({ page: view.page })} />
          )}
          {(page || !(isLoading || props.transactionPageError)) && <TransactionList transactions={page?.items ?? []} />}
        </section>
      </div>
      <PageSwitch
        total={`共 ${page?.total ?? 0} 条${page?.partial ? '（兼容数据可能不完整）' : ''}`}
        size="20 条/页"
        page={page?.page ?? view.page}
        pageCount={Math.max(1, page?.totalPages ?? 0)}
        disabled={isLoading}
        onChange={(next) => query({ page: next })}
      />
    </>
  );
}
