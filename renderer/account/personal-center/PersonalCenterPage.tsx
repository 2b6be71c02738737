/*
 * Lays out the personal centre's three tabs and, within the overview, switches between works and
 * ledger. The active tab belongs to the caller, while the ledger's view, the works' view and the
 * choice between them live here, above the panels that are unmounted on a switch. Every way into
 * the ledger goes through `showLedger`, so that showing it and loading its data happen together.
 */
import { useState } from 'react';
import type { PersonalCenterTab } from '../../page/AppState.ts';
import { classNames } from '../../ui/classNames.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { easeOut, entrance } from '../../ui/entrance.ts';
import { Tabs } from '../../ui/Tabs.tsx';
import { RechargeWorkspace } from '../recharge/RechargeWorkspace.tsx';
import { AccountFigures } from './AccountFigures.tsx';
import styles from './PersonalCenterPage.module.css';
import type { PersonalCenterPageProps } from './PersonalCenterPageProps.ts';
import { PointsLedger } from './PointsLedger.tsx';
import { countTrashedWorks, RecycleBinList } from './RecycleBinList.tsx';
import { changeLedger, type LedgerView, startLedger, toLedgerQuery } from './ledgerView.ts';
import { useWorksView } from './useWorksView.ts';
import { WorksView } from './WorksView.tsx';

/**
 * Made once, outside the component, because React detaches and reattaches a ref callback whose
 * identity changes. The panel is keyed by the tab, so a new element gets the fade at each switch
 * of tab and at no other render.
 */
const fadeIn = entrance({ opacity: 0 }, { duration: 200, easing: easeOut.quartic });

/** The account's figures, its works and its ledger; the top-up; the recycle bin. */
export function PersonalCenterPage(props: PersonalCenterPageProps) {
  const { activeTab } = props;
  // Filters and selection stay while something else is looked at.
  const works = useWorksView(props.jobs);
  // Kept here because PointsLedger is unmounted whenever the works or another tab are shown.
  const [ledger, setLedger] = useState(startLedger);
  const [content, setContent] = useState<'works' | 'transactions'>('works');
  // Takes the view as an argument, since `ledger` keeps its old value until the next render and
  // the queries would otherwise ask for the former filter.
  const showLedger = (view: LedgerView): void => {
    setLedger(view);
    setContent('transactions');
    props.onLoadUsageAnalytics(view.rangeDays);
    props.onLoadTransactionPage(toLedgerQuery(view));
  };
  // Changes just the date and the type asked for. Today's figure passes its day with 'usage'; the
  // content tab passes an empty date with 'all' and so clears both filters.
  const openLedger = (filter: { date: string; type: 'all' | 'usage' }): void =>
    showLedger(changeLedger(ledger, filter));
  // `activeTab` is still the tab being left, even after the caller has been told. Entries are
  // loaded again only on the way from the top-up to an overview that shows the ledger, with its
  // filters as they were.
  const changeTab = (tab: PersonalCenterTab): void => {
    props.onTabChange(tab);
    // Whoever has paid meanwhile looks for it there.
    if (activeTab === 'recharge' && tab === 'overview' && content === 'transactions') showLedger(ledger);
  };
  // Built here but drawn inside whichever content is shown, so both have the same switch in their
  // heads.
  const contentTabs = (
    <Tabs
      label="内容"
      value={content}
      tabs={[
        { id: 'works', label: '作品' },
        { id: 'transactions', label: '积分流水' },
      ]}
      onChange={(next) => (next === 'works' ? setContent('works') : openLedger({ date: '', type: 'all' }))}
    />
  );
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
          { id: 'trash', label: `${uiTexts.recycleBin} ${countTrashedWorks(props.trashedJobs)}` },
        ]}
        onChange={changeTab}
      />
      <div key={activeTab} ref={fadeIn} className={styles.panel}>
        {activeTab === 'overview' && (
          <>
            <AccountFigures {...props} onShowToday={(date) => openLedger({ date, type: 'usage' })} />
            <section className={classNames('surface', styles.card)}>
              {content === 'works' ? (
                <WorksView {...props} tabs={contentTabs} view={works} />
              ) : (
                <PointsLedger {...props} tabs={contentTabs} view={ledger} onViewChange={setLedger} />
              )}
            </section>
          </>
        )}
        {activeTab === 'recharge' && <RechargeWorkspace {...props} />}
        {activeTab === 'trash' && <RecycleBinList {...props} />}
      </div>
    </div>
  );
}
