/*
 * Draws the line above a prompt field: its name on one side and, when there are any, the actions,
 * with a button that asks for an AI prompt. The button can also be used alone.
 */
import { WandSparkles } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '../../ui/Button.tsx';
import styles from './PromptFieldHeading.module.css';

interface PromptFieldHeadingProps {
  label: string;
  /** The field that the label belongs to. */
  htmlFor?: string;
  onGeneratePrompt?: () => void;
  compact?: boolean;
  extraAction?: ReactNode;
}

export function PromptFieldHeading({
  label,
  htmlFor,
  onGeneratePrompt,
  compact = false,
  extraAction,
}: PromptFieldHeadingProps) {
  // Without htmlFor the name is a plain span, since a label would point to no field.
  return (
    <div className={styles.heading}>
      {htmlFor ? <label htmlFor={htmlFor}>{label}</label> : <span>{label}</span>}
      {(onGeneratePrompt || extraAction) && (
        <span className={styles.actions}>
          {onGeneratePrompt && <AiPromptButton compact={compact} onClick={onGeneratePrompt} />}
          {extraAction}
        </span>
      )}
    </div>
  );
}

export function AiPromptButton({ compact = false, onClick }: { compact?: boolean; onClick: () => void }) {
  // When compact is false, data-compact becomes undefined and React leaves the attribute out, so
  // styles can test for its mere presence.
  return (
    <Button
      variant="plain"
      size="small"
      icon={WandSparkles}
      title="AI 生成提示词"
      className={styles.assistant}
      data-compact={compact || undefined}
      onClick={(event) => {
        event.preventDefault(); // a label around it would take the focus away
        // Click handlers of surrounding elements would otherwise run along with onClick.
        event.stopPropagation();
        onClick();
      }}
    >
      AI 生成提示词
    </Button>
  );
}
