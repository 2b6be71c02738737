import { Activity, useState } from 'react';
import { uiTexts } from '../../ui/uiTexts.ts';
import { easeOut, entrance } from '../../ui/entrance.ts';
import { Tabs } from '../../ui/Tabs.tsx';
import { RechargeWorkspace } from '../recharge/RechargeWorkspace.tsx';
import { AccountFigures } from './AccountFigures.tsx';
import styles from './PersonalCenterPage.module.css';
import type { PersonalCenterPageProps } from './PersonalCenterPageProps.ts';
import { PointsLedger } from './PointsLedger.tsx';
import { countTrashedWorks, RecycleBinList } from './RecycleBinList.tsx';
import { changeLedger, startLedger, toLedgerQuery } from './ledgerView.ts';
import { WorksView } from './WorksView.tsx';

const fadeIn = entrance({ opacity: 0 }, { duration: 200, easing: easeOut.quartic });

/** The account's figures, its works and its ledger; the top-up; the recycle bin. */
export function PersonalCenterPage(props: PersonalCenterPageProps) {
  const { activeTab, trashedJobs, onTabChange } = props;
  return (
    <div className={styles.page}>
      <Tabs
        isNavigation
        label={uiTexts.personalCenter}
        className={styles.tabs}
        value={activeTab}
        tabs={[
          { id: 'overview', label: uiTexts.accountOverview },
          { id: 'recharge', label: uiTexts.billingPage },
          { id: 'trash', label: `${uiTexts.recycleBin} ${countTrashedWorks(trashedJobs)}` },
        ]}
        onChange={onTabChange}
      />
      {/* Filters and selection stay while another tab is looked at. */}
      <Activity mode={activeTab === 'overview' ? 'visible' : 'hidden'}>
        <div ref={fadeIn} className={styles.panel}>
          <Overview {...props} />
        </div>
      </Activity>
      {activeTab !== 'overview' && (
        <div key={activeTab} ref={fadeIn} className={styles.panel}>
          {activeTab === 'recharge' ? (
            <RechargeWorkspace wallet={props.wallet} onRecharged={props.onRecharged} />
          ) : (
            <RecycleBinList
              trashedJobs={trashedJobs}
              onRestore={props.onRestore}
              onDeleteForever={props.onDeleteForever}
              onRestoreImage={props.onRestoreImage}
              onDeleteImageForever={props.onDeleteImageForever}
            />
          )}
        </div>
      )}
    </div>
  );
}

function Overview(props: PersonalCenterPageProps) {
  const [view, setView] = useState<'works' | 'transactions'>('works');
  const [ledger, setLedger] = useState(startLedger);
  const openLedger = (filter: { date: string; type: 'all' | 'usage' }): void => {
    const next = changeLedger(ledger, filter);
    setLedger(next);
    setView('transactions');
    props.onLoadUsageAnalytics(next.rangeDays);
    props.onLoadTransactionPage(toLedgerQuery(next));
  };
  const tabs = (
    <Tabs
      label="内容"
      value={view}
      tabs={[
        { id: 'works', label: '作品' },
        { id: 'transactions', label: '积分流水' },
      ]}
      onChange={(next) => (next === 'works' ? setView('works') : openLedger({ date: '', type: 'all' }))}
    />
  );
  return (
    <>
      <AccountFigures {...props} onShowToday={(date) => openLedger({ date, type: 'usage' })} />
      <section className={styles.card}>
        <Activity mode={view === 'works' ? 'visible' : 'hidden'}>
          <WorksView {...props} tabs={view === 'works' && tabs} />
        </Activity>
        {view === 'transactions' && <PointsLedger {...props} tabs={tabs} view={ledger} onViewChange={setLedger} />}
      </section>
    </>
  );
}
