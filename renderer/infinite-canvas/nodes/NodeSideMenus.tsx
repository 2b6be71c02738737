/*
 * Puts an add button on both sides of a card, each opening a menu of node kinds. Choosing a kind
 * asks the stage to add such a node and passes this node's id and the side, so that the two can be
 * connected. The menu is placed by the button that opened it.
 */
import { Plus } from 'lucide-react';
import { useState } from 'react';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { Menu, type MenuEntry } from '../../ui/Menu.tsx';
import { canAutoConnect, type NodeSide } from '../stage/canvasPorts.ts';
import { useCanvas } from '../useCanvas.ts';
import { infiniteNodePalette } from './infiniteNodePalette.ts';
import styles from './NodeSideMenus.module.css';

const sides = { left: '左', right: '右' } as const;

/** Add a node beside this one, already connected. */
export function NodeSideMenus({ node }: { node: WorkflowNode }) {
  const { stage } = useCanvas();
  // One value for both sides, so opening one menu closes the other. The button is kept with it
  // because the menu needs it as opener and for its position.
  const [open, setOpen] = useState<{ side: NodeSide; opener: Element } | null>(null);
  const listEntries = (side: NodeSide): MenuEntry[] =>
    infiniteNodePalette.map(({ kind, label, icon }, index) => {
      // Kinds that have no fitting port on this side stay in the list, disabled and with the
      // reason as their title.
      const isPossible = canAutoConnect(node.kind, kind, side);
      return {
        head: index === 0 ? '添加节点' : undefined,
        label,
        title: isPossible ? `添加${label}并自动连接` : '当前方向没有兼容端口',
        icon,
        disabled: !isPossible,
        onSelect: () => stage.addCanvasNode(kind, undefined, { nodeId: node.id, side }),
      };
    });
  return (['left', 'right'] as const).map((side) => {
    const label = `在${sides[side]}侧添加节点`;
    // A press on the button of the open side closes its menu; a press on the other side's button
    // moves it there.
    const isOpen = open?.side === side;
    return (
      <div key={side} data-card-action data-side={side} className={styles.side}>
        <button
          type="button"
          title={label}
          aria-label={label}
          aria-expanded={isOpen}
          className={styles.add}
          onClick={({ currentTarget: opener }) => setOpen(isOpen ? null : { side, opener })}
        >
          <Plus size={12} aria-hidden />
        </button>
        {isOpen && (
          <Menu
            label={label}
            opener={open.opener}
            anchor={open.opener.getBoundingClientRect()}
            entries={listEntries(side)}
            onClose={() => setOpen(null)}
          />
        )}
      </div>
    );
  });
}
