/*
 * Draws one settings card out of an update binding and keeps no state itself. The phase of the
 * status picks the icon, the extra line below the message, and the look and words of a single
 * button, whose press calls `goOn` in each phase. Which operation then runs is chosen in
 * `useAppUpdate.ts` from the same phase, so the words of `nextStep` and the branches of `goOn`
 * have to change together.
 */
import { CircleCheck, Download, ExternalLink, MonitorDown, RotateCw } from 'lucide-react';
import type { AppUpdateStatus } from '../../../shared/records/app.ts';
import { downloadPageUrl } from '../vendorAddresses.ts';
import { Button } from '../../ui/Button.tsx';
import { Progress } from '../../ui/Progress.tsx';
import { Spinner } from '../../ui/Spinner.tsx';
import { formatBytes } from '../formatBytes.ts';
import { SettingsCard } from '../SettingsCard.tsx';
import styles from './AppUpdateCard.module.css';
import type { AppUpdateBinding } from './useAppUpdate.ts';

interface AppUpdateCardProps {
  update: AppUpdateBinding;
  /** Empty when nothing keeps the app from being restarted. */
  installBlockedReason: string;
}

/** Where the app's renewal stands, with the button for its next step. */
export function AppUpdateCard({ update, installBlockedReason }: AppUpdateCardProps) {
  const { status, isBusy, error, goOn } = update;
  const phase = status?.phase;
  // `isBusy` covers a call that `goOn` is waiting for; the two phases also cover work that was
  // reported through the status without a press here.
  const isWorking = isBusy || phase === 'checking' || phase === 'downloading';
  // A reason holds back only the installation: checking and downloading stay possible while it is
  // set.
  const isBlocked = phase === 'downloaded' && installBlockedReason !== '';
  // Equal versions give `false`, so nothing is drawn. Without a status both sides are undefined,
  // which counts as equal too.
  const newVersion = status?.availableVersion !== status?.currentVersion && status?.availableVersion;
  return (
    <SettingsCard
      id="update-client"
      icon={MonitorDown}
      title="客户端更新"
      description="更新只会在你确认后下载和安装，不会静默替换当前版本。"
    >
      <div className={styles.state} aria-live="polite">
        <StateIcon phase={phase} isWorking={isWorking} />
        <div className={styles.words}>
          <p className={styles.versions}>
            <strong>Tovira {status?.currentVersion ?? '读取中…'}</strong>
            {newVersion && <span>新版本 {newVersion}</span>}
          </p>
          <p>{status?.message ?? (error ? '状态读取失败，可重新检查。' : '正在读取更新状态…')}</p>
          {phase === 'downloading' && <DownloadProgress status={status!} />}
          {phase === 'unsupported' && (
            <a href={downloadPageUrl} target="_blank" rel="noreferrer" className={styles.link}>
              前往Tovira官网下载正式安装版
              <ExternalLink size={14} aria-hidden />
            </a>
          )}
          {isBlocked && <p className="danger">{installBlockedReason}</p>}
        </div>
        <Button
          variant={phase === 'available' || phase === 'downloaded' ? 'primary' : 'outlined'}
          icon={phase === 'downloaded' ? RotateCw : Download}
          isBusy={isWorking}
          disabled={isWorking || phase === 'unsupported' || isBlocked}
          onClick={() => void goOn()}
        >
          {nextStep(status)}
        </Button>
      </div>
      {error && (
        <p role="alert" className="danger">
          {error}
        </p>
      )}
    </SettingsCard>
  );
}

function StateIcon({ phase, isWorking }: { phase: AppUpdateStatus['phase'] | undefined; isWorking: boolean }) {
  if (isWorking) return <Spinner size={24} />;
  const Icon = phase === 'downloaded' || phase === 'not-available' ? CircleCheck : Download;
  return <Icon size={24} aria-hidden />;
}

/**
 * `percent` runs to 100 while `Progress` takes a fraction: 42.4 becomes the value 0.424 and the
 * text "42%".
 */
function DownloadProgress({ status: { percent = 0, transferred, total } }: { status: AppUpdateStatus }) {
  // Zero bytes transferred is a real amount and is shown, but a total of zero counts as not known
  // yet.
  const amounts =
    transferred === undefined || !total ? '正在准备下载…' : `${formatBytes(transferred)} / ${formatBytes(total)}`;
  return (
    <div className={styles.download}>
      <Progress label="更新下载进度" value={percent / 100} valueText={`${Math.round(percent)}%，${amounts}`} />
      <span>{amounts}</span>
    </div>
  );
}

/**
 * The last line serves no status, `idle`, `not-available`, `unsupported` and `error`, just as the
 * last branch of `goOn` checks again for these.
 */
function nextStep(status: AppUpdateStatus | null): string {
  if (status?.phase === 'available') return '下载更新';
  if (status?.phase === 'downloaded') return '重启并安装';
  if (status?.phase === 'checking') return '正在检查';
  if (status?.phase === 'downloading') return `正在下载 ${Math.round(status.percent ?? 0)}%`;
  return '检查更新';
}
