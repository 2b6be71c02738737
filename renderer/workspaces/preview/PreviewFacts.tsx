/*
 * Shows how a previewed work was made: its file name, its facts, the prompt with a copy button,
 * and any warnings. The raw prompt passes through visiblePromptText first, and that one result
 * decides the paragraph, the button's tooltip and whether the button can be pressed. Two helpers
 * prepare values for the facts: one formats a time, the other gets a model name out of a subtitle.
 */
import { Check, Copy } from 'lucide-react';
import { Button } from '../../ui/Button.tsx';
import { Facts } from '../../ui/Facts.tsx';
import { uiTexts } from '../../ui/uiTexts.ts';
import { useCopy } from '../../ui/useCopy.ts';
import { visiblePromptText } from '../../works/jobRecords.ts';
import { joinSentences } from '../../works/joinSentences.ts';
import styles from './PreviewFacts.module.css';

interface PreviewFactsProps {
  label: string;
  fileName: string;
  facts: Record<string, string | undefined>;
  promptTitle: string;
  copyTitle: string;
  promptUsed: string | undefined;
  /**
   * Changes only what stands in for a missing prompt; a prompt that is there is shown either way.
   */
  isPromptComing?: boolean;
  warnings?: readonly string[] | undefined;
  onCopyFailed: (message: string) => void;
}

const noPrompt = '历史版本未记录提示词';

/** How the shown work was made. Give it a `key` for each work. */
export function PreviewFacts({
  label,
  fileName,
  facts,
  promptTitle,
  copyTitle,
  promptUsed,
  isPromptComing = false,
  warnings,
  onCopyFailed,
}: PreviewFactsProps) {
  const prompt = visiblePromptText(promptUsed);
  // While a prompt is still to come the paragraph stays empty instead of claiming that none was
  // recorded.
  const missingPrompt = isPromptComing ? '' : noPrompt;
  // The outcome is also the button's label, and exactly '已复制' switches its icon to the check mark.
  // While it is empty the label is '复制'.
  const { outcome, copy } = useCopy(() => onCopyFailed('复制失败，请手动选择提示词。'));
  return (
    <aside aria-label={label} className={styles.facts}>
      <h3 title={fileName} className={styles.name}>
        {fileName}
      </h3>
      <Facts facts={facts} />
      <div className={styles.heading}>
        <h3>{promptTitle}</h3>
        <Button
          size="small"
          icon={outcome === '已复制' ? Check : Copy}
          title={prompt ? copyTitle : missingPrompt}
          disabled={!prompt}
          onClick={() => copy(prompt ?? '')}
        >
          {outcome || '复制'}
        </Button>
      </div>
      <p className={styles.prompt}>{prompt ?? missingPrompt}</p>
      {warnings && warnings.length > 0 && <p className={styles.warnings}>{joinSentences(warnings)}</p>}
    </aside>
  );
}

export function formatPreviewTime(time: string | undefined): string | undefined {
  // A missing or empty time is handed back as it is and never reaches Date.
  return time && new Date(time).toLocaleString('zh-CN', { dateStyle: 'short', timeStyle: 'short' });
}

/** Works without a model's name of their own have one in their subtitle, behind a label that stands here already. */
export const readModelName = (subtitle: string | undefined): string | undefined =>
  subtitle === uiTexts.galleryPage ? undefined : subtitle?.replace(`${uiTexts.usedModel}: `, '');
