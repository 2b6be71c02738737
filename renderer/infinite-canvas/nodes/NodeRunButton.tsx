import { type LucideIcon, Play, Square } from 'lucide-react';
import { Button } from '../../ui/Button.tsx';
import type { NodeRunButtonState } from '../runs/localNodeRuns.ts';
import styles from './NodeRunButton.module.css';

const looks: Readonly<Record<NodeRunButtonState, { label: string; icon?: LucideIcon }>> = {
  run: { label: '运行', icon: Play },
  cancel: { label: '取消', icon: Square },
  canceling: { label: '取消中' },
  running: { label: '工作流运行中' },
};

/** Orders what the node makes, or calls the order off. */
export function NodeRunButton({ state, onClick }: { state: NodeRunButtonState; onClick: () => void }) {
  const { label, icon } = looks[state];
  return (
    <Button
      data-card-action
      data-state={state}
      icon={icon}
      isBusy={!icon}
      disabled={!icon}
      className={styles.button}
      onClick={onClick}
    >
      {label}
    </Button>
  );
}
