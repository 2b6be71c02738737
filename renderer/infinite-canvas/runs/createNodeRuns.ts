import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import type { LocalNodeGeneration } from '../CanvasContext.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { createId } from '../../utils/createId.ts';
import { isGenerationNodeKind, isModelNodeKind } from '../nodes/nodeKinds.ts';
import type { NodeCancels } from './createNodeCancels.ts';
import { createNodeRequests } from './createNodeRequests.ts';
import { deriveDisplayedNodes } from './displayedNodes.ts';
import {
  addResultsToNode,
  applyLocalNodeRun,
  buildManualCanvasRunNotice,
  nodeRunButtonState,
} from './localNodeRuns.ts';
import { markStaleNodes, staleConfigFields, type StaleScope } from './markStaleNodes.ts';
import { isWorkflowRunning } from './runSelection.ts';

export type NodeRuns = ReturnType<typeof createNodeRuns>;

/** Runs single nodes: orders what they make and puts it into the open project. */
export function createNodeRuns(core: CanvasCore, { cancelCanvasNode }: NodeCancels) {
  const { store, localGenerations, showCanvasMessage, editing, saving } = core;
  const { executeTextNode, executeGenerationNode } = createNodeRequests(core);
  /** What is under way, for those who wait for a node. */
  const endings = new Map<string, Promise<void>>();

  const findNode = (nodeId: string): WorkflowNode | undefined =>
    store.get().project.workflowNodes.find(({ id }) => id === nodeId);

  /** False once another project was opened: nothing of the run belongs there. */
  const isCurrent = (generation: LocalNodeGeneration): boolean =>
    localGenerations.get(generation.nodeId) === generation && store.get().project.id === generation.projectId;

  /** Without an undo entry: the run has one for all that it writes. */
  function writeNode(nodeId: string, patch: Partial<WorkflowNode>, scope: StaleScope = 'none'): void {
    const project = applyLocalNodeRun(store.get().project, nodeId, patch, new Date().toISOString());
    const { workflowNodes: nodes, workflowEdges: edges } = project;
    const workflowNodes = markStaleNodes({ nodes, edges, changedNodeId: nodeId, scope });
    store.set({ project: { ...project, workflowNodes }, dirty: true });
  }

  /** The run button of a card: starts the node, or asks to cancel it. */
  async function runCanvasNode(nodeId: string): Promise<void> {
    const node = findNode(nodeId);
    if (!node || !isModelNodeKind(node.kind)) return;
    switch (nodeRunButtonState(node, localGenerations.get(nodeId), isWorkflowRunning(store.get()))) {
      case 'cancel':
        return cancelCanvasNode(nodeId);
      case 'canceling':
        return showCanvasMessage('当前节点正在取消，请等待云端确认。');
      case 'running':
        return showCanvasMessage('当前节点由持续工作流运行器处理；请等待完成，或使用顶部“停止运行”终止工作流。');
      case 'run': {
        const ending = startNode(nodeId).finally(() => endings.delete(nodeId));
        endings.set(nodeId, ending);
        return ending;
      }
    }
  }

  /** As part of a range: a node that is already at work is waited for, not ordered again. */
  const runOrAwaitNode = (nodeId: string): Promise<void> => endings.get(nodeId) ?? runCanvasNode(nodeId);

  async function startNode(nodeId: string): Promise<void> {
    const projectId = store.get().project.id;
    const generation: LocalNodeGeneration = { nodeId, projectId, operationId: createId(), cancelRequested: false };
    localGenerations.set(nodeId, generation);
    store.set(({ localRunningNodeIds }) => ({ localRunningNodeIds: [...localRunningNodeIds, nodeId] }));
    try {
      if (await isReadyToOrder(generation)) await executeNode(generation);
    } finally {
      if (localGenerations.get(nodeId) === generation) {
        localGenerations.delete(nodeId);
        store.set(({ localRunningNodeIds }) => ({
          localRunningNodeIds: localRunningNodeIds.filter((id) => id !== nodeId),
        }));
      }
    }
  }

  /** What is paid needs a project that exists: a draft is saved before its first run. */
  async function isReadyToOrder(generation: LocalNodeGeneration): Promise<boolean> {
    if (!store.get().project.draft) return true;
    showCanvasMessage('首次运行前正在保存无限画布…');
    const isSaved = Boolean(await saving.saveInfiniteCanvas());
    const node = findNode(generation.nodeId);
    const refuse = (reason: string): false => {
      showCanvasMessage(reason);
      return false;
    };
    if (!isSaved) return refuse('无限画布保存失败，未启动生成任务。');
    if (!node || !isModelNodeKind(node.kind)) return refuse('保存后的画布中未找到当前节点，未启动生成任务。');
    return !generation.cancelRequested || refuse('已取消，本次生成任务尚未提交。');
  }

  async function executeNode(generation: LocalNodeGeneration): Promise<void> {
    const { nodeId } = generation;
    // What the user sees flows on, also where a run of the workflow has made it.
    const nodes = deriveDisplayedNodes(store.get());
    const { workflowEdges: edges } = store.get().project;
    const node = findNode(nodeId)!;
    const { title } = node;
    editing.pushUndoSnapshot();
    // Whatever marks it from here on came too late for this run.
    writeNode(nodeId, { status: 'running', error: undefined, stale: false });
    showCanvasMessage(`正在运行：${title}`);

    let written = findNode(nodeId)!;
    let isEdited = false;
    /** Paid results reach the node at once, whatever becomes of the rest. Settings changed meanwhile stay the user's. */
    const onResults = (results: Partial<WorkflowNode>): void => {
      const current = findNode(nodeId);
      if (!current || !isCurrent(generation)) return;
      const patch = { ...addResultsToNode(current, results), resultsMadeAt: new Date().toISOString() };
      for (const field of staleConfigFields.filter((name) => current[name] !== written[name])) {
        isEdited = true;
        delete patch[field];
      }
      writeNode(nodeId, patch, 'downstream');
      written = findNode(nodeId)!;
      store.set({ isRunPinned: false });
      // The next product may take minutes.
      void saving.saveInfiniteCanvas({ silent: true });
    };

    try {
      const execute = isGenerationNodeKind(node.kind) ? executeGenerationNode : executeTextNode;
      await execute({ generation, node, nodes, edges, onResults });
      if (!isCurrent(generation)) return;
      if (generation.cancelRequested) throw new Error('当前节点已取消。');
    } catch (error) {
      if (isCurrent(generation)) failNode(generation, node, errorMessage(error, '节点运行失败。'));
      return;
    }
    writeNode(nodeId, { stale: isEdited || findNode(nodeId)?.stale, status: 'done', error: undefined });
    const { resultPath } = findNode(nodeId) ?? {};
    await saving.saveInfiniteCanvas({ message: `${title} 已运行完成。`, refreshStatus: true });
    notify(generation, node, 'completed', resultPath);
  }

  function failNode(generation: LocalNodeGeneration, node: WorkflowNode, reason: string): void {
    const { cancelRequested } = generation;
    const stale = node.stale || findNode(node.id)?.stale;
    const outcome: Partial<WorkflowNode> = cancelRequested
      ? { status: 'ready', error: undefined }
      : { status: 'failed', error: reason };
    writeNode(node.id, { ...outcome, stale });
    void saving.saveInfiniteCanvas({ silent: true, refreshStatus: true });
    showCanvasMessage(cancelRequested ? '已取消当前节点。' : reason);
    if (!cancelRequested) notify(generation, node, 'failed');
  }

  function notify(
    { projectId, operationId }: LocalNodeGeneration,
    { kind, title: name }: WorkflowNode,
    status: 'completed' | 'failed',
    path?: string,
  ): void {
    if (!isGenerationNodeKind(kind)) return;
    const scope = kind === 'video' ? 'video' : 'image';
    const { category, id, title, body } = buildManualCanvasRunNotice(projectId, operationId, scope, status, name);
    store.get().props.onTaskSystemNotification(category, id, title, body, path);
  }

  function start(): () => void {
    const stop = store.watch(
      ({ localRunningNodeIds }) => [localRunningNodeIds.length > 0],
      () => store.get().props.onGenerationActivityChange(store.get().localRunningNodeIds.length > 0),
    );
    return () => {
      stop();
      store.get().props.onGenerationActivityChange(false);
    };
  }

  return { runCanvasNode, runOrAwaitNode, start };
}
