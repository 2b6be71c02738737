/*
 * Runs an export from the popover to the final message: takes a snapshot, has the project saved,
 * draws the whole canvas or one image layer to a blob, and hands that to the callback for the
 * action. `workingAction` in the popover state is the lock for all of this: while it is set, a
 * second run is refused, and requests to open or close the popover do nothing. An error on the way
 * becomes the message for the user.
 */
import { errorMessage } from '../../../utils/errorMessage.ts';
import { effectiveCropRect } from '../../engine/geometry/cropGeometry.ts';
import type { ImageLayer, PersonalCanvasDocument } from '../../engine/document/PersonalCanvasDocument.ts';
import type { DocumentRenderer } from '../../engine/DocumentRenderer.ts';
import type { createSaving } from '../createSaving.ts';
import type { EditorContext } from '../EditorContext.ts';
import type { PersonalCanvasExportRequest } from '../editorProps.ts';
import type { ExportAction, ExportPopoverState } from '../EditorState.ts';
import { renderImageLayerExport } from './renderImageLayerExport.ts';
import { renderTiledExport } from './renderTiledExport.ts';
import { toFileTitle } from './toFileTitle.ts';

const wholeCanvas = { kind: 'canvas' } as const;

/** Brings the picture, or one image layer alone, out of the editor. */
export function createExporting({ store, tellOutcome }: EditorContext, saving: ReturnType<typeof createSaving>) {
  const changePopover = (change: Partial<ExportPopoverState>): void =>
    store.set(({ exportPopover }) => ({ exportPopover: { ...exportPopover, ...change } }));

  function openExportPopover(target: ExportPopoverState['target'] = wholeCanvas): void {
    if (!store.get().exportPopover.workingAction) changePopover({ open: true, target });
  }

  function closeExportPopover(): void {
    if (!store.get().exportPopover.workingAction) changePopover({ open: false, target: wholeCanvas });
  }

  /** A failure leaves the popover open, so that the user can choose otherwise. */
  async function runExportAction(action: ExportAction): Promise<boolean> {
    const { rasterEngine, document, exportPopover } = store.get();
    // No await lies between this check and the line that sets `workingAction`, so two quick
    // presses can't both get through.
    if (!rasterEngine || exportPopover.workingAction) return false;
    changePopover({ workingAction: action });
    try {
      // The file shows what stands there now: the user goes on editing while it is drawn.
      const message = await exportPicture(rasterEngine.takeSnapshot(document), document, action, exportPopover);
      tellOutcome(message, 'success');
      // `closeExportPopover` would do nothing here, as `workingAction` stays set until the
      // `finally` block.
      changePopover({ open: false, target: wholeCanvas });
      return true;
    } catch (error) {
      tellOutcome(errorMessage(error, '导出失败，请重试。'), 'error');
      return false;
    } finally {
      changePopover({ workingAction: null });
      store.set({ processingState: null });
    }
  }

  /** Returns what to tell the user, who may have left the editor by then. */
  async function exportPicture(
    picture: DocumentRenderer,
    document: PersonalCanvasDocument,
    action: ExportAction,
    { target, format: chosen }: ExportPopoverState,
  ): Promise<string> {
    const showProgress = (progress: number): void =>
      store.set({ processingState: { label: '正在按原始尺寸分块合成…', progress } });
    if (target.kind === 'image') store.set({ processingState: { label: '正在处理选中的图片元素…', progress: 2 } });
    else showProgress(2);
    // Nobody leaves before everything is saved, or given up.
    if (!(await saving.savePersonalCanvas('auto')) && store.get().rasterEngine) {
      // Once the editor is closed, `rasterEngine` is null, and the export goes on even if the save
      // did not succeed.
      throw new Error('请先成功保存修复内容，再进行导出或节点替换。');
    }

    // Read after the save, so that the request carries the project id that stands then.
    const { currentProjectId: projectId, props } = store.get();
    // The chosen format counts for `export` alone; `new` and `replace` hand over a PNG.
    const format = action === 'export' ? chosen : 'png';
    // Sought in the document that belongs to the snapshot, so a layer deleted since then can still
    // be exported.
    const layer = target.kind === 'image' ? findImageLayer(document, target.layerId) : null;
    // A share of 0.5 shows as 48 and a full one as 96, where the progress stays while the blob is
    // handed over.
    const blob = layer
      ? await renderImageLayerExport(picture, document, layer, format)
      : await renderTiledExport(picture, document, format, (share) => showProgress(Math.round(share * 96)));
    const title = toFileTitle(layer ? layer.name : props.source.title);
    // A title of `cat` gives `cat-已修复.png` for the canvas and `cat-单独导出.png` for a single layer.
    const fileName = `${title}-${layer ? '单独导出' : '已修复'}.${format}`;
    const request: PersonalCanvasExportRequest = { projectId, title, document, blob, format, fileName };

    if (action === 'new') {
      await props.onSaveAsNewImage(request);
      return '已保存为新图片并加入个人图库。';
    }
    if (action === 'replace') {
      if (!props.onReplaceSource) throw new Error('当前图片不是无限画布节点，不能替换节点。');
      await props.onReplaceSource(request);
      return '已替换当前节点，可随时恢复生成结果。';
    }
    await props.onExport(request);
    if (layer) return `已单独导出“${layer.name}”。`;
    const { width, height } = effectiveCropRect(document.cropRect, document.width, document.height);
    return `图片已按当前裁剪范围 ${width} × ${height}px 导出。`;
  }

  return { openExportPopover, closeExportPopover, changePopover, runExportAction };
}

function findImageLayer({ layers }: PersonalCanvasDocument, layerId: string): ImageLayer {
  const layer = layers.find(({ id }) => id === layerId);
  // Covers both an id that isn't found and a layer of another kind.
  if (layer?.kind !== 'image') throw new Error('要单独导出的图片元素已经不存在。');
  return layer;
}
