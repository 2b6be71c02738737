/*
 * Draws a row of buttons that is either a tab list or, with `isNavigation`, a `nav` of page parts.
 * The caller holds the choice: a press reports the tab's id, and the mark follows `value`. Key
 * presses in the row go to `moveFocus`.
 */
import type { LucideIcon } from 'lucide-react';
import { classNames } from './classNames.ts';
import { moveFocus } from './moveFocus.ts';
import segmentStyles from './Segments.module.css';
import styles from './Tabs.module.css';

interface TabsProps<Id extends string> {
  /** Accessible name of the row. */
  label: string;
  tabs: readonly { id: Id; label: string; icon?: LucideIcon; description?: string }[];
  /**
   * Must be the id of one of `tabs`: in a tab list every other tab has `tabIndex` -1, so without a
   * match the Tab key would reach none.
   */
  value: Id;
  onChange: (id: Id) => void;
  look?: 'line' | 'segments';
  /** They lead to the parts of a page, rather than to views of one thing. */
  isNavigation?: boolean;
  disabled?: boolean;
  className?: string;
}

export function Tabs<Id extends string>({
  label,
  tabs,
  value,
  onChange,
  look = 'line',
  isNavigation = false,
  disabled,
  className,
}: TabsProps<Id>) {
  const [rowStyle, tabStyle] =
    look === 'line' ? [styles.tabs, styles.tab] : [segmentStyles.track, segmentStyles.segment];
  // In a tab list only the current tab is a stop for the Tab key, and `moveFocus` serves the
  // others. Navigation buttons keep their normal tab order and mark the current one with
  // `aria-current`.
  const markCurrent = (isCurrent: boolean) =>
    isNavigation
      ? { 'aria-current': isCurrent ? ('page' as const) : undefined }
      : { role: 'tab', 'aria-selected': isCurrent, tabIndex: isCurrent ? 0 : -1 };
  const Row = isNavigation ? 'nav' : 'div';
  return (
    <Row
      role={isNavigation ? undefined : 'tablist'}
      aria-label={label}
      tabIndex={-1}
      className={classNames(rowStyle, className)}
      onKeyDown={(event) => moveFocus(event, 'button', 'horizontal')}
    >
      {tabs.map(({ id, label: name, icon: Icon, description }) => (
        <button
          key={id}
          type="button"
          title={Icon && name}
          {...markCurrent(id === value)}
          disabled={disabled}
          className={tabStyle}
          onClick={() => onChange(id)}
        >
          {Icon && <Icon size={16} aria-hidden />}
          {description ? <strong>{name}</strong> : name}
          {description && <small className="faint">{description}</small>}
        </button>
      ))}
    </Row>
  );
}
