/*
 * Keeps the update status in step with the bridge, by one first question and by the changes it
 * announces, and offers one action that moves on from the current phase.
 */
import { useEffect, useState } from 'react';
import type { AppUpdateStatus } from '../../../shared/records/app.ts';

export type AppUpdateBinding = ReturnType<typeof useAppUpdate>;

/** Where the app's own renewal stands, and its next step: look, download or install. */
export function useAppUpdate(bridge = window.lensmora) {
  const [status, setStatus] = useState<AppUpdateStatus | null>(null);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState('');

  useEffect(() => {
    let isHere = true;
    const stopListening = bridge.onAppUpdateStatusChanged((next) => {
      setStatus(next);
      setError('');
    });
    // `isHere` drops an answer that comes after the cleanup, when it would belong to an old bridge
    // or a component that is gone.
    bridge.getAppUpdateStatus().then(
      // A change that was announced meanwhile is newer than this answer.
      (first) => isHere && setStatus((known) => known ?? first),
      () => isHere && setError('暂时无法读取更新状态，请稍后重试。'),
    );
    return () => {
      isHere = false;
      stopListening();
    };
  }, [bridge]);

  // A failed call keeps the old status, so the next press tries the same step again.
  const goOn = async (): Promise<void> => {
    if (isBusy) return;
    setBusy(true);
    setError('');
    try {
      if (status?.phase === 'available') setStatus(await bridge.downloadAppUpdate());
      else if (status?.phase === 'downloaded') setStatus(await bridge.installAppUpdate());
      else setStatus(await bridge.checkForAppUpdate());
    } catch {
      setError('更新操作失败，请检查网络后重试。');
    }
    setBusy(false);
  };
  return { status, isBusy, error, goOn };
}
