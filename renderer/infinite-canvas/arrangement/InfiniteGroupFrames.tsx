import { ChevronDown, ChevronRight, Ungroup } from 'lucide-react';
import { IconButton } from '../../ui/IconButton.tsx';
import type { CanvasGroupFrame } from './groupFrames.ts';
import styles from './InfiniteGroupFrames.module.css';

interface InfiniteGroupFramesProps {
  groups: readonly CanvasGroupFrame[];
  onToggle: (groupId: string) => void;
  onRemove: (groupId: string) => void;
}

/** They lie in the world behind the cards. Around its buttons a frame can be dragged over like the empty stage. */
export function InfiniteGroupFrames({ groups, onToggle, onRemove }: InfiniteGroupFramesProps) {
  return groups.map(({ group: { id, title, nodeIds, collapsed }, rect: { x, y, width, height } }) => (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- it only keeps the stage's menu away
    <section
      key={id}
      aria-label={title}
      data-collapsed={collapsed || undefined}
      className={styles.frame}
      style={{ left: x, top: y, width, height }}
      onContextMenu={(event) => {
        event.preventDefault();
        event.stopPropagation();
      }}
    >
      <header className={styles.head}>
        <IconButton
          icon={collapsed ? ChevronRight : ChevronDown}
          label={collapsed ? '展开组合' : '折叠组合'}
          size="small"
          onClick={() => onToggle(id)}
        />
        <strong title={title} className="one-line">
          {title}
        </strong>
        <span>{nodeIds.length} 个节点</span>
        <IconButton icon={Ungroup} label="取消组合" size="small" onClick={() => onRemove(id)} />
      </header>
    </section>
  ));
}
