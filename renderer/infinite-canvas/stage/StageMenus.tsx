/*
 * Shows the menu whose entry in the canvas state (`stageMenu`, `nodeMenu` or `edgeMenu`) is set; a
 * component whose entry is empty renders nothing. Those entries hold the point of the press, which
 * becomes the anchor, and what was pressed. Choosing an entry calls methods from `useCanvas`,
 * which change the project or the selection. Closing goes through `stage.closeMenus`, so no menu
 * keeps an open flag of its own.
 */
import { Brush, Copy, Group, LayoutTemplate, RotateCcw, Trash2 } from 'lucide-react';
import type { CanvasPoint } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import { infiniteCanvasTemplates } from '../../../shared/infiniteCanvas/createInfiniteCanvasTemplate.ts';
import type { Rectangle } from '../../ui/computeAnchoredPopoverPlacement.ts';
import { Menu, type MenuEntry } from '../../ui/Menu.tsx';
import { infiniteNodePalette } from '../nodes/infiniteNodePalette.ts';
import { nodeResultMediaType } from '../nodes/nodeKinds.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import { deriveStageNodes } from './stageNodes.ts';

/** The menus of the right button; one is open at most. */
export const StageMenus = () => (
  <div data-stage-part>
    <StageMenu />
    <NodeMenu />
    <EdgeMenu />
  </div>
);

/**
 * A rectangle without extent: the point x 40, y 90 gives left and right 40, top and bottom 90.
 */
const toAnchor = ({ x, y }: CanvasPoint): Rectangle => ({ top: y, right: x, bottom: y, left: x });

function StageMenu() {
  const { stage, templates } = useCanvas();
  const menu = useCanvasState(({ stageMenu }) => stageMenu);
  if (!menu) return null;
  const nodeEntries = infiniteNodePalette.map(({ kind, label, icon }, index): MenuEntry => ({
    head: index === 0 ? '添加节点' : undefined,
    label,
    icon,
    // The place was worked out when the menu opened, so later moves of the view don't change it.
    // It is undefined if the event came without a mouse button.
    onSelect: () => stage.addCanvasNode(kind, menu.worldPoint),
  }));
  const templateEntries = infiniteCanvasTemplates.map(({ id, name, description }, index): MenuEntry => ({
    head: index === 0 ? '套用模板' : undefined,
    label: name,
    detail: description,
    icon: LayoutTemplate,
    onSelect: () => templates.applyCanvasTemplate(id, menu.worldPoint),
  }));
  return (
    <Menu
      label="添加节点或套用模板"
      anchor={toAnchor(menu)}
      entries={[...nodeEntries, ...templateEntries]}
      onClose={stage.closeMenus}
    />
  );
}

function NodeMenu() {
  const { stage, nodes, arrangement } = useCanvas();
  const menu = useCanvasState(({ nodeMenu }) => nodeMenu);
  // Null without a menu, undefined once the node is no longer on the stage; both end in the early
  // return below, which has to follow all hooks.
  const node = useCanvasState((state) => menu && deriveStageNodes(state).get(menu.nodeId)?.node);
  /** The chosen output, if the user has retouched it. */
  const revisedOutput = useCanvasState(() => {
    // The 0 is only a filler, as the next line gives null without a menu. Output 0 is a real
    // result too, so the entry below compares with null instead of testing for truth.
    const index = menu ? nodes.nodeSelectedOutputIndex(menu.nodeId) : 0;
    return menu && nodes.nodeHasManualOverride(menu.nodeId, index) ? index : null;
  });
  const isSwitching = useCanvasState(({ runTransitionActive }) => runTransitionActive);
  const selectedNodeIds = useCanvasState((state) => state.selectedNodeIds);
  if (!menu || !node) return null;
  const { id } = node;
  const hasPicture = nodeResultMediaType(node) === 'image' && Boolean(node.resultPath || node.sourcePath);
  // With a, b and c selected, a menu on b copies or deletes all three; on a node outside the
  // selection it acts on that node alone.
  const targets = selectedNodeIds.includes(id) ? selectedNodeIds : [id];
  // Entries that don't apply are `false` here and are filtered out before the list reaches `Menu`.
  const entries: (MenuEntry | false)[] = [
    hasPicture && { label: '修图', icon: Brush, onSelect: () => void nodes.openCanvasRepair(id) },
    revisedOutput !== null && {
      label: '恢复生成结果',
      icon: RotateCcw,
      onSelect: () => void nodes.restoreGeneratedResult(id, revisedOutput),
    },
    {
      label: targets.length > 1 ? `组合（${targets.length}个节点）` : '组合',
      icon: Group,
      disabled: isSwitching,
      onSelect: arrangement.groupSelectedNodes,
    },
    { label: '复制', icon: Copy, onSelect: () => stage.duplicateCanvasNodes(targets) },
    { label: '删除', icon: Trash2, isDanger: true, onSelect: () => stage.deleteCanvasNodes(targets) },
  ];
  return (
    <Menu
      label={node.title}
      anchor={toAnchor(menu)}
      entries={entries.filter((entry) => entry !== false)}
      onClose={stage.closeMenus}
    />
  );
}

function EdgeMenu() {
  const { stage } = useCanvas();
  const menu = useCanvasState(({ edgeMenu }) => edgeMenu);
  if (!menu) return null;
  const remove = (): void => stage.deleteCanvasEdge(menu.edgeId);
  return (
    <Menu
      label="连线"
      anchor={toAnchor(menu)}
      entries={[{ label: '删除连线', icon: Trash2, isDanger: true, onSelect: remove }]}
      onClose={stage.closeMenus}
    />
  );
}
