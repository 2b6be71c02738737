import { Activity, useState } from 'react';
import { uiTexts } from '../../app-shell/uiTexts.ts';
import { usePage, usePageState } from '../../app-shell/usePage.ts';
import { Tabs } from '../../ui/Tabs.tsx';
import { RechargeWorkspace } from '../recharge/RechargeWorkspace.tsx';
import { AccountFigures } from './AccountFigures.tsx';
import styles from './PersonalCenterPage.module.css';
import { PointsLedger } from './PointsLedger.tsx';
import { countTrashedWorks, RecycleBinList } from './RecycleBinList.tsx';
import { changeLedger, startLedger, toLedgerQuery } from './ledgerView.ts';
import { WorksView } from './WorksView.tsx';

/** The account's figures, its works and its ledger; the top-up; the recycle bin. */
export function PersonalCenterPage() {
  const { store } = usePage();
  const tab = usePageState((state) => state.personalCenterTab);
  const trashedCount = usePageState((state) => countTrashedWorks(state.trashedJobs));
  const openTab = (personalCenterTab: string): void => store.set({ personalCenterTab });
  return (
    <div className={styles.page}>
      <nav aria-label={uiTexts.personalCenter}>
        <Tabs
          label={uiTexts.personalCenter}
          value={tab}
          tabs={[
            { id: 'overview', label: uiTexts.accountOverview },
            { id: 'recharge', label: uiTexts.billingPage },
            { id: 'trash', label: `${uiTexts.recycleBin} ${trashedCount}` },
          ]}
          onChange={openTab}
        />
      </nav>
      {/* Filters and selection stay while another tab is looked at. */}
      <Activity mode={tab === 'overview' ? 'visible' : 'hidden'}>
        <Overview />
      </Activity>
      {tab === 'recharge' && <RechargeWorkspace />}
      {tab === 'trash' && <RecycleBinList />}
    </div>
  );
}

function Overview() {
  const { status } = usePage();
  const [view, setView] = useState<'works' | 'transactions'>('works');
  const [ledger, setLedger] = useState(startLedger);
  const openLedger = (filter: { date: string; type: 'all' | 'usage' }): void => {
    const next = changeLedger(ledger, filter);
    setLedger(next);
    setView('transactions');
    void status.loadUsageAnalytics(next.rangeDays);
    void status.loadTransactionPage(toLedgerQuery(next));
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
      <AccountFigures onShowToday={(date) => openLedger({ date, type: 'usage' })} />
      <section className={styles.card}>
        <Activity mode={view === 'works' ? 'visible' : 'hidden'}>
          <WorksView tabs={tabs} />
        </Activity>
        {view === 'transactions' && <PointsLedger tabs={tabs} view={ledger} onViewChange={setLedger} />}
      </section>
    </>
  );
}
