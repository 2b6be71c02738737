/*
 * Lays out the given tools as buttons and marks the one that the editor's state names as active. A
 * click goes to the tool switch, except for `image`, which starts picking a picture instead. The
 * buttons are disabled while the editor is busy, and `move` isn't toggleable, so its button never
 * offers to be put down.
 */
import type { LucideIcon } from 'lucide-react';
import type { EditorToolId } from '../editorTools.ts';
import { isEditorIdle } from '../isEditorIdle.ts';
import { useEditor, useEditorState } from '../useEditor.ts';
import { ToolButton } from './ToolButton.tsx';
import styles from './ToolGrid.module.css';

export interface ToolEntry {
  id: EditorToolId;
  label: string;
  description: string;
  icon: LucideIcon;
}

export function ToolGrid({ tools: entries }: { tools: readonly ToolEntry[] }) {
  const { tools: toolSwitch, imageLayers } = useEditor();
  const { activeTool, isIdle } = useEditorState((state) => ({
    activeTool: state.activeTool,
    isIdle: isEditorIdle(state),
  }));
  return (
    <div className={styles.grid}>
      {entries.map(({ id, ...entry }) => (
        <ToolButton
          key={id}
          {...entry}
          active={id === activeTool}
          toggleable={id !== 'move'}
          disabled={!isIdle}
          onClick={() => (id === 'image' ? void imageLayers.pickOverlayImage() : toolSwitch.selectEditorTool(id))}
        />
      ))}
    </div>
  );
}
