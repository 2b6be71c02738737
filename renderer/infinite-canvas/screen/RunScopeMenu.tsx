import { ArrowLeftToLine, ArrowRightFromLine, ChevronDown, Play, RefreshCw, Square } from 'lucide-react';
import { Button } from '../../ui/Button.tsx';
import { DisclosureMenu } from '../../ui/DisclosureMenu.tsx';
import { deriveRangePoints } from '../runs/runRanges.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import styles from './menus.module.css';

/** Runs the whole workflow in the main process, or a part of it in the page. */
export function RunScopeMenu() {
  const { runs } = useCanvas();
  const { isMeantToRun, isSwitching, busy, rangeRunActive, hasSelection } = useCanvasState((state) => ({
    isMeantToRun: state.runnerState?.intent === 'running',
    isSwitching: state.runTransitionActive,
    busy: state.busy,
    rangeRunActive: state.rangeRunActive,
    hasSelection: state.selectedNodeId !== null,
  }));
  const points = useCanvasState(deriveRangePoints);
  const entries = [
    {
      label: isMeantToRun ? '停止全部运行' : '全部运行',
      icon: isMeantToRun ? Square : Play,
      isBusy: isSwitching,
      disabled: busy || isSwitching || rangeRunActive,
      run: runs.runOrStopWorkflow,
    },
    {
      label: '从这里运行',
      points: points.from,
      icon: ArrowRightFromLine,
      disabled: !hasSelection || rangeRunActive,
      run: () => runs.runReachableNodes('from'),
    },
    {
      label: '运行到这里',
      points: points.to,
      icon: ArrowLeftToLine,
      disabled: !hasSelection || rangeRunActive,
      run: () => runs.runReachableNodes('to'),
    },
    {
      label: '仅运行变化节点',
      points: points.changed,
      icon: RefreshCw,
      disabled: rangeRunActive,
      run: runs.runChangedNodes,
    },
  ];
  return (
    <DisclosureMenu
      variant="tonal"
      align="end"
      summary={
        <>
          <Play size={16} aria-hidden />
          运行范围
          <ChevronDown size={14} aria-hidden />
        </>
      }
    >
      {entries.map(({ label, points: cost, run, ...entry }) => (
        <Button
          key={label}
          {...entry}
          title={cost ? `预计 ${cost}积分` : undefined}
          variant="plain"
          data-closes-menu
          className={styles.entry}
          onClick={() => void run()}
        >
          {label}
          {Boolean(cost) && <small aria-hidden>{cost}积分</small>}
        </Button>
      ))}
    </DisclosureMenu>
  );
}
