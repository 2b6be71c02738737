/*
 * Offers four ways to run the workflow, each as an entry of one menu. The entries are built anew
 * from the canvas state with each render, which decides their label, icon and whether they are
 * disabled; a click calls the entry's `run`, which hands over to the `runs` helper. Entries with a
 * `range` also show an estimate of their cost.
 */
import { ArrowLeftToLine, ArrowRightFromLine, ChevronDown, Play, RefreshCw, Square } from 'lucide-react';
import { formatCredits } from '../../../shared/creditPricing.ts';
import { Button, type ButtonProps } from '../../ui/Button.tsx';
import { DisclosureMenu } from '../../ui/DisclosureMenu.tsx';
import { estimateRangePoints, type RunRange } from '../runs/createRangeRuns.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import styles from './menus.module.css';

/**
 * The fields taken from `ButtonProps` are spread onto the button as they are; the others are
 * picked out first, as the button has no use for them.
 */
interface RunEntry extends Pick<ButtonProps, 'icon' | 'isBusy' | 'disabled'> {
  /**
   * Also the key of the button, so no two entries may have the same label at once.
   */
  label: string;
  /** What the page runs; the whole workflow asks for itself. */
  range?: RunRange;
  run: () => Promise<void>;
}

/** Runs the whole workflow in the main process, or a part of it in the page. */
export function RunScopeMenu() {
  const { runs } = useCanvas();
  // `isMeantToRun` follows the intent of the runner, not whether a node is at work right now. It
  // turns the first entry from start to stop.
  const { isMeantToRun, isSwitching, busy, rangeRunActive, hasSelection } = useCanvasState((state) => ({
    isMeantToRun: state.runnerState?.intent === 'running',
    isSwitching: state.runTransitionActive,
    busy: state.busy,
    rangeRunActive: state.rangeRunActive,
    hasSelection: state.selectedNodeId !== null,
  }));
  // The first entry is blocked while a range runs, so the menu can't start the whole workflow on
  // top of it. Running from or to a node needs a selected node; running what has changed doesn't,
  // as it starts from no particular node.
  const entries: RunEntry[] = [
    {
      label: isMeantToRun ? '停止全部运行' : '全部运行',
      icon: isMeantToRun ? Square : Play,
      isBusy: isSwitching,
      disabled: busy || isSwitching || rangeRunActive,
      run: runs.runOrStopWorkflow,
    },
    {
      label: '从这里运行',
      range: 'from',
      icon: ArrowRightFromLine,
      disabled: !hasSelection || rangeRunActive,
      run: () => runs.runReachableNodes('from'),
    },
    {
      label: '运行到这里',
      range: 'to',
      icon: ArrowLeftToLine,
      disabled: !hasSelection || rangeRunActive,
      run: () => runs.runReachableNodes('to'),
    },
    {
      label: '仅运行变化节点',
      range: 'changed',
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
      {entries.map(({ label, range, run, ...entry }) => (
        <Button
          key={label}
          {...entry}
          aria-describedby={range && `run-cost-${range}`}
          variant="plain"
          data-closes-menu
          className={styles.entry}
          onClick={() => void run()}
        >
          {label}
          {range && <RangeCost range={range} />}
        </Button>
      ))}
    </DisclosureMenu>
  );
}

/** Beside the name of the entry, not part of it. */
function RangeCost({ range }: { range: RunRange }) {
  // With an estimate of 0 the text is empty, but the element stays: the button's
  // `aria-describedby` points to its id, for instance `run-cost-from`. `aria-hidden` keeps the
  // cost out of the button's name, while the reference can still read it out as a description.
  const points = useCanvasState((state) => estimateRangePoints(state, range));
  return (
    <small id={`run-cost-${range}`} aria-hidden>
      {points ? formatCredits(points) : ''}
    </small>
  );
}
