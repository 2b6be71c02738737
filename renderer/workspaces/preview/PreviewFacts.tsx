import { Check, Copy } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button } from '../../ui/Button.tsx';
import { visiblePromptText } from '../jobRecords.ts';
import styles from './PreviewFacts.module.css';

interface PreviewFactsProps {
  label: string;
  fileName: string;
  /** Those without a value are left out. */
  facts: Record<string, string | undefined>;
  promptTitle: string;
  copyTitle: string;
  promptUsed: string | undefined;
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
  warnings,
  onCopyFailed,
}: PreviewFactsProps) {
  const prompt = visiblePromptText(promptUsed);
  const [isCopied, setIsCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setIsCopied(false), 1600);
    return () => clearTimeout(timer);
  }, [isCopied]);
  const copy = async (): Promise<void> => {
    try {
      await navigator.clipboard.writeText(prompt ?? '');
      setIsCopied(true);
    } catch {
      setIsCopied(false);
      onCopyFailed('复制失败，请手动选择提示词。');
    }
  };
  return (
    <aside aria-label={label} className={styles.facts}>
      <h3 title={fileName} className={styles.name}>
        {fileName}
      </h3>
      <dl>
        {Object.entries(facts).map(
          ([name, value]) =>
            value && (
              <div key={name}>
                <dt>{name}</dt>
                <dd>{value}</dd>
              </div>
            ),
        )}
      </dl>
      <div className={styles.heading}>
        <h3>{promptTitle}</h3>
        <Button
          size="small"
          icon={isCopied ? Check : Copy}
          title={prompt ? copyTitle : noPrompt}
          disabled={!prompt}
          onClick={() => void copy()}
        >
          {isCopied ? '已复制' : '复制'}
        </Button>
      </div>
      <p className={styles.prompt}>{prompt ?? noPrompt}</p>
      {warnings && warnings.length > 0 && <p className={styles.warnings}>{warnings.join('；')}</p>}
    </aside>
  );
}

export function formatPreviewTime(time: string | undefined): string | undefined {
  return time && new Date(time).toLocaleString('zh-CN', { dateStyle: 'short', timeStyle: 'short' });
}
