/*
 * Holds the commands for the whole editor: leaving, undo and redo, zoom, comparing with the
 * original, saving and export. State comes in through `useEditorState` and clicks go out to the
 * controllers from `useEditor`, whose changes to the state then redraw the bar. Undo, redo and
 * save wait until the editor is idle, whereas zooming and leaving stay available. `CompareButtons`
 * selects its own part of the state and depends on loading alone.
 */
import { ArrowLeft, Eye, Maximize, Minus, Plus, Redo2, Save, SquareSplitHorizontal, Undo2 } from 'lucide-react';
import { Button } from '../../../ui/Button.tsx';
import { IconButton } from '../../../ui/IconButton.tsx';
import { canStepOnTrail } from '../createSelectionTrail.ts';
import { isEditorIdle } from '../isEditorIdle.ts';
import { useEditor, useEditorState } from '../useEditor.ts';
import { ExportMenu } from './ExportMenu.tsx';
import styles from './TopBar.module.css';

export function TopBar() {
  // `undoEditor` and `redoEditor` are handed on as bare functions, so they must work without
  // `this`. The two zoom factors are reciprocal: one step in and one out multiply to 1, as in 100%
  // to 115% and back.
  const { saving, history, view } = useEditor();
  // Undo and redo have two sources each, the stack of edits and the selection trail. A button must
  // stay enabled while either can step, or steps on the trail would be out of reach when the stack
  // is empty.
  const { isIdle, canUndo, canRedo, zoom, saveInProgress } = useEditorState((state) => ({
    isIdle: isEditorIdle(state),
    canUndo: state.undoStack.length > 0 || canStepOnTrail(state, 'undo'),
    canRedo: state.redoStack.length > 0 || canStepOnTrail(state, 'redo'),
    zoom: state.zoom,
    saveInProgress: state.saveInProgress,
  }));
  return (
    <header className={styles.bar}>
      <div className={styles.group}>
        <IconButton icon={ArrowLeft} label="返回" onClick={() => void saving.exitEditor()} />
        <span className={styles.divider} />
        <IconButton icon={Undo2} label="撤销 Ctrl+Z" disabled={!canUndo || !isIdle} onClick={history.undoEditor} />
        <IconButton
          icon={Redo2}
          label="重做 Ctrl+Shift+Z"
          disabled={!canRedo || !isIdle}
          onClick={history.redoEditor}
        />
      </div>
      <div className={styles.group}>
        <div role="group" aria-label="画布缩放" className={styles.zoom}>
          <IconButton icon={Minus} label="缩小" size="small" onClick={() => view.zoomBy(1 / 1.15)} />
          <output>{Math.round(zoom * 100)}%</output>
          <IconButton icon={Plus} label="放大" size="small" onClick={() => view.zoomBy(1.15)} />
        </div>
        <IconButton icon={Maximize} label="适配窗口" onClick={() => view.fitEditorView()} />
        <span className={styles.divider} />
        <CompareButtons />
      </div>
      <div className={styles.group}>
        <Button
          variant="plain"
          icon={Save}
          aria-label="保存"
          title="保存 Ctrl+S"
          isBusy={saveInProgress}
          disabled={!isIdle || saveInProgress}
          className={styles.save}
          onClick={() => void saving.saveByHand()}
        >
          <span>保存</span>
        </Button>
        <ExportMenu />
      </div>
    </header>
  );
}

/**
 * Offers two ways to compare: a split that stays on until the next click, and a look at the
 * original that lasts only while the button is held.
 */
function CompareButtons() {
  const { store, dispatch } = useEditor();
  const { isReady, splitCompareOn, compareOriginal } = useEditorState((state) => ({
    isReady: state.loadState === 'ready',
    splitCompareOn: state.splitCompareOn,
    compareOriginal: state.compareOriginal,
  }));
  // Every way a hold can end has to send `false`: release, the pointer leaving or being cancelled,
  // and loss of focus. With release alone, letting go outside the button could leave the original
  // on show. Space and Enter do the same as the pointer.
  const compare = (active: boolean): void => dispatch({ type: 'view/compare-original', active });
  return (
    <>
      <Button
        variant={splitCompareOn ? 'tonal' : 'plain'}
        icon={SquareSplitHorizontal}
        aria-label="分割对比"
        title="用可拖动分割线对比原图和编辑后效果"
        aria-pressed={splitCompareOn}
        disabled={!isReady}
        className={styles.compare}
        onClick={() => store.set({ splitCompareOn: !splitCompareOn })}
      >
        <span>分割对比</span>
      </Button>
      <Button
        variant={compareOriginal ? 'tonal' : 'plain'}
        icon={Eye}
        aria-label="按住看原图"
        title="按住查看未修改的原图"
        disabled={!isReady}
        className={styles.compare}
        onPointerDown={() => compare(true)}
        onPointerUp={() => compare(false)}
        onPointerLeave={() => compare(false)}
        onPointerCancel={() => compare(false)}
        onKeyDown={({ key }) => [' ', 'Enter'].includes(key) && compare(true)}
        onKeyUp={() => compare(false)}
        onBlur={() => compare(false)}
      >
        <span>按住看原图</span>
      </Button>
    </>
  );
}
