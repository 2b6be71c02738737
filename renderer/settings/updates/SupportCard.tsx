/*
 * Offers two ways to help, which the caller opens, and a list of mail addresses that are copied by
 * a press. The two address states are the outcome of the last finished copy: one marks its button
 * with a check for a moment, the other shows the address as text to select by hand. An empty
 * string means that there is nothing to show.
 */
import { BookOpen, Check, Copy, LifeBuoy, type LucideIcon, MessageSquareText } from 'lucide-react';
import { useEffect, useState } from 'react';
import { succeeds } from '../../../shared/succeeds.ts';
import { supportAddresses } from '../vendorAddresses.ts';
import { Button } from '../../ui/Button.tsx';
import { SettingsCard } from '../SettingsCard.tsx';
import styles from './SupportCard.module.css';

/**
 * In milliseconds.
 */
const copiedMarkTime = 1600;

interface SupportCardProps {
  onOpenTutorial: () => void;
  onOpenFeedback: () => void;
}

export function SupportCard({ onOpenTutorial, onOpenFeedback }: SupportCardProps) {
  const [copiedAddress, setCopiedAddress] = useState('');
  const [refusedAddress, setRefusedAddress] = useState('');
  // Another address restarts the time, since the cleanup stops the old timer first. Copying the
  // same address again while it is marked changes no state, so the mark still ends 1600 ms after
  // it appeared.
  useEffect(() => {
    if (!copiedAddress) return;
    const timer = setTimeout(() => setCopiedAddress(''), copiedMarkTime);
    return () => clearTimeout(timer);
  }, [copiedAddress]);
  const copy = async (address: string): Promise<void> => {
    // The outcome is awaited before either state changes, so the check never shows for a copy that
    // is still under way.
    const isCopied = await succeeds(navigator.clipboard.writeText(address));
    // Both are set each time, so that a success removes an older refusal and a refusal removes an
    // older check. The refusal has no timer and stays until a later copy succeeds.
    setCopiedAddress(isCopied ? address : '');
    setRefusedAddress(isCopied ? '' : address);
  };
  return (
    <SettingsCard
      id="support-contact"
      icon={LifeBuoy}
      title="使用支持与联系"
      description="查看当前版本教程、提交问题，或复制联系邮箱。"
    >
      <div className={styles.ways}>
        <Way
          icon={BookOpen}
          name="使用教程"
          hint="12 个独立章节，含真实截图、完整步骤与常见问题"
          label="打开Tovira完整使用教程，12 个独立章节"
          onClick={onOpenTutorial}
        />
        <Way icon={MessageSquareText} name="意见反馈" hint="提交软件问题、建议和联系方式" onClick={onOpenFeedback} />
      </div>
      <ul aria-label="联系邮箱" className={styles.addresses}>
        {supportAddresses.map((address) => (
          <li key={address}>
            <Button
              size="small"
              variant="plain"
              icon={address === copiedAddress ? Check : Copy}
              title={`复制 ${address}`}
              onClick={() => void copy(address)}
            >
              {address}
            </Button>
          </li>
        ))}
      </ul>
      {refusedAddress && (
        <p role="status" className={styles.refusal}>
          复制失败，请手动选择：<code>{refusedAddress}</code>
        </p>
      )}
    </SettingsCard>
  );
}

interface WayProps {
  icon: LucideIcon;
  name: string;
  hint: string;
  /**
   * Replaces the name and the hint for screen readers; without it they read the button's own text.
   */
  label?: string;
  onClick: () => void;
}

function Way({ icon: Icon, name, hint, label, onClick }: WayProps) {
  return (
    <button type="button" aria-label={label} className={styles.way} onClick={onClick}>
      <Icon size={20} aria-hidden />
      <strong>{name}</strong>
      <small>{hint}</small>
    </button>
  );
}
