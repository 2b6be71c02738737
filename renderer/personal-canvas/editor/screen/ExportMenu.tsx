/*
 * Offers the export of the canvas or of a single picture. The menu around the button decides when
 * the popover opens and closes, while its target, format and running action live in the editor
 * state, where other parts of the editor can set them too. The popover reads that state, warns of
 * pictures that would be absent from the result, and hands the chosen action to the exporting
 * commands.
 */
import { Check, Download, Images, PackageCheck, Replace, X } from 'lucide-react';
import { useLayoutEffect, useRef } from 'react';
import { Button } from '../../../ui/Button.tsx';
import { IconButton } from '../../../ui/IconButton.tsx';
import { classNames } from '../../../ui/classNames.ts';
import { documentHasActiveAdjustments } from '../../engine/layers/psdLayers.ts';
import type { PersonalCanvasExportFormat } from '../editorProps.ts';
import { isEditorIdle } from '../isEditorIdle.ts';
import { listMissingLayers, quoteLayerNames } from '../listMissingLayers.ts';
import { useEditor, useEditorState } from '../useEditor.ts';
import styles from './ExportMenu.module.css';

/**
 * The format choices appear in this order, labelled with the id in capitals, so 'jpg' reads JPG.
 */
const formats: PersonalCanvasExportFormat[] = ['png', 'jpg', 'webp', 'psd'];

/** The export button with its popover, which opens as soon as the pointer or the focus comes to it. */
export function ExportMenu() {
  const { exporting } = useEditor();
  const { isOpen, isIdle } = useEditorState((state) => ({
    isOpen: state.exportPopover.open,
    isIdle: isEditorIdle(state),
  }));
  // Does nothing while the popover is open, so entering the area can't reopen one that was opened
  // for a single layer without its target.
  const open = (): void => {
    if (!isOpen && isIdle) exporting.openExportPopover();
  };
  // When the popover goes, the button inherits the focus, which must not open it again.
  const isClosingRef = useRef(false);
  // The cleanup runs in the commit that takes the popover away. The flag stays up until the
  // timeout fires, so a focus event that arrives before then is ignored by onFocus. The pointer
  // isn't held back by it: onPointerEnter calls open directly.
  useLayoutEffect(() => {
    if (!isOpen) return;
    return () => {
      isClosingRef.current = true;
      setTimeout(() => (isClosingRef.current = false));
    };
  }, [isOpen]);
  return (
    <div
      className={styles.area}
      onPointerEnter={open}
      onPointerLeave={exporting.closeExportPopover}
      onFocus={() => !isClosingRef.current && open()}
      onBlur={({ currentTarget, relatedTarget }) => {
        // Focus that moves between the button and the popover stays inside the area and closes
        // nothing. With no next element, relatedTarget is null, contains gives false, and the
        // popover closes.
        if (!currentTarget.contains(relatedTarget)) exporting.closeExportPopover();
      }}
    >
      <Button variant="primary" icon={Download} disabled={!isIdle} onClick={() => exporting.openExportPopover()}>
        导出
      </Button>
      {isOpen && <ExportPopover />}
    </div>
  );
}

function ExportPopover() {
  const { exporting } = useEditor();
  // The spread supplies target, format and workingAction. Replacing is possible only if the editor
  // was given an onReplaceSource handler.
  const { target, format, workingAction, canReplace, hasAdjustments } = useEditorState((state) => ({
    ...state.exportPopover,
    canReplace: Boolean(state.props.onReplaceSource),
    hasAdjustments: documentHasActiveAdjustments(state.document.layers),
  }));
  // Hidden layers are left out of the warning, and for a single picture the filter leaves no
  // layers at all.
  const missing = useEditorState((state) =>
    quoteLayerNames(listMissingLayers(state).filter(({ visible }) => visible && target.kind === 'canvas')),
  );
  // One action runs at a time: while it does, the formats, the close button and all three actions
  // are disabled, but only the button of the running action shows itself as busy.
  const isBusy = workingAction !== null;
  // The tabIndex of -1 lets a press on plain text focus the dialog, so the focus stays inside the
  // area and the blur handler of the menu doesn't close it.
  return (
    <div className={styles.bridge}>
      <div role="dialog" aria-label="导出修复图片" tabIndex={-1} className={classNames('floating', styles.popover)}>
        <header className={styles.head}>
          <PackageCheck size={16} className="muted" aria-hidden />
          <strong>{target.kind === 'image' ? '单独导出图片' : '完成修复'}</strong>
          <IconButton
            icon={X}
            label="关闭导出选项"
            size="small"
            disabled={isBusy}
            onClick={exporting.closeExportPopover}
          />
        </header>
        <fieldset disabled={isBusy} className={styles.formats}>
          <legend className="quiet">选择导出格式</legend>
          {formats.map((id) => (
            <label key={id} className={styles.format}>
              <input
                type="radio"
                name="retouch-export-format"
                className="visually-hidden"
                checked={id === format}
                onChange={() => exporting.changePopover({ format: id })}
              />
              {id.toUpperCase()}
              {id === format && <Check size={14} aria-hidden />}
            </label>
          ))}
        </fieldset>
        {format === 'psd' && (
          <p className="quiet">
            PSD 保留独立像素图层、图层名称与透明度，文字和蒙版效果栅格化。
            {target.kind === 'canvas' && hasAdjustments && '自定义调整保存在合成预览中，原图层保留于隐藏组；'}
            不会修改当前画布。
          </p>
        )}
        {missing && (
          <p role="alert" className="quiet danger">
            {missing}的图片暂时无法读取，现在导出的内容会缺少它。
          </p>
        )}
        <div className={styles.actions}>
          <Button
            icon={Replace}
            isBusy={workingAction === 'replace'}
            disabled={isBusy || !canReplace}
            title={canReplace ? '用当前导出内容替换来源节点' : '当前图片不是无限画布节点，不能替换节点'}
            onClick={() => void exporting.runExportAction('replace')}
          >
            替换节点
          </Button>
          <Button
            icon={Images}
            isBusy={workingAction === 'new'}
            disabled={isBusy}
            onClick={() => void exporting.runExportAction('new')}
          >
            加入个人图库
          </Button>
          <Button
            variant="primary"
            icon={Download}
            isBusy={workingAction === 'export'}
            disabled={isBusy}
            onClick={() => void exporting.runExportAction('export')}
          >
            导出文件
          </Button>
        </div>
      </div>
    </div>
  );
}
