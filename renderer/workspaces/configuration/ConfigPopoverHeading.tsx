/*
 * Heads a popover with its title and a button that calls onCollapse; the button is labelled from
 * the title, so 质量 gives 关闭质量选择.
 */
import { ChevronUp } from 'lucide-react';
import { IconButton } from '../../ui/IconButton.tsx';
import styles from './ConfigPopoverHeading.module.css';

export function ConfigPopoverHeading({ title, onCollapse }: { title: string; onCollapse: () => void }) {
  return (
    <header className={styles.heading}>
      <h2>{title}</h2>
      <IconButton
        icon={ChevronUp}
        size="small"
        label={`关闭${title}选择`}
        title="收起"
        data-closes-popover
        onClick={onCollapse}
      />
    </header>
  );
}
