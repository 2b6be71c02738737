/*
 * Offers the modes as a row of tabs, with the chosen one set by the parent. Only the chosen tab is
 * in the Tab order; key presses bubble up to the list, where moveFocus handles moving between the
 * tabs.
 */
import { moveFocus } from '../../ui/moveFocus.ts';
import styles from './PromptModeTabs.module.css';
import { type PromptAssistantMode, promptAssistantModes } from './promptTargets.ts';

interface PromptModeTabsProps {
  mode: PromptAssistantMode;
  disabled: boolean;
  /**
   * Called on a click on the tab already chosen too, as the ids aren't compared first.
   */
  onChange: (mode: PromptAssistantMode) => void;
}

export function PromptModeTabs({ mode, disabled, onChange }: PromptModeTabsProps) {
  return (
    <div
      role="tablist"
      aria-label="生成模式"
      tabIndex={-1}
      className={styles.tabs}
      onKeyDown={(event) => moveFocus(event, '[role=tab]', 'horizontal')}
    >
      {promptAssistantModes.map(({ id, label, description }) => (
        <button
          key={id}
          type="button"
          role="tab"
          aria-selected={id === mode}
          tabIndex={id === mode ? 0 : -1}
          disabled={disabled}
          onClick={() => onChange(id)}
        >
          <strong>{label}</strong>
          <small className="faint">{description}</small>
        </button>
      ))}
    </div>
  );
}
