/*
 * Cancels the running order of a single node in two stages: the wish is marked on the node's
 * shared entry in localGenerations, then sent once the ids it needs are known. Progress reports
 * supply the job id, and with it a picture's delayed cancel goes out.
 */
import type { VideoProgress } from '../../../shared/records/generation.ts';
import { combineStops } from '../../utils/combineStops.ts';
import type { CanvasContext, LocalNodeGeneration } from '../CanvasContext.ts';

const mediumNames = { prompt: '提示词', video: '视频', image: '图片' } as const;

export type NodeCancels = ReturnType<typeof createNodeCancels>;

/** Calls off what single nodes have ordered. */
export function createNodeCancels({ store, bridge, localGenerations, showCanvasMessage }: CanvasContext) {
  function findMedium(nodeId: string): keyof typeof mediumNames {
    // Other kinds, and a node no longer in the project, count as pictures.
    const kind = store.get().project.workflowNodes.find(({ id }) => id === nodeId)?.kind;
    if (kind === 'promptExtract') return 'prompt';
    return kind === 'video' ? 'video' : 'image';
  }

  async function cancelCanvasNode(nodeId: string): Promise<void> {
    const generation = localGenerations.get(nodeId);
    if (!generation) return showCanvasMessage('当前节点没有可取消的本地任务。');
    if (generation.cancelRequested) return showCanvasMessage('当前节点正在取消，请等待云端确认。');
    // Set before sending: with no request open yet nothing is sent, and this mark alone makes
    // openRequest refuse the order.
    generation.cancelRequested = true;
    showCanvasMessage(`正在取消${mediumNames[findMedium(nodeId)]}生成，请稍候…`);
    await sendCancel(generation);
  }

  /** An order that isn't on its way yet sees the wish by itself; that of a picture is cancelled by its job. */
  async function sendCancel(generation: LocalNodeGeneration): Promise<void> {
    const { nodeId, requestId, jobId } = generation;
    const medium = findMedium(nodeId);
    if (!requestId || (medium === 'image' && !jobId)) return;
    try {
      if (medium === 'prompt') await bridge.cancelPromptRequest(requestId);
      else if (medium === 'video') await bridge.cancelVideoRequest(requestId);
      else await bridge.cancelProductJob(jobId!);
    } catch {
      // Cleared so that the next click sends again instead of being told to wait.
      generation.cancelRequested = false;
      const subject = medium === 'image' ? '' : mediumNames[medium];
      const comfort = medium === 'prompt' ? '' : '；系统不会因此创建新任务';
      showCanvasMessage(`${subject}取消请求暂未完成，可点击“取消”重试${comfort}。`);
    }
  }

  /** The first report of a job tells which request it belongs to. */
  function followJob({ requestId, jobId }: VideoProgress): void {
    // Without the check for undefined, a report lacking a request id would match an entry that has
    // ordered nothing yet. An entry with a job is skipped until openRequest clears its job id for
    // the next order.
    const generation = [...localGenerations.values()].find(
      (candidate) => !candidate.jobId && candidate.requestId !== undefined && candidate.requestId === requestId,
    );
    if (!generation) return;
    generation.jobId = jobId;
    if (generation.cancelRequested) void sendCancel(generation);
  }

  const start = (): (() => void) =>
    combineStops(
      bridge.onGenerationProgress((report) => 'jobId' in report && followJob(report)),
      bridge.onVideoProgress(followJob),
    );

  return { cancelCanvasNode, start };
}
