/*
 * Shows the context menu for a layer or for the empty stage, from the layerContextMenu entry of
 * the state. The layer is looked up by id at each selection of the state, and its commands are
 * disabled if none is found. Closing sets the entry back to null.
 */
import { ClipboardPaste, Copy, CopyPlus, Download, Trash2 } from 'lucide-react';
import { Menu, type MenuEntry } from '../../../ui/Menu.tsx';
import { canDelete } from '../createLayerCommands.ts';
import { useEditor, useEditorState } from '../useEditor.ts';

export function LayerContextMenu() {
  const { store, layers, exporting } = useEditor();
  const { menu, layer, canPaste } = useEditorState(({ layerContextMenu, layerClipboard, document }) => ({
    menu: layerContextMenu,
    layer: document.layers.find(({ id }) => id === layerContextMenu?.layerId),
    canPaste: layerClipboard !== null,
  }));
  if (!menu) return null;
  const close = (): void => store.set({ layerContextMenu: null });
  // Binds a command to the layer of this render; without a layer the handler does nothing.
  const act = (command: (target: NonNullable<typeof layer>) => void) => () => layer && command(layer);
  const entries: MenuEntry[] = [
    { label: '复制', icon: Copy, keyHint: 'Ctrl+C', disabled: !layer, onSelect: act(layers.copyLayer) },
    { label: '粘贴', icon: ClipboardPaste, keyHint: 'Ctrl+V', disabled: !canPaste, onSelect: layers.pasteLayer },
    { label: '创建副本', icon: CopyPlus, keyHint: 'Ctrl+J', disabled: !layer, onSelect: act(layers.duplicateLayer) },
    {
      label: '删除',
      icon: Trash2,
      keyHint: 'Delete',
      isDanger: true,
      disabled: !layer || !canDelete(layer),
      onSelect: act(layers.deleteEditorLayer),
    },
  ];
  if (layer?.kind === 'image') {
    // Only pictures can be exported on their own, and the entry goes to the top of the menu.
    entries.unshift({
      label: '单独导出',
      icon: Download,
      keyHint: '菜单',
      // The target makes the export popover speak of this one picture instead of the canvas.
      onSelect: () => exporting.openExportPopover({ kind: 'image', layerId: layer.id }),
    });
  }
  // The anchor is a box without size at the stored point, as top equals bottom and left equals
  // right.
  return (
    <Menu
      label="画布元素操作"
      head={layer?.name ?? '画布操作'}
      anchor={{ top: menu.y, right: menu.x, bottom: menu.y, left: menu.x }}
      entries={entries}
      onClose={close}
    />
  );
}
