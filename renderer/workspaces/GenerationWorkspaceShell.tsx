/*
 * Lays out a generation page as an editor above a results pane, with one divider between the
 * source and config columns and another above the results. The layout is controlled: the shell
 * clamps the layout it is given, shows it, and reports changes through onLayoutChange, so a
 * divider moves only once the parent passes the new value back. A drag derives its value from the
 * pointer and the board's current rectangle, while an arrow key steps from the value on screen;
 * both clamp before they report. Only the measured board size and the dragging flag are state
 * here.
 */
import {
  type CSSProperties,
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { clamp } from '../../shared/clamp.ts';
import type { WorkspaceLayout } from '../page/AppState.ts';
import { classNames } from '../ui/classNames.ts';
import { Tag } from '../ui/Tag.tsx';
import styles from './GenerationWorkspaceShell.module.css';
import { isLowWindowHeight, resultPaneHeightBounds } from './results/resultPaneHeightBounds.ts';

interface GenerationWorkspaceShellProps {
  className?: string;
  title: string;
  modelName: string;
  subtitle: ReactNode;
  actions: ReactNode;
  workflow: ReactNode;
  sourcePane: ReactNode;
  configPane: ReactNode;
  templatePane: ReactNode;
  resultPane: ReactNode;
  layout: WorkspaceLayout;
  onLayoutChange: (layout: WorkspaceLayout) => void;
}

/**
 * Percentages: the range of the column divider and the step of one arrow key. The aria values use
 * the same limits.
 */
const split = { min: 30, max: 52, step: 2 };
/**
 * Pixels that one arrow key press adds to or takes from the results height.
 */
const heightStep = 20;

/** The frame of both generation pages: an editor above, the results below, and two dividers to arrange them. */
export function GenerationWorkspaceShell(props: GenerationWorkspaceShellProps) {
  const { className, title, modelName, subtitle, actions, workflow, layout, onLayoutChange } = props;
  const boardRef = useRef<HTMLDivElement>(null);
  const board = useBoardSize(boardRef);
  const [isResizing, setIsResizing] = useState(false);
  const bounds = resultPaneHeightBounds(board.height, board.isLow);
  // Clamped for display, while the stored layout stays as it is. A stored 60 shows as 52, and the
  // next ArrowLeft reports 50 rather than 58.
  const splitPercent = clamp(layout.splitPercent, split.min, split.max);
  // The bounds follow the board, so a tall pane shrinks with the window and gets its stored height
  // back when there is room again.
  const resultHeight = clamp(layout.resultHeight, bounds.min, bounds.max);

  // With the board's left edge at 100 and a width of 1000, a pointer at 500 gives 40 percent.
  const moveColumns = ({ clientX }: globalThis.PointerEvent, { left, width }: DOMRect) => {
    // The floor of 1 prevents a division by zero while the board has no width.
    const percent = ((clientX - left) / Math.max(width, 1)) * 100;
    onLayoutChange({ ...layout, splitPercent: clamp(percent, split.min, split.max) });
  };
  // The results lie at the bottom, so their height is the distance from the pointer to the board's
  // lower edge: bottom 900 and clientY 600 give 300 before the clamp.
  const moveRows = ({ clientY }: globalThis.PointerEvent, { bottom, height }: DOMRect) => {
    // Worked out anew at each move, because this closure still holds the bounds of the render in
    // which the press happened.
    const { min, max } = resultPaneHeightBounds(height, isLowWindowHeight());
    onLayoutChange({ ...layout, resultHeight: clamp(bottom - clientY, min, max) });
  };
  const startDrag = (event: PointerEvent, move: typeof moveColumns) => {
    event.preventDefault();
    setIsResizing(true);
    // One abort removes the move listener and the three end listeners together.
    const listening = new AbortController();
    const { signal } = listening;
    const end = () => {
      listening.abort();
      setIsResizing(false);
    };
    // Listening on the window keeps the drag going when the pointer leaves the narrow divider. The
    // ref is null once the shell is unmounted, and moves are then ignored.
    const follow = (moved: globalThis.PointerEvent) => {
      if (boardRef.current) move(moved, boardRef.current.getBoundingClientRect());
    };
    window.addEventListener('pointermove', follow, { signal });
    // A cancelled pointer or a window that loses focus may never deliver pointerup; without these
    // the divider would go on following the pointer.
    for (const name of ['pointerup', 'pointercancel', 'blur']) window.addEventListener(name, end, { signal });
  };
  const moveByKey = (event: KeyboardEvent, less: string, more: string, apply: (direction: -1 | 1) => void) => {
    // Other keys return before preventDefault, so Tab still leaves the divider.
    if (event.key !== less && event.key !== more) return;
    event.preventDefault();
    apply(event.key === less ? -1 : 1);
  };

  return (
    <div className={classNames(styles.page, className)} data-popover-page>
      <div
        ref={boardRef}
        className={styles.board}
        data-resizing={isResizing || undefined}
        style={{ '--split': `${splitPercent}%`, '--result-height': `${resultHeight}px` } as CSSProperties}
      >
        <section className={classNames('surface', styles.editor)}>
          <header className={styles.bar}>
            <div className={styles.titles}>
              <div>
                <h1>{title}</h1>
                <Tag>{modelName}</Tag>
              </div>
              <div className={classNames('quiet', styles.subtitle)}>{subtitle}</div>
            </div>
            <div className={styles.actions}>{actions}</div>
          </header>
          {workflow}
          <div className={styles.panes}>
            <div className={styles.source}>{props.sourcePane}</div>
            <div
              role="separator"
              // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- a divider that the arrows move
              tabIndex={0}
              aria-label="调整素材区和配置区宽度"
              aria-orientation="vertical"
              aria-valuemin={split.min}
              aria-valuemax={split.max}
              aria-valuenow={Math.round(splitPercent)}
              className={styles.columnDivider}
              onPointerDown={(event) => startDrag(event, moveColumns)}
              onKeyDown={(event) =>
                moveByKey(event, 'ArrowLeft', 'ArrowRight', (direction) => {
                  const percent = splitPercent + direction * split.step;
                  onLayoutChange({ ...layout, splitPercent: clamp(percent, split.min, split.max) });
                })
              }
            />
            <div className={styles.config}>{props.configPane}</div>
          </div>
          <div className={styles.templates}>{props.templatePane}</div>
        </section>
        <div
          role="separator"
          // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- a divider that the arrows move
          tabIndex={0}
          aria-label="调整生成结果区域高度"
          aria-orientation="horizontal"
          aria-valuemin={bounds.min}
          aria-valuemax={bounds.max}
          aria-valuenow={Math.round(resultHeight)}
          className={styles.rowDivider}
          onPointerDown={(event) => startDrag(event, moveRows)}
          onKeyDown={(event) =>
            moveByKey(event, 'ArrowDown', 'ArrowUp', (direction) => {
              // ArrowDown counts as less: moving the divider down makes the results lower, by 20
              // pixels a press.
              const height = resultHeight + direction * heightStep;
              onLayoutChange({ ...layout, resultHeight: clamp(height, bounds.min, bounds.max) });
            })
          }
        />
        <section className={classNames('surface', styles.results)}>{props.resultPane}</section>
      </div>
      <div data-popover-host />
    </div>
  );
}

function useBoardSize(ref: React.RefObject<HTMLElement | null>): { height: number; isLow: boolean } {
  // The height is 0 only until the layout effect has measured, which happens before the browser
  // paints.
  const [size, setSize] = useState({ height: 0, isLow: isLowWindowHeight() });
  useLayoutEffect(() => {
    const board = ref.current;
    if (!board) return;
    const measure = () => {
      const next = { height: Math.round(board.clientHeight), isLow: isLowWindowHeight() };
      // Handing back the known object lets React skip the render when neither value has changed.
      setSize((known) => (known.height === next.height && known.isLow === next.isLow ? known : next));
    };
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(board);
    // The observer reports changes of the board itself; this also catches a window resize that
    // leaves the board's size alone but may change isLow.
    window.addEventListener('resize', measure);
    return () => {
      sizes.disconnect();
      window.removeEventListener('resize', measure);
    };
  }, [ref]);
  return size;
}
