/*
 * Summarises the defaults for the next start and the wallet balance, with a button to the wallet
 * details; it changes no setting itself.
 */
import { Gauge } from 'lucide-react';
import { unknownBalance } from '../page/walletPoints.ts';
import { Button } from '../ui/Button.tsx';
import type { SettingsPageProps } from './SettingsPageProps.ts';
import { SummaryFacts } from './SummaryFacts.tsx';

/** What the next start begins with. */
export function GenerationSummary(props: SettingsPageProps) {
  // A null balance means unknown and is not shown as zero. Otherwise it is rounded down and kept
  // from going below zero: 1234.9 reads 1,234 and -3 reads 0.
  const { preferences, modelOptions, selectedModelValue, walletBalancePoints: points } = props;
  const { defaultAspectRatio, defaultOutputCount } = preferences.generation;
  // Without a match, the summary names the model of the current workspace instead.
  const model = modelOptions.find(({ value }) => value === selectedModelValue);
  return (
    <>
      <h2>
        <Gauge size={16} aria-hidden />
        下次启动默认值
      </h2>
      <SummaryFacts
        facts={{
          模型: model?.label ?? '当前工作区模型',
          比例: defaultAspectRatio,
          画质: props.selectedQualityLabel,
          张数: `${defaultOutputCount} 张`,
          格式: props.exportFormat.toUpperCase(),
        }}
      />
      <hr />
      <SummaryFacts
        facts={{
          可用积分:
            points === null ? unknownBalance : `${Math.max(0, Math.floor(points)).toLocaleString('zh-CN')} 积分`,
        }}
      />
      <Button size="small" onClick={props.onOpenWalletDetails}>
        查看详情
      </Button>
    </>
  );
}
