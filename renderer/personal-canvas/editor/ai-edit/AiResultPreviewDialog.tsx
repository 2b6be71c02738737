/*
 * Shows one finished AI result in a preview frame, with tools for zoom, export and deletion beside
 * its facts and prompt. What is open and how far it is zoomed live in the editor state as
 * previewedAiTask and previewZoom, so the buttons, the wheel and the double click all change the
 * same zoom and the percentage follows. Closing means setting previewedAiTask to null, which both
 * the frame and a finished deletion do.
 */
import { Copy, Download, ImagePlus, Images, Maximize, Minus, Plus, Trash2 } from 'lucide-react';
import { useRef } from 'react';
import { toFileUrl } from '../../../utils/toFileUrl.ts';
import { Button } from '../../../ui/Button.tsx';
import { Facts } from '../../../ui/Facts.tsx';
import { IconButton } from '../../../ui/IconButton.tsx';
import { PrivateImage } from '../../../ui/PrivateImage.tsx';
import { qualityLabel } from '../../../works/displayNames.ts';
import { givenFileName } from '../../../../shared/fileNames.ts';
import { formatPreviewTime } from '../../../workspaces/preview/PreviewFacts.tsx';
import { PreviewFrame } from '../../../workspaces/preview/PreviewFrame.tsx';
import factStyles from '../../../workspaces/preview/PreviewFacts.module.css';
import { useWheel } from '../../../workspaces/preview/useWheel.ts';
import { clamp } from '../../../../shared/clamp.ts';
import type { AiEditAttachment } from '../editorProps.ts';
import { useEditor, useEditorState } from '../useEditor.ts';
import styles from './AiResultPreviewDialog.module.css';
import { readTaskPrompt } from './createAiTaskActions.ts';
import { type FinishedAiEditTask, isFinishedAiEdit } from './FinishedAiEditTask.ts';
import { formatAspectRatio } from './formatAspectRatio.ts';

export function AiResultPreviewDialog() {
  const task = useEditorState((state) => state.previewedAiTask);
  // The previewed task may lack a result; the check then renders nothing, and otherwise narrows
  // the type so that the parts below can read the result freely.
  return task && isFinishedAiEdit(task) ? <ResultPreview task={task} /> : null;
}

function ResultPreview({ task }: { task: FinishedAiEditTask }) {
  const { store } = useEditor();
  return (
    <PreviewFrame
      title="图片预览"
      navigation={null}
      tools={<PreviewTools task={task} />}
      facts={<ResultFacts task={task} />}
      footer="滚轮缩放，双击恢复完整视图"
      onClose={() => store.set({ previewedAiTask: null })}
    >
      <ResultStage imagePath={task.result.imagePath} />
    </PreviewFrame>
  );
}

/**
 * Builds the state change instead of applying it, so the buttons and the wheel share one range of
 * 50% to 400%. At 3.9, a step of 0.2 gives 4.1 and ends at 4.
 */
const setZoom = (zoom: number) => ({ previewZoom: clamp(zoom, 0.5, 4) });

function PreviewTools({ task }: { task: FinishedAiEditTask }) {
  const { store, aiTaskActions } = useEditor();
  const { zoom, isBusy } = useEditorState((state) => ({
    zoom: state.previewZoom,
    isBusy: state.busyAiTaskId === task.requestId,
  }));
  // The function form starts from the zoom stored at that moment and not from the one last
  // rendered, so quick clicks add up.
  const zoomBy = (step: number): void => store.set(({ previewZoom }) => setZoom(previewZoom + step));
  const remove = async (): Promise<void> => {
    // The preview closes only after the dismissal has settled; should it reject, the next line is
    // skipped and the preview stays open.
    await aiTaskActions.dismissAiTask(task);
    store.set({ previewedAiTask: null });
  };
  return (
    <>
      <IconButton icon={Minus} label="缩小" onClick={() => zoomBy(-0.2)} />
      <output>{Math.round(zoom * 100)}%</output>
      <IconButton icon={Plus} label="放大" onClick={() => zoomBy(0.2)} />
      <IconButton icon={Maximize} label="恢复完整视图" onClick={() => store.set({ previewZoom: 1 })} />
      <Button icon={Download} disabled={isBusy} onClick={() => void aiTaskActions.exportAiResult(task, 'file')}>
        导出
      </Button>
      <Button icon={ImagePlus} disabled={isBusy} onClick={() => void aiTaskActions.placeAiResultOnCanvas(task, false)}>
        加入画布
      </Button>
      <Button icon={Images} disabled={isBusy} onClick={() => void aiTaskActions.exportAiResult(task, 'gallery')}>
        加入图库
      </Button>
      <IconButton icon={Trash2} label="删除生成结果" isDanger disabled={isBusy} onClick={() => void remove()} />
    </>
  );
}

function ResultStage({ imagePath }: { imagePath: string }) {
  const { store } = useEditor();
  const zoom = useEditorState((state) => state.previewZoom);
  const stageRef = useRef<HTMLDivElement>(null);
  useWheel(stageRef, (event) => {
    // Keeps the wheel from also scrolling what lies around the stage. This only works in a
    // listener that isn't passive, and React registers its own onWheel as passive.
    event.preventDefault();
    // Steps are factors here and not fixed amounts, so they grow with the zoom: 1 becomes 0.88 or
    // 1.12, and 4 becomes 3.52. In and out don't cancel exactly, as 0.88 × 1.12 is about 0.986.
    store.set(({ previewZoom }) => setZoom(previewZoom * (event.deltaY > 0 ? 0.88 : 1.12)));
  });
  return (
    <div ref={stageRef} className={styles.stage} onDoubleClick={() => store.set({ previewZoom: 1 })}>
      <PrivateImage src={toFileUrl(imagePath)} alt="AI 完整生成结果" style={{ transform: `scale(${zoom})` }} />
    </div>
  );
}

function ResultFacts({ task }: { task: FinishedAiEditTask }) {
  const { aiTaskActions } = useEditor();
  const { result, updatedAt, createdAt, quality, aspectRatio } = task;
  // The attachment can be missing and is cast without a check, so its fields count as optional.
  // Missing annotations become an empty list, and a missing scope is shown as the selected
  // picture.
  const { inputScope, annotations = [] } = (task.attachment ?? {}) as Partial<AiEditAttachment>;
  const { width, height } = result.dimensions;
  const prompt = readTaskPrompt(task);
  // Without an update time the creation time is shown, and without a quality the task counts as
  // high.
  const facts = {
    模型: 'GPT Image 2',
    分辨率: `${width} × ${height}`,
    生成时间: formatPreviewTime(updatedAt || createdAt),
    比例: formatAspectRatio(width, height, aspectRatio),
    清晰度: qualityLabel(quality ?? 'high'),
    输入范围: inputScope === 'canvas' ? '整个画布' : '选中图片',
  };
  const fileName = givenFileName(result.imagePath, 'AI 修图结果.png');
  return (
    <aside aria-label="图片生成信息" className={factStyles.facts}>
      <h3 title={fileName} className={factStyles.name}>
        {fileName}
      </h3>
      <Facts facts={facts} />
      <div className={factStyles.heading}>
        <h3>本张修图提示词</h3>
        <Button size="small" icon={Copy} disabled={!prompt} onClick={() => void aiTaskActions.copyPreviewPrompt()}>
          复制
        </Button>
      </div>
      <p className={factStyles.prompt}>{prompt || '该历史结果未记录整体提示词'}</p>
      <div className={factStyles.heading}>
        <h3>区域注释</h3>
        <span>{annotations.length} 条</span>
      </div>
      {annotations.length === 0 && <p className={factStyles.prompt}>本次生成没有区域注释</p>}
      <ol className={styles.annotations}>
        {annotations.map(({ text, referenceImageName }, index) => (
          // oxlint-disable-next-line react/no-array-index-key -- the list is never changed
          <li key={index}>
            <strong>#{index + 1}</strong> <span>{text}</span>
            {referenceImageName && <small>参考图：{referenceImageName}</small>}
          </li>
        ))}
      </ol>
    </aside>
  );
}
