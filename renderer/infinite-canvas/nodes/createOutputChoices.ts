/*
 * Stores which of a node's outputs are passed on, which are dismissed and whether a retouched
 * version is used. A node without a run step keeps its choice in the project, as a plain edit. A
 * node with one has it written through the bridge, after which the run's steps are loaded again.
 * Those writes wait in one chain of promises, and the output concerned is marked as pending in the
 * store meanwhile. Restoring a generated result stays outside the chain and holds a run transition
 * instead.
 */
import type { CanvasRepairRestoreResult, CanvasRepairSource } from '../../../shared/records/canvas.ts';
import type { RunStepChoice } from '../../../shared/records/workflow.ts';
import { uniqueValues } from '../../../shared/uniqueValues.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { type DisplayedCanvasNode, findDisplayedNode } from '../runs/displayedNodes.ts';
import type { CanvasCandidateSet } from './buildCanvasCandidateSet.ts';
import { findRepairSource } from './canvasPreviews.ts';
import { nodeResultMediaType } from './nodeKinds.ts';

/** Says which outputs of a node go on, and whether as they were made or as the user retouched them. */
export function createOutputChoices({ store, bridge, editing, guards, saving, runner, showCanvasMessage }: CanvasCore) {
  /** One choice after another: each builds on the one before it. */
  let choices: Promise<void> = Promise.resolve();

  const findNode = (nodeId: string): DisplayedCanvasNode | undefined => findDisplayedNode(store.get(), nodeId);

  // A node that is not found, or has no single choice stored, counts as output 0.
  const nodeSelectedOutputIndex = (nodeId: string): number => findNode(nodeId)?.selectedOutputIndex ?? 0;

  const nodeHasManualOverride = (nodeId: string, index: number): boolean =>
    findNode(nodeId)?.candidateSet.candidates.some(
      ({ outputIndex, manuallyRevised }) => outputIndex === index && manuallyRevised,
    ) ?? false;

  async function restoreGeneratedResult(nodeId: string, outputIndex: number): Promise<void> {
    if (guards.refuseDuringRunTransition('恢复生成结果')) return;
    if (!findRepairSource(store.get(), nodeId, outputIndex)) return showCanvasMessage('当前节点没有可恢复的生成结果。');
    // From here the transition is held until the finally, on failure as well.
    if (!guards.beginRunTransition()) return;
    try {
      await changeRevision(nodeId, outputIndex, (source) => bridge.restoreCanvasGeneratedResult({ source }));
      store.set({ nodeMenu: null });
      showCanvasMessage('已恢复原生成结果，修复文件仍保留在 AI修图版本中。');
    } catch (error) {
      showCanvasMessage(errorMessage(error, '恢复生成结果失败。'));
    } finally {
      guards.endRunTransition();
    }
  }

  async function setManualRevisionEnabled(nodeId: string, outputIndex: number, enabled: boolean): Promise<void> {
    if (guards.refuseDuringRunTransition('切换人工修订')) return;
    if (!findRepairSource(store.get(), nodeId, outputIndex))
      return showCanvasMessage('当前结果没有可切换的人工修订版本。');
    // Goes through the chain of choices, so quick switching back and forth is stored in the order
    // of the clicks.
    await storeChoice(nodeId, outputIndex, '切换人工修订失败。', async () => {
      await changeRevision(nodeId, outputIndex, (source) => bridge.setCanvasManualRevisionEnabled({ source, enabled }));
      showCanvasMessage(enabled ? '已使用人工修订图片。' : '已切回原生成图；人工修订仍保留。');
    });
  }

  /** The source is named only when it is the change's turn: the save before it has raised the project's revision. */
  async function changeRevision(
    nodeId: string,
    outputIndex: number,
    change: (source: CanvasRepairSource) => Promise<CanvasRepairRestoreResult>,
  ): Promise<void> {
    // Read before the change, so that the steps loaded afterwards belong to the run this output
    // was shown from.
    const runId = findNode(nodeId)?.outputStep?.runId;
    await saving.changeStoredProject(async () => (await change(requireSource(nodeId, outputIndex))).sourceProject);
    // Steps lie in the store beside the project, so taking over the returned project does not
    // refresh them.
    if (runId) await runner.reloadRunSteps(runId);
    await runner.reloadCanvasQueue(store.get().project.id);
  }

  // A source for another output counts as none: asked for output 2, an answer for output 0 throws
  // instead of changing the wrong picture. The callers' catch shows the error.
  function requireSource(nodeId: string, outputIndex: number): CanvasRepairSource {
    const source = findRepairSource(store.get(), nodeId, outputIndex);
    if (source?.outputIndex !== outputIndex) throw new Error('候选结果已经变化，请重新操作。');
    return source;
  }

  /** Takes its turn, and shows on the output that it is being stored. */
  async function storeChoice(
    nodeId: string,
    outputIndex: number,
    failure: string,
    write: () => Promise<void>,
  ): Promise<void> {
    const pendingCandidateKey = `${nodeId}:${outputIndex}`;
    store.set({ pendingCandidateKey });
    // The catch is part of the chain, so a failed write shows its message and the next choice
    // still gets its turn.
    choices = choices.then(write).catch((error: unknown) => showCanvasMessage(errorMessage(error, failure)));
    await choices;
    // A later choice may have put its own key here in the meantime. With "a:0" finished and "a:1"
    // waiting, the mark for "a:1" has to stay.
    if (store.get().pendingCandidateKey === pendingCandidateKey) store.set({ pendingCandidateKey: null });
  }

  /** Changes which outputs of a run's step go on, as an edit that can be taken back. */
  async function changeStep(
    nodeId: string,
    outputIndex: number,
    change: (source: CanvasRepairSource) => Promise<unknown>,
  ): Promise<void> {
    // Waiting saves go first and the source is read after them, so that it names the revision that
    // is stored.
    await saving.saveQueue.flush();
    const source = requireSource(nodeId, outputIndex);
    // The callers come here for nodes with an outputStep, so a run id is taken for granted.
    const runId = source.runId!;
    const snapshot = editing.captureUndoSnapshot();
    // Read before the change, and once more after the steps are reloaded; the two readings are
    // what undo and redo write back.
    const before = readChoice(source);
    await change(source);
    await runner.reloadRunSteps(runId);
    const after = readChoice(source);
    const restore = async (earlier: RunStepChoice): Promise<void> => {
      await saving.saveQueue.flush();
      // Undo may come many edits later, so the current revision replaces the one the source was
      // read with.
      const { graphRevision } = store.get().project;
      await bridge.selectCanvasRunStepOutput({ source: { ...source, graphRevision }, earlier });
      await runner.reloadRunSteps(runId);
    };
    // The flag is read before the push and put back after it, so that recording the step does not
    // decide whether the project counts as unsaved.
    const { dirty } = store.get();
    // Pushed after the change has succeeded, so a failed one leaves no step in the history. The
    // snapshot itself dates from before the change.
    editing.pushUndoSnapshot({
      ...snapshot,
      elsewhere: { undo: () => restore(before), redo: () => restore(after) },
    });
    store.set({ dirty }); // nothing of it is in the project
  }

  // A run whose steps are not loaded gives undefined choices and an empty stale list. The stale
  // nodes are gathered from the whole run, not just from the chosen step.
  function readChoice({ runId, stepId }: CanvasRepairSource): RunStepChoice {
    const steps = store.get().stepsByRunId[runId!] ?? [];
    const step = steps.find(({ id }) => id === stepId);
    return {
      selectedOutputIndex: step?.selectedOutputIndex,
      selectedOutputIndices: step?.selectedOutputIndices,
      dismissedOutputIndices: step?.dismissedOutputIndices,
      staleNodeIds: steps.filter(({ stale }) => stale).map(({ nodeId }) => nodeId),
    };
  }

  /** The node while that output can still be chosen; otherwise the user is told. */
  function findChoice(nodeId: string, outputIndex: number, refusal: string): DisplayedCanvasNode | undefined {
    const node = findNode(nodeId);
    // Videos take no part in choosing, so they are passed over without a message.
    if (!node || nodeResultMediaType(node) === 'video') return undefined;
    if (node.candidateSet.candidates.some((candidate) => candidate.outputIndex === outputIndex)) return node;
    showCanvasMessage(refusal);
    return undefined;
  }

  /** Whether an output goes on to the nodes behind. */
  async function toggleCandidateOutput(nodeId: string, outputIndex: number): Promise<void> {
    if (guards.refuseDuringRunTransition('选择结果')) return;
    const node = findChoice(nodeId, outputIndex, '候选结果已经变化，请重新选择。');
    if (!node) return;
    const { outputStep, candidateSet } = node;
    if (!outputStep) {
      // With [0, 4] chosen and candidates 0, 1 and 2, switching 1 on stores [0, 1, 4], while the
      // message counts 2.
      const selectedOutputIndices = toggleOutput(candidateSet, outputIndex);
      // Those of other products are none of its candidates.
      const count = candidateSet.candidates.filter((candidate) =>
        selectedOutputIndices.includes(candidate.outputIndex),
      ).length;
      // Switching off the last one stores an empty list. That differs from undefined, which means
      // nobody has chosen.
      editing.patchCanvasNode(nodeId, { selectedOutputIndex: selectedOutputIndices[0], selectedOutputIndices });
      return showCanvasMessage(
        count > 0 ? `已选择 ${count} 张结果；下游会接收全部勾选图片。` : '已取消全部结果选择；下游暂时不会接收图片。',
      );
    }
    await storeChoice(nodeId, outputIndex, '保存候选结果选择失败。', async () => {
      // Worked out when its turn comes, since a choice waiting ahead may have changed the set. The
      // set from the click serves if the node is gone by then.
      const selectedOutputIndices = toggleOutput(findNode(nodeId)?.candidateSet ?? candidateSet, outputIndex);
      const count = selectedOutputIndices.length;
      await changeStep(nodeId, outputIndex, (source) =>
        bridge.selectCanvasRunStepOutput({ source, selectedOutputIndices }),
      );
      showCanvasMessage(
        count > 0 ? `当前商品已选择 ${count} 张结果；其他商品不受影响。` : '当前商品已取消全部结果选择。',
      );
    });
  }

  /** Takes an output off the canvas. */
  async function dismissCandidateOutput(nodeId: string, outputIndex: number): Promise<void> {
    if (guards.refuseDuringRunTransition('删除结果')) return;
    const node = findChoice(nodeId, outputIndex, '候选结果已经变化，请重新操作。');
    if (!node) return;
    const { outputStep } = node;
    if (!outputStep) {
      // The displayed node also lacks what was made for other products.
      const { dismissedOutputIndices = [] } = store.get().project.workflowNodes.find(({ id }) => id === nodeId)!;
      // Dismissing 1 when 3 is already dismissed stores [1, 3]; a repeated dismissal adds nothing.
      const dismissed = uniqueValues([...dismissedOutputIndices, outputIndex]);
      const selectedOutputIndices = selectAfterDismissal(node.candidateSet, outputIndex);
      editing.patchCanvasNode(nodeId, {
        dismissedOutputIndices: dismissed.toSorted((a, b) => a - b),
        selectedOutputIndex: selectedOutputIndices?.[0],
        selectedOutputIndices,
      });
      return showCanvasMessage('已从当前画布结果中删除；生成文件和历史记录仍保留。');
    }
    await storeChoice(nodeId, outputIndex, '删除候选结果失败。', async () => {
      // The new selection is not worked out here, as it is for project nodes; the reloaded steps
      // bring whatever was stored.
      await changeStep(nodeId, outputIndex, (source) => bridge.dismissCanvasRunStepOutput({ source }));
      showCanvasMessage('已从当前商品的画布结果中删除；其他商品和历史记录不受影响。');
    });
  }

  return {
    nodeSelectedOutputIndex,
    nodeHasManualOverride,
    restoreGeneratedResult,
    setManualRevisionEnabled,
    toggleCandidateOutput,
    dismissCandidateOutput,
  };
}

/**
 * A lone stored index counts as a list of one: with 2 stored, switching on an unselected 0 gives
 * [0, 2]. The candidate's own mark decides the direction, not its presence in the list.
 */
function toggleOutput(set: CanvasCandidateSet, outputIndex: number): number[] {
  const { selectedOutputIndices, selectedOutputIndex, candidates } = set;
  const chosen = selectedOutputIndices ?? (selectedOutputIndex === undefined ? [] : [selectedOutputIndex]);
  const isSelected = candidates.some((candidate) => candidate.outputIndex === outputIndex && candidate.selected);
  return isSelected
    ? chosen.filter((index) => index !== outputIndex)
    : uniqueValues([...chosen, outputIndex]).toSorted((a, b) => a - b);
}

/** Undefined while nobody has chosen: then all that are left go on. */
function selectAfterDismissal(
  { selectedOutputIndices, selectedOutputIndex, candidates }: CanvasCandidateSet,
  dismissed: number,
): number[] | undefined {
  // A chosen list just shrinks, possibly to empty: [0, 2] without 0 is [2].
  if (selectedOutputIndices) return selectedOutputIndices.filter((index) => index !== dismissed);
  if (selectedOutputIndex === undefined) return undefined;
  if (selectedOutputIndex !== dismissed) return [selectedOutputIndex];
  // The single chosen output itself goes, so the first one left takes over: candidates 0, 1, 2
  // with 0 chosen and dismissed give [1]. With none left the list is empty.
  return candidates
    .map(({ outputIndex }) => outputIndex)
    .filter((index) => index !== dismissed)
    .slice(0, 1);
}
