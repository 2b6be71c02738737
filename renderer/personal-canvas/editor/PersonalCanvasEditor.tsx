/*
 * Builds one editor object per mounted component and hands it to the parts of the screen through
 * context. The props go into the editor's store after each change, where controllers and
 * components find the newest ones. The frame below lays out the bars, side panels, canvas and
 * dialogs, which take no props for the picture and read the shared state themselves.
 */
import { type CSSProperties, useEffect, useLayoutEffect, useState } from 'react';
import { AiEditConfirmDialog } from './ai-edit/AiEditConfirmDialog.tsx';
import { AiPanel } from './ai-edit/AiPanel.tsx';
import { AiResultPreviewDialog } from './ai-edit/AiResultPreviewDialog.tsx';
import { createEditor } from './createEditor.ts';
import type { PersonalCanvasEditorProps } from './editorProps.ts';
import styles from './PersonalCanvasEditor.module.css';
import { CanvasArea } from './screen/CanvasArea.tsx';
import { EditorToast } from './screen/EditorToast.tsx';
import { LayerContextMenu } from './screen/LayerContextMenu.tsx';
import { StatusBar } from './screen/StatusBar.tsx';
import { ToolSidebar } from './screen/ToolSidebar.tsx';
import { TopBar } from './screen/TopBar.tsx';
import { EditorReference, useEditor, useEditorState } from './useEditor.ts';

/** The retouch editor of one picture. */
export function PersonalCanvasEditor(props: PersonalCanvasEditorProps) {
  // Created once per mount. Another initialDocument on a later render changes the stored props but
  // starts no new editor; for that the parent has to change the key.
  const [editor] = useState(() => createEditor(props));
  // Runs before the passive effect that starts the editor, so start finds current props.
  useLayoutEffect(() => editor.store.set({ props }), [editor, props]);
  useEffect(() => editor.start(), [editor]);
  return (
    <EditorReference value={editor}>
      <EditorFrame />
    </EditorReference>
  );
}

function EditorFrame() {
  // Widths are plain numbers in the state; the unit is added below, so 280 reaches the stylesheet
  // as "280px".
  const { left, right } = useEditorState((state) => state.panelWidths);
  return (
    <div
      role="region"
      aria-label="AI修图图片编辑器"
      className={styles.editor}
      style={{ '--left': `${left}px`, '--right': `${right}px` } as CSSProperties}
    >
      <TopBar />
      <div className={styles.left}>
        <ToolSidebar />
        <PanelResizer side="left" label="调整左侧栏宽度" />
      </div>
      <CanvasArea />
      <StatusBar />
      <div className={styles.right}>
        <PanelResizer side="right" label="调整右侧栏宽度" />
        <AiPanel />
      </div>
      <LayerContextMenu />
      <EditorToast />
      <AiResultPreviewDialog />
      <AiEditConfirmDialog />
    </div>
  );
}

function PanelResizer({ side, label }: { side: 'left' | 'right'; label: string }) {
  // The bar keeps no width of its own. It passes the native event on, and the frame draws whatever
  // panelWidths then holds.
  const { panels } = useEditor();
  return (
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label={label}
      title={`拖动${label}`}
      className={styles.resizer}
      onPointerDown={({ nativeEvent }) => panels.startPanelResize(nativeEvent, side)}
    />
  );
}
