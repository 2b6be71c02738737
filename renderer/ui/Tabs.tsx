import type { LucideIcon } from 'lucide-react';
import { classNames } from './classNames.ts';
import { moveFocus } from './moveFocus.ts';
import segmentStyles from './Segments.module.css';
import styles from './Tabs.module.css';

interface TabsProps<Id extends string> {
  /** Accessible name of the row. */
  label: string;
  tabs: readonly { id: Id; label: string; icon?: LucideIcon }[];
  value: Id;
  onChange: (id: Id) => void;
  look?: 'line' | 'segments';
  className?: string;
}

export function Tabs<Id extends string>({ label, tabs, value, onChange, look = 'line', className }: TabsProps<Id>) {
  const [rowStyle, tabStyle] =
    look === 'line'
      ? [styles.tabs, styles.tab]
      : [classNames(segmentStyles.track, segmentStyles.normal), segmentStyles.segment];
  return (
    <div
      role="tablist"
      aria-label={label}
      tabIndex={-1}
      className={classNames(rowStyle, className)}
      onKeyDown={(event) => moveFocus(event, '[role=tab]', 'horizontal')}
    >
      {tabs.map(({ id, label: name, icon: Icon }) => (
        <button
          key={id}
          type="button"
          role="tab"
          title={Icon && name}
          aria-selected={id === value}
          tabIndex={id === value ? 0 : -1}
          className={tabStyle}
          onClick={() => onChange(id)}
        >
          {Icon && <Icon size={16} aria-hidden />}
          {name}
        </button>
      ))}
    </div>
  );
}
