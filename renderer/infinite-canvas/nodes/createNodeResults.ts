import type { CanvasRepairRestoreResult, CanvasRepairSource } from '../../../shared/records/canvas.ts';
import type { CanvasRunStep, WorkflowNode } from '../../../shared/records/workflow.ts';
import { uniqueValues } from '../../../shared/uniqueValues.ts';
import { errorMessage } from '../../app-shell/errorMessage.ts';
import type { ImagePreviewRecord } from '../../workspaces/previewRecords.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { mergeRunSteps } from '../runs/canvasRunSteps.ts';
import type { DisplayedCanvasNode } from '../runs/deriveDisplayedCanvasNodes.ts';
import { deriveDisplayedNodes, deriveRunStepsByNodeId } from '../runs/displayedNodes.ts';
import { buildCanvasCandidateSet, type CanvasCandidateSet } from './buildCanvasCandidateSet.ts';
import { buildCanvasImagePreview, buildCanvasVideoPreview, buildGatheredImagePreview } from './canvasPreviews.ts';
import { nodeResultMediaType } from './nodeKinds.ts';

/** A node with the results that the user chooses among; with a step they belong to one product of a run. */
interface NodeOutputs {
  node: DisplayedCanvasNode;
  storedNode: WorkflowNode;
  step: CanvasRunStep | undefined;
  set: CanvasCandidateSet;
}

/** Shows, retouches, chooses and keeps what the nodes have made. No file is ever deleted. */
export function createNodeResults({ store, bridge, editing, guards, saving, runner, showCanvasMessage }: CanvasCore) {
  /** One choice after another: each builds on the one before it. */
  let choices: Promise<void> = Promise.resolve();

  const findDisplayedNode = (nodeId: string): DisplayedCanvasNode | undefined =>
    deriveDisplayedNodes(store.get()).find(({ id }) => id === nodeId);

  function findOutputs(nodeId: string): NodeOutputs | undefined {
    const state = store.get();
    const node = findDisplayedNode(nodeId);
    const storedNode = state.project.workflowNodes.find(({ id }) => id === nodeId);
    if (!node || !storedNode) return undefined;
    const step = deriveRunStepsByNodeId(state).get(nodeId);
    return { node, storedNode, step, set: buildCanvasCandidateSet(storedNode, step) };
  }

  function findRepairSource(nodeId: string, outputIndex?: number): CanvasRepairSource | undefined {
    const node = findDisplayedNode(nodeId);
    return node && buildCanvasImagePreview(store.get(), node, outputIndex)?.repairSource;
  }

  function nodeSelectedOutputIndex(nodeId: string): number {
    const outputs = findOutputs(nodeId);
    return outputs?.step?.selectedOutputIndex ?? outputs?.storedNode.selectedOutputIndex ?? 0;
  }

  function nodeHasManualOverride(nodeId: string, outputIndex: number): boolean {
    const outputs = findOutputs(nodeId);
    const { manualOverrides = [] } = outputs?.step ?? outputs?.storedNode ?? {};
    return manualOverrides.some((override) => override.outputIndex === outputIndex);
  }

  function previewCanvasNode(node: DisplayedCanvasNode, outputIndex?: number): void {
    const state = store.get();
    const { onPreviewVideo, onPreviewImage } = state.props;
    if (nodeResultMediaType(node) === 'video') {
      const record = buildCanvasVideoPreview(node);
      if (!record) return showCanvasMessage('当前节点还没有可预览的视频。');
      const records = deriveDisplayedNodes(state).map(buildCanvasVideoPreview);
      return onPreviewVideo(
        record,
        records.filter((entry) => entry !== null),
      );
    }
    const record: ImagePreviewRecord | null =
      node.kind === 'collection'
        ? buildGatheredImagePreview(state, node)
        : buildCanvasImagePreview(state, node, outputIndex);
    if (!record) return showCanvasMessage('当前节点还没有可预览的图片。');
    onPreviewImage(record);
  }

  /** The retouch editor works on the stored project, so it is saved first. */
  async function openCanvasRepair(nodeId: string, outputIndex?: number): Promise<void> {
    const action = '进入 AI修图';
    if (guards.refuseWhileLocalGenerations(action) || guards.refuseDuringRunTransition(action)) return;
    const source = findRepairSource(nodeId, outputIndex);
    if (!source) return showCanvasMessage('当前节点没有可修复的图片。');
    if (!guards.beginRunTransition()) return;
    try {
      const project = await saving.ensureCanvasSaved();
      if (!project) return;
      store.set({ nodeMenu: null });
      store.get().props.onOpenRepair({ ...source, projectId: project.id, graphRevision: project.graphRevision });
    } finally {
      guards.endRunTransition();
    }
  }

  async function restoreGeneratedResult(nodeId: string, outputIndex: number): Promise<void> {
    if (guards.refuseDuringRunTransition('恢复生成结果')) return;
    if (!findRepairSource(nodeId, outputIndex)) return showCanvasMessage('当前节点没有可恢复的生成结果。');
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
    if (!findRepairSource(nodeId, outputIndex)) return showCanvasMessage('当前结果没有可切换的人工修订版本。');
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
    const runId = findOutputs(nodeId)?.step?.runId;
    await saving.changeStoredProject(async () => (await change(requireSource(nodeId, outputIndex))).sourceProject);
    if (runId) await reloadRunSteps(runId);
    await runner.reloadCanvasQueue(store.get().project.id);
  }

  function requireSource(nodeId: string, outputIndex: number): CanvasRepairSource {
    const source = findRepairSource(nodeId, outputIndex);
    if (!source) throw new Error('候选结果已经变化，请重新操作。');
    return source;
  }

  async function reloadRunSteps(runId: string): Promise<void> {
    const steps = await bridge.listCanvasRunSteps(runId);
    const isOfRun = (step: CanvasRunStep): boolean => step.runId === runId;
    store.set(({ persistedSteps, liveSteps, stepsByRunId }) => ({
      persistedSteps: persistedSteps.some(isOfRun) ? steps : persistedSteps,
      liveSteps: liveSteps.some(isOfRun) ? mergeRunSteps(liveSteps, steps) : liveSteps,
      stepsByRunId: { ...stepsByRunId, [runId]: steps },
    }));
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
    choices = choices.then(write).catch((error: unknown) => showCanvasMessage(errorMessage(error, failure)));
    await choices;
    if (store.get().pendingCandidateKey === pendingCandidateKey) store.set({ pendingCandidateKey: null });
  }

  /** The outputs of a node while one of them can still be chosen; otherwise the user is told. */
  function findChoice(nodeId: string, outputIndex: number, refusal: string): NodeOutputs | undefined {
    const outputs = findOutputs(nodeId);
    if (!outputs || nodeResultMediaType(outputs.node) === 'video') return undefined;
    if (outputs.set.candidates.some((candidate) => candidate.outputIndex === outputIndex)) return outputs;
    showCanvasMessage(refusal);
    return undefined;
  }

  /** Whether an output goes on to the nodes behind. */
  async function toggleCandidateOutput(nodeId: string, outputIndex: number): Promise<void> {
    if (guards.refuseDuringRunTransition('选择结果')) return;
    const outputs = findChoice(nodeId, outputIndex, '候选结果已经变化，请重新选择。');
    if (!outputs) return;
    const { step } = outputs;
    if (!step) {
      const selectedOutputIndices = toggleOutput(outputs.set, outputIndex);
      const count = selectedOutputIndices.length;
      editing.patchCanvasNode(nodeId, { selectedOutputIndex: selectedOutputIndices[0], selectedOutputIndices });
      return showCanvasMessage(
        count > 0 ? `已选择 ${count} 张结果；下游会接收全部勾选图片。` : '已取消全部结果选择；下游暂时不会接收图片。',
      );
    }
    await storeChoice(nodeId, outputIndex, '保存候选结果选择失败。', async () => {
      await saving.saveQueue.flush();
      const selectedOutputIndices = toggleOutput(findOutputs(nodeId)?.set ?? outputs.set, outputIndex);
      const count = selectedOutputIndices.length;
      const source = requireSource(nodeId, outputIndex);
      await bridge.selectCanvasRunStepOutput({ source, selectedOutputIndices });
      await reloadRunSteps(step.runId);
      showCanvasMessage(
        count > 0 ? `当前商品已选择 ${count} 张结果；其他商品不受影响。` : '当前商品已取消全部结果选择。',
      );
    });
  }

  /** Takes an output off the canvas. */
  async function dismissCandidateOutput(nodeId: string, outputIndex: number): Promise<void> {
    if (guards.refuseDuringRunTransition('删除结果')) return;
    const outputs = findChoice(nodeId, outputIndex, '候选结果已经变化，请重新操作。');
    if (!outputs) return;
    const { step, storedNode, set } = outputs;
    if (!step) {
      const dismissed = uniqueValues([...(storedNode.dismissedOutputIndices ?? []), outputIndex]);
      const selectedOutputIndices = selectAfterDismissal(storedNode, set, outputIndex);
      editing.patchCanvasNode(nodeId, {
        dismissedOutputIndices: dismissed.toSorted((a, b) => a - b),
        selectedOutputIndex: selectedOutputIndices?.[0],
        selectedOutputIndices,
      });
      return showCanvasMessage('已从当前画布结果中删除；生成文件和历史记录仍保留。');
    }
    await storeChoice(nodeId, outputIndex, '删除候选结果失败。', async () => {
      await saving.saveQueue.flush();
      await bridge.dismissCanvasRunStepOutput({ source: requireSource(nodeId, outputIndex) });
      await reloadRunSteps(step.runId);
      showCanvasMessage('已从当前商品的画布结果中删除；其他商品和历史记录不受影响。');
    });
  }

  async function addCanvasResultToGallery(node: DisplayedCanvasNode, outputIndex?: number): Promise<void> {
    const state = store.get();
    const { galleryItems, onGalleryItemAdded } = state.props;
    const mediaType = nodeResultMediaType(node);
    const isVideo = mediaType === 'video';
    const imagePath = isVideo ? node.resultPath : buildCanvasImagePreview(state, node, outputIndex)?.filePath;
    if (!imagePath) return showCanvasMessage('当前节点还没有可加入图库的图片。');
    if (galleryItems.some((item) => item.imagePath === imagePath)) {
      return showCanvasMessage(isVideo ? '这个视频已经在个人图库中。' : '这张图片已经在个人图库中。');
    }
    const { title, providerId, modelId, jobId, presetId } = node;
    const origin = { providerId, modelId, jobId, presetId };
    try {
      onGalleryItemAdded(
        await bridge.addGalleryItem({ imagePath, mediaType, title: title || '无限画布结果', ...origin }),
      );
      showCanvasMessage(isVideo ? '视频已加入个人图库。' : '图片已加入个人图库。');
    } catch (error) {
      showCanvasMessage(errorMessage(error, '加入个人图库失败。'));
    }
  }

  return {
    nodeSelectedOutputIndex,
    nodeHasManualOverride,
    previewCanvasNode,
    openCanvasRepair,
    restoreGeneratedResult,
    setManualRevisionEnabled,
    toggleCandidateOutput,
    dismissCandidateOutput,
    addCanvasResultToGallery,
  };
}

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
  { selectedOutputIndices, selectedOutputIndex }: WorkflowNode,
  { candidates }: CanvasCandidateSet,
  dismissed: number,
): number[] | undefined {
  if (selectedOutputIndices) return selectedOutputIndices.filter((index) => index !== dismissed);
  if (selectedOutputIndex === undefined) return undefined;
  if (selectedOutputIndex !== dismissed) return [selectedOutputIndex];
  return candidates
    .map(({ outputIndex }) => outputIndex)
    .filter((index) => index !== dismissed)
    .slice(0, 1);
}
