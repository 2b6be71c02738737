/*
 * Draws the steps as an ordered list and derives each one's mark and status text from its done and
 * active flags. It keeps no state, and busy only sets an attribute for the styles.
 */
import { Check } from 'lucide-react';
import { classNames } from '../ui/classNames.ts';
import styles from './WorkflowRibbon.module.css';
import type { WorkflowStep } from '../works/workspaceValues.ts';

interface WorkflowRibbonProps {
  /**
   * Labels serve as keys, so they must differ.
   */
  steps: readonly WorkflowStep[];
  busy: boolean;
}

/** Where the user stands on the way from a photo to finished files. */
export function WorkflowRibbon({ steps, busy }: WorkflowRibbonProps) {
  return (
    <ol className={styles.ribbon} data-busy={busy || undefined}>
      {steps.map(({ label, description, done, active }, index) => {
        // Done wins over active: a step with both shows the check and 已完成, though aria-current
        // still marks it. A third step with neither shows 3 and 待处理.
        const status = done ? '已完成' : active ? '进行中' : '待处理';
        return (
          <li
            key={label}
            aria-current={active ? 'step' : undefined}
            data-done={done || undefined}
            className={styles.step}
          >
            <span role="img" aria-label={status} className={styles.mark}>
              {done ? <Check size={16} /> : index + 1}
            </span>
            <strong className="one-line">{label}</strong>
            <small aria-hidden>{status}</small>
            <span className={classNames('one-line', styles.description)}>{description}</span>
          </li>
        );
      })}
    </ol>
  );
}
