/*
 * Puts pictures from a file dialog or a drop into a node and then saves the canvas. A picture is
 * first fetched through the bridge, which takes time, so a run transition is checked for before
 * and after the wait. The change itself goes through one patch step that records undo and maps
 * over the project as it is at that moment. Errors end as a message on the canvas.
 */
import type { ImportedImage } from '../../../shared/records/images.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';

/** Gives nodes the user's own pictures: an upload node its image, an image node its reference. */
export function createNodePictures({ store, bridge, editing, guards, saving, showCanvasMessage }: CanvasCore) {
  /** On the newest project: choosing and importing take time. Results behind the node keep their marks. */
  function patchNode(nodeId: string, change: (node: WorkflowNode) => Partial<WorkflowNode>): void {
    // The snapshot comes before the change, so that it holds the node without the new picture.
    editing.pushUndoSnapshot();
    editing.changeProject({
      workflowNodes: store
        .get()
        .project.workflowNodes.map((node) => (node.id === nodeId ? { ...node, ...change(node) } : node)),
    });
  }

  // Source and result get the same path, because the picture is the node's output as it stands.
  // Kinds other than upload keep their title.
  const placeUploadedImage = (nodeId: string, { sourceImagePath, dimensions }: ImportedImage): void =>
    patchNode(nodeId, ({ kind, title }) => ({
      sourcePath: sourceImagePath,
      resultPath: sourceImagePath,
      sourceDimensions: dimensions,
      resultMediaType: 'image',
      status: 'done',
      title: kind === 'upload' ? '上传原图' : title,
    }));

  async function pickUploadNodeImage(nodeId: string): Promise<void> {
    if (guards.refuseDuringRunTransition('修改节点图片')) return;
    try {
      const image = await bridge.selectImage();
      // Nothing chosen ends quietly. The guard is asked again because a run may have begun to
      // start or stop while the dialog was open.
      if (!image || guards.refuseDuringRunTransition('修改节点图片')) return;
      placeUploadedImage(nodeId, image);
      showCanvasMessage('图片已放入节点。');
      // The save is not waited for here, unlike after a drop.
      void saving.saveInfiniteCanvas({ message: '图片已放入节点并保存。' });
    } catch (error) {
      showCanvasMessage(errorMessage(error, '上传图片失败。'));
    }
  }

  async function dropUploadNodeImage(nodeId: string, [path]: readonly string[]): Promise<void> {
    // The first dropped path is used and further ones are ignored; an empty drop does nothing.
    if (!path || guards.refuseDuringRunTransition('修改节点图片')) return;
    try {
      const image = await bridge.importImage(path);
      if (guards.refuseDuringRunTransition('修改节点图片')) return;
      placeUploadedImage(nodeId, image);
      await saving.saveInfiniteCanvas({ message: '图片已直接放入上传节点。' });
    } catch (error) {
      showCanvasMessage(errorMessage(error, '拖入上传节点失败。'));
    }
  }

  async function selectNodeReferenceImage(nodeId: string): Promise<void> {
    if (guards.refuseDuringRunTransition('修改节点参考图')) return;
    try {
      const image = await bridge.selectImage();
      if (image) await setNodeReferenceImage(nodeId, image.sourceImagePath, '节点参考图已设置，仅用于当前节点。');
    } catch (error) {
      showCanvasMessage(errorMessage(error, '上传节点参考图失败。'));
    }
  }

  async function setNodeReferenceImage(nodeId: string, path: string | undefined, message: string): Promise<void> {
    // This also covers the time the dialog was open in selectNodeReferenceImage. An undefined path
    // takes the reference away.
    if (store.get().runTransitionActive) {
      return showCanvasMessage('正在切换工作流运行状态，本次节点参考图修改未应用。');
    }
    patchNode(nodeId, () => ({ referenceImagePath: path }));
    await saving.saveInfiniteCanvas({ message });
  }

  return { pickUploadNodeImage, dropUploadNodeImage, selectNodeReferenceImage, setNodeReferenceImage };
}
