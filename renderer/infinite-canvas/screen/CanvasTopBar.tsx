/*
 * Draws the bar of the canvas: guide and project menu, view tools, run menu and save button. The
 * bar keeps no state of its own. It reads a few flags from the canvas state, and a click goes to
 * one of the helpers from `useCanvas` or straight into the store, from where the new state comes
 * back to the bar.
 */
import { AlignHorizontalDistributeCenter, CircleHelp, Scan, Save } from 'lucide-react';
import { Button } from '../../ui/Button.tsx';
import { IconButton } from '../../ui/IconButton.tsx';
import { Tabs } from '../../ui/Tabs.tsx';
import type { StageState } from '../CanvasState.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import styles from './CanvasTopBar.module.css';
import { ProjectMenu } from './ProjectMenu.tsx';
import { RunScopeMenu } from './RunScopeMenu.tsx';

/**
 * The ids are the very values of `canvasViewMode`, so the tab that is picked can be written into
 * the store as it is. `CanvasStage` hides itself for `production`.
 */
const views: { id: StageState['canvasViewMode']; label: string }[] = [
  { id: 'workflow', label: '工作流' },
  { id: 'production', label: '生产看板' },
];

export function CanvasTopBar() {
  // The guide's handler is read from the store at the moment of the click, so the bar needn't
  // listen to the props for it.
  const { store, frame, arrangement } = useCanvas();
  // Of the nodes only their presence matters here: without any there is nothing to tidy. Tidying
  // also waits while a run is being switched.
  const { canvasViewMode, hasNodes, isSwitching } = useCanvasState((state) => ({
    canvasViewMode: state.canvasViewMode,
    hasNodes: state.project.workflowNodes.length > 0,
    isSwitching: state.runTransitionActive,
  }));
  return (
    <header className={styles.bar}>
      <div className={styles.project}>
        <IconButton
          icon={CircleHelp}
          label="画布快捷键与操作指南"
          aria-label="打开画布快捷键与操作指南"
          iconSize={18}
          onClick={() => store.get().props.onOpenGuide()}
        />
        <ProjectMenu />
      </div>
      <div className={styles.tools}>
        <div role="group" aria-label="画布视图控制">
          <Button variant="plain" icon={Scan} className={styles.tool} onClick={() => frame.fitCanvasView()}>
            适应
          </Button>
        </div>
        <Tabs
          label="无限画布视图"
          look="segments"
          tabs={views}
          value={canvasViewMode}
          onChange={(mode) => store.set({ canvasViewMode: mode })}
        />
        <Button
          variant="plain"
          icon={AlignHorizontalDistributeCenter}
          title="按依赖关系从左到右整理"
          className={styles.tool}
          disabled={!hasNodes || isSwitching}
          onClick={arrangement.tidyCanvasLayout}
        >
          整理
        </Button>
      </div>
      <div className={styles.actions}>
        <RunScopeMenu />
        <SaveButton />
      </div>
    </header>
  );
}

/**
 * Listens to `dirty` and `busy` by itself, so that their changes don't concern the whole bar. A
 * project without changes can be saved too: `dirty` alters only the label and the look, while a
 * busy canvas or a run transition disables the button.
 */
function SaveButton() {
  const { saving } = useCanvas();
  const { dirty, isDisabled } = useCanvasState((state) => ({
    dirty: state.dirty,
    isDisabled: state.busy || state.runTransitionActive,
  }));
  return (
    <IconButton
      icon={Save}
      label={dirty ? '保存更改' : '保存项目'}
      iconSize={18}
      disabled={isDisabled}
      className={dirty ? styles.unsaved : undefined}
      onClick={() => void saving.saveCanvasNow()}
    />
  );
}
