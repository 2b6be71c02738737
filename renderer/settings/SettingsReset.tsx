import { RotateCcw, ShieldCheck } from 'lucide-react';
import { useState } from 'react';
import { uiTexts } from '../app-shell/uiTexts.ts';
import { Button } from '../ui/Button.tsx';
import { Dialog } from '../ui/Dialog.tsx';
import type { ResettableTabId } from './SettingsPageProps.ts';
import styles from './SettingsReset.module.css';

const resets: Record<ResettableTabId, { hint: string; tip: string; title: string; description: string }> = {
  generation: {
    hint: '恢复生成、保护和导出偏好',
    tip: '批量创作前可先用一张标准画质试生成，并核对模型、张数和预计积分。',
    title: '恢复“生成与导出”默认值？',
    description: '将恢复默认可用模型、生成参数、保护选项和导出规则；导出目录及已有文件保持不变。',
  },
  notifications: {
    hint: '恢复默认通知类别',
    tip: '应用在前台时使用应用内提示；最小化或失焦后才由 Windows 通知。',
    title: '恢复“通知”默认值？',
    description: '将重新启用默认通知类别和文件位置显示，不会补发过去的通知。',
  },
};

interface SettingsResetProps {
  tab: ResettableTabId;
  onReset: (tab: ResettableTabId) => Promise<void>;
}

/** Gives a tab its defaults back, after a question. */
export function SettingsReset({ tab, onReset }: SettingsResetProps) {
  const [isAsking, setAsking] = useState(false);
  const { hint, tip } = resets[tab];
  return (
    <>
      <Button size="tall" detail={hint} onClick={() => setAsking(true)}>
        恢复本页默认值
      </Button>
      <h3>小贴士</h3>
      <p>{tip}</p>
      {isAsking && <ResetQuestion tab={tab} onReset={onReset} onClose={() => setAsking(false)} />}
    </>
  );
}

function ResetQuestion({ tab, onReset, onClose }: SettingsResetProps & { onClose: () => void }) {
  const [isResetting, setResetting] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const { title, description } = resets[tab];
  const reset = async (): Promise<void> => {
    setResetting(true);
    setFailed(false);
    await onReset(tab).then(onClose, () => setFailed(true));
    setResetting(false);
  };
  return (
    <Dialog
      width="alert"
      role="alertdialog"
      cautionIcon={RotateCcw}
      title={title}
      isBusy={isResetting}
      closesOutside
      onClose={onClose}
      buttons={
        <>
          <Button size="large" data-safe disabled={isResetting} onClick={onClose}>
            {uiTexts.cancel}
          </Button>
          <Button
            size="large"
            variant="primary"
            disabled={isResetting}
            isBusy={isResetting}
            onClick={() => void reset()}
          >
            恢复默认值
          </Button>
        </>
      }
    >
      <p>{description}</p>
      <p className={styles.note}>
        <ShieldCheck size={14} aria-hidden />
        不会删除历史、图库、项目、生成结果、缓存或已导出文件。
      </p>
      {hasFailed && (
        <p role="alert" className={styles.failure}>
          恢复默认值失败，现有设置未被清除，请稍后重试。
        </p>
      )}
    </Dialog>
  );
}
