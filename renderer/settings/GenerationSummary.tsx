import { Gauge } from 'lucide-react';
import { formatCredits } from '../../shared/creditPricing.ts';
import { getAvailablePoints } from '../account/walletPoints.ts';
import { usePage, usePageState } from '../app-shell/usePage.ts';
import { Button } from '../ui/Button.tsx';
import { findImageModelFacts } from '../workspaces/deriveImageWorkspace.ts';
import { listStartupQualities } from './listStartupQualities.ts';
import styles from './SummaryFacts.module.css';

/** What the next start begins with. */
export function GenerationSummary() {
  const { store } = usePage();
  const facts = usePageState((state) => ({
    模型: findImageModelFacts(state, state.startupModel.providerId, state.startupModel.modelId).displayName,
    比例: state.preferences.generation.defaultAspectRatio,
    画质: listStartupQualities(state).label,
    张数: `${state.preferences.generation.defaultOutputCount} 张`,
    格式: state.exportFormat.toUpperCase(),
    可用积分: state.wallet ? formatCredits(getAvailablePoints(state.wallet)) : '读取中…',
  }));
  return (
    <>
      <h2>
        <Gauge size={16} aria-hidden />
        下次启动默认值
      </h2>
      <dl className={styles.facts}>
        {Object.entries(facts).map(([name, value]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd title={value}>{value}</dd>
          </div>
        ))}
      </dl>
      <Button size="small" onClick={() => store.set({ page: 'personal', personalCenterTab: 'overview' })}>
        查看详情
      </Button>
    </>
  );
}
