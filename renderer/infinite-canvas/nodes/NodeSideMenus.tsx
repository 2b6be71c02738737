import { Plus } from 'lucide-react';
import { useRef, useState } from 'react';
import type { WorkflowNode, WorkflowNodeKind } from '../../../shared/records/workflow.ts';
import { useEscape } from '../../ui/useEscape.ts';
import { useOutsidePointer } from '../../ui/useOutsidePointer.ts';
import { canAutoConnect, type NodeSide } from '../stage/canvasPorts.ts';
import { useCanvas } from '../useCanvas.ts';
import { infiniteNodePalette } from './infiniteNodePalette.ts';
import styles from './NodeSideMenus.module.css';

const sides = { left: '左', right: '右' } as const;

/** Add a node beside this one, already connected. */
export function NodeSideMenus({ node }: { node: WorkflowNode }) {
  const { stage } = useCanvas();
  const [openSide, setOpenSide] = useState<NodeSide | null>(null);
  return (['left', 'right'] as const).map((side) => {
    const label = `在${sides[side]}侧添加节点`;
    return (
      <div key={side} data-card-action data-side={side} className={styles.side}>
        <button
          type="button"
          title={label}
          aria-label={label}
          aria-expanded={openSide === side}
          className={styles.add}
          onClick={() => setOpenSide(openSide === side ? null : side)}
        >
          <Plus size={12} aria-hidden />
        </button>
        {openSide === side && (
          <AddMenu
            kind={node.kind}
            side={side}
            onAdd={(newKind) => {
              setOpenSide(null);
              stage.addCanvasNode(newKind, undefined, { nodeId: node.id, side });
            }}
            onClose={() => setOpenSide(null)}
          />
        )}
      </div>
    );
  });
}

interface AddMenuProps {
  kind: WorkflowNodeKind;
  side: NodeSide;
  onAdd: (kind: WorkflowNodeKind) => void;
  onClose: () => void;
}

function AddMenu({ kind, side, onAdd, onClose }: AddMenuProps) {
  const menuRef = useRef<HTMLDivElement>(null);
  useOutsidePointer((target) => Boolean(menuRef.current?.parentElement?.contains(target)), onClose);
  useEscape(onClose);
  return (
    <div ref={menuRef} data-keeps-wheel className={styles.menu}>
      <h4>添加节点</h4>
      {infiniteNodePalette.map(({ kind: newKind, label, icon: Icon }) => {
        const isPossible = canAutoConnect(kind, newKind, side);
        return (
          <button
            key={newKind}
            type="button"
            disabled={!isPossible}
            title={isPossible ? `添加${label}并自动连接` : '当前方向没有兼容端口'}
            onClick={() => onAdd(newKind)}
          >
            <Icon size={14} aria-hidden />
            {label}
          </button>
        );
      })}
    </div>
  );
}
