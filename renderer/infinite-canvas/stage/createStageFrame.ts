/*
 * Measures the stage into the store and sets the viewport from that size, by fitting the nodes or
 * by restoring a kept view. Once started, one watch calls showProject as size, project or nodes
 * change, and it acts until viewInitialized is set. A second watch keeps the viewport as it
 * changes, but not before that flag is set, so a view that was never shown can't replace the kept
 * one.
 */
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { combineStops } from '../../utils/combineStops.ts';
import { keepReferences } from '../../utils/keepReferences.ts';
import type { CanvasContext } from '../CanvasContext.ts';
import { fitInfiniteCanvasView, normalizeCanvasViewport } from './canvasViewport.ts';
import { findLastView, keepLastView } from './lastViews.ts';
import { derivePlacedNodes } from './stageNodes.ts';

export type StageFrame = ReturnType<typeof createStageFrame>;

/** Knows the stage's size, and brings the whole project into it. A project is first shown as it was left. */
export function createStageFrame({ store, elements }: CanvasContext) {
  /** A view of nothing is not worth going back to. */
  let emptyProjectId: string | undefined;

  /** The `ref` of the stage's element. */
  function attachStage(stage: HTMLElement): () => void {
    const measure = (): void => {
      const { clientWidth: width, clientHeight: height } = stage;
      // Out of sight it keeps its size, and with it the cards in view.
      if (width > 0 && height > 0)
        store.set(({ stageSize }) => ({ stageSize: keepReferences(stageSize, { width, height }) }));
    };
    const observer = new ResizeObserver(measure);
    elements.stage = stage;
    observer.observe(stage);
    // The observer reports only later, after layout; this gives the store a size at once.
    measure();
    return () => {
      observer.disconnect();
      elements.stage = null;
    };
  }

  function fitCanvasView(nodes: readonly WorkflowNode[] = derivePlacedNodes(store.get())): void {
    const { stageSize } = store.get();
    // With no nodes or no measured width there is nothing to fit, and the viewport stays as it is.
    if (nodes.length > 0 && stageSize.width > 0) store.set({ viewport: fitInfiniteCanvasView(nodes, stageSize) });
  }

  function showProject(): void {
    const state = store.get();
    const { viewInitialized, stageSize, project, props } = state;
    // A width of 0 means not measured yet. The size is among the watched values, so the first
    // measurement leads back here.
    if (viewInitialized || stageSize.width === 0) return;
    const nodes = derivePlacedNodes(state);
    if (nodes.length === 0) {
      // The flag stays unset, so the first node to arrive calls this again. The noted id then
      // makes the view fit that node instead of restoring an older one.
      emptyProjectId = project.id;
      return;
    }
    const isRemembered = props.canvasPreferences.rememberView && !project.draft && project.id !== emptyProjectId;
    const lastView = isRemembered && findLastView(project);
    // One update sets both, so the second watch can't see the flag together with the viewport from
    // before.
    store.set({
      viewport: lastView
        ? normalizeCanvasViewport(lastView, nodes, stageSize)
        : fitInfiniteCanvasView(nodes, stageSize),
      viewInitialized: true,
    });
  }

  function rememberView(): void {
    const { viewInitialized, viewport, project, props } = store.get();
    if (viewInitialized && !project.draft && props.canvasPreferences.rememberView) keepLastView(project, viewport);
  }

  const start = (): (() => void) =>
    combineStops(
      store.watch(
        ({ viewInitialized, stageSize, project }) => [viewInitialized, stageSize, project.id, project.workflowNodes],
        showProject,
        true,
      ),
      store.watch(({ viewport, project }) => [viewport, project.id, project.viewport], rememberView),
    );

  return { attachStage, fitCanvasView, start };
}
