/*
 * Hands finished results over to other parts of the app through callbacks in the store's props.
 * Whether a node's result is a video or an image decides which preview is built and which wording
 * is shown; a missing result ends in a message. Opening the retouch editor is the one path that
 * holds a run transition, since it has to save before it leaves the canvas. Adding to the gallery
 * leaves the project as it is.
 */
import { errorMessage } from '../../utils/errorMessage.ts';
import type { ImagePreviewRecord } from '../../works/previewRecords.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { deriveDisplayedNodes, type DisplayedCanvasNode } from '../runs/displayedNodes.ts';
import {
  buildCanvasImagePreview,
  buildCanvasVideoPreview,
  buildGatheredImagePreview,
  findRepairSource,
} from './canvasPreviews.ts';
import { nodeResultMediaType } from './nodeKinds.ts';

/** Takes what the nodes have made to the preview, the retouch editor and the gallery. */
export function createNodeResults({ store, bridge, guards, saving, showCanvasMessage }: CanvasCore) {
  function previewCanvasNode(node: DisplayedCanvasNode, outputIndex?: number): void {
    const state = store.get();
    const { onPreviewVideo, onPreviewImage } = state.props;
    if (nodeResultMediaType(node) === 'video') {
      const record = buildCanvasVideoPreview(node);
      if (!record) return showCanvasMessage('当前节点还没有可预览的视频。');
      // The viewer gets the videos of the other displayed nodes too; nodes without one yield null
      // and are filtered out.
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
    const source = findRepairSource(store.get(), nodeId, outputIndex);
    if (!source) return showCanvasMessage('当前节点没有可修复的图片。');
    // Once this succeeds the transition is held, so whatever follows must stay inside the try for
    // the finally to release it.
    if (!guards.beginRunTransition()) return;
    try {
      const project = await saving.ensureCanvasSaved();
      if (!project) return;
      store.set({ nodeMenu: null });
      // Project id and revision come from the saved project and are spread last, so they replace
      // those in the source, which was read before the save.
      store.get().props.onOpenRepair({ ...source, projectId: project.id, graphRevision: project.graphRevision });
    } finally {
      guards.endRunTransition();
    }
  }

  async function addCanvasResultToGallery(node: DisplayedCanvasNode, outputIndex?: number): Promise<void> {
    const state = store.get();
    const { galleryItems, onGalleryItemAdded } = state.props;
    const mediaType = nodeResultMediaType(node);
    const isVideo = mediaType === 'video';
    // A video is taken from the node's result path. For an image the preview is built first, as it
    // resolves which output the index means.
    const imagePath = isVideo ? node.resultPath : buildCanvasImagePreview(state, node, outputIndex)?.filePath;
    if (!imagePath) return showCanvasMessage('当前节点还没有可加入图库的图片。');
    // The file path decides what counts as a duplicate, whatever title or node it came from.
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

  return { previewCanvasNode, openCanvasRepair, addCanvasResultToGallery };
}
