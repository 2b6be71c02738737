/*
 * Shows a finished answer with its cost, the remaining points and the time, and offers to copy,
 * regenerate, use or close it. All of it comes from props, and each button just reports to the
 * parent, which decides what follows.
 */
import { Check, Copy, RefreshCw, X } from 'lucide-react';
import { Button } from '../../ui/Button.tsx';
import { IconButton } from '../../ui/IconButton.tsx';
import styles from './PromptResultCard.module.css';
import { formatPromptHistoryTime, formatPromptPoints } from './promptDisplay.ts';

export interface ShownPromptResult {
  prompt: string;
  /**
   * Printed as it is, in the success line and in the facts, unlike the remaining points, which are
   * formatted and never shown below zero.
   */
  costPoints: number;
  /** Null while it isn't known. */
  remainingPoints: number | null;
  /**
   * A time that can't be parsed is shown unchanged.
   */
  createdAt: string;
}

interface PromptResultCardProps {
  result: ShownPromptResult;
  /**
   * Swaps the icon and the text of the copy button; the parent has to reset it.
   */
  copied: boolean;
  /**
   * Holds up regenerating only: the present answer can still be copied, used or closed.
   */
  busy: boolean;
  /**
   * Disables regenerating without the busy look, for when no request is running but none can be
   * made either.
   */
  canRegenerate: boolean;
  onCopy: () => void;
  onRegenerate: () => void;
  onUse: () => void;
  onClose: () => void;
}

export function PromptResultCard({
  result,
  copied,
  busy,
  canRegenerate,
  onCopy,
  onRegenerate,
  onUse,
  onClose,
}: PromptResultCardProps) {
  return (
    <section className={styles.card}>
      <header>
        <h3>生成结果</h3>
        <p>提示词生成成功，已消耗 {result.costPoints} 积分</p>
        <IconButton icon={X} label="关闭结果" className={styles.close} onClick={onClose} />
      </header>
      <ul className={styles.facts}>
        <li>本次已消耗：{result.costPoints} 积分</li>
        <li>剩余积分：{formatPromptPoints(result.remainingPoints)}</li>
        <li>生成时间：{formatPromptHistoryTime(result.createdAt)}</li>
      </ul>
      <p className={styles.prompt}>{result.prompt}</p>
      <footer>
        <Button icon={copied ? Check : Copy} onClick={onCopy}>
          {copied ? '已复制' : '复制'}
        </Button>
        <Button icon={RefreshCw} isBusy={busy} disabled={busy || !canRegenerate} onClick={onRegenerate}>
          重新生成
        </Button>
        <Button variant="primary" data-safe onClick={onUse}>
          一键填入当前提示词输入框
        </Button>
      </footer>
    </section>
  );
}
