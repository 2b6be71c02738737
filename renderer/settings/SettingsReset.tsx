/*
 * Offers the reset of one settings tab, with a tip below it, and asks before anything is changed.
 * The button opens the question, and confirming it awaits onReset: success closes the question, a
 * failure keeps it open with a message so that it can be tried again. The texts for button and
 * question come from one table keyed by tab.
 */
import { useState } from 'react';
import { Button } from '../ui/Button.tsx';
import type { ResettableTabId } from './SettingsPageProps.ts';
import { SettingsQuestion } from './SettingsQuestion.tsx';

/**
 * The Record type demands an entry for each resettable tab, so a new tab id doesn't compile until
 * its texts are here.
 */
const resets: Record<ResettableTabId, { hint: string; tip: string; title: string; description: string }> = {
  updates: {
    hint: '恢复自动检查与提醒',
    tip: '更新不会自动下载或静默安装；执行中的生成任务会继续受到安装保护。',
    title: '恢复“更新与帮助”默认值？',
    description: '将恢复启动检查和下载完成提醒；当前下载、安装状态和历史公告不会变化。',
  },
  generation: {
    hint: '恢复生成、保护和导出偏好',
    tip: '批量创作前可先用一张标准画质试生成，并核对模型、张数和预计积分。',
    title: '恢复“生成与导出”默认值？',
    description: '将恢复默认可用模型、生成参数、保护选项和导出规则；导出目录及已有文件保持不变。',
  },
  canvas: {
    hint: '恢复偏好、自动保存与栏宽',
    tip: '新项目采用这里的默认值；已有项目继续使用各自保存的网格、模板和队列配置。',
    title: '恢复“画布”默认值？',
    description: '将恢复画布偏好、30 秒自动保存和默认栏宽；现有项目内容不会变化。',
  },
  notifications: {
    hint: '恢复默认通知类别',
    tip: '应用在前台时使用应用内提示；最小化或失焦后才由 Windows 通知。',
    title: '恢复“通知”默认值？',
    description: '将重新启用默认通知类别和文件位置显示，不会补发过去的通知。',
  },
  storage: {
    hint: '仅恢复 10 GB 缓存上限',
    tip: '安全整理只处理可重建或超过上限的缓存，不影响历史、图库和画布项目。',
    title: '恢复“存储”默认值？',
    description: '只会把云缓存上限恢复为 10 GB，不会清理缓存、修改目录或删除文件。',
  },
};

interface SettingsResetProps {
  tab: ResettableTabId;
  /**
   * Has to reject when the reset fails; a promise that resolves closes the question as done.
   */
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

/**
 * Mounted only while the question is open, so an earlier failure is forgotten once it is closed
 * and opened again.
 */
function ResetQuestion({ tab, onReset, onClose }: SettingsResetProps & { onClose: () => void }) {
  const [isResetting, setResetting] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const { title, description } = resets[tab];
  const reset = async (): Promise<void> => {
    setResetting(true);
    // Takes the old message away while another try is running.
    setFailed(false);
    // The second handler catches the rejection of onReset, so the await doesn't throw and the busy
    // state ends in both cases.
    await onReset(tab).then(onClose, () => setFailed(true));
    setResetting(false);
  };
  return (
    <SettingsQuestion
      title={title}
      description={description}
      note="不会删除历史、图库、项目、生成结果、缓存或已导出文件。"
      confirmLabel="恢复默认值"
      isBusy={isResetting}
      failure={hasFailed ? '恢复默认值失败，现有设置未被清除，请稍后重试。' : undefined}
      onConfirm={() => void reset()}
      onClose={onClose}
    />
  );
}
