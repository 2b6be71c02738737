interface CloudJobRecovery {
  recoverImages(): Promise<void>;
  recoverVideos(): Promise<void>;
  isSessionCurrent(): boolean;
  resumeCanvas(): Promise<void>;
  onRecoveryError(kind: 'image' | 'video', error: unknown): void;
}

/**
 * Brings images and videos to their end before workflows go on, since those build on them. That may take many minutes,
 * so the session is looked at only afterwards: no workflow wakes up for somebody who has left.
 */
export async function recoverCloudJobsBeforeCanvas(recovery: CloudJobRecovery): Promise<'resumed' | 'session-changed'> {
  const attempt = async (kind: 'image' | 'video', recover: () => Promise<void>): Promise<void> => {
    try {
      await recover();
    } catch (error) {
      recovery.onRecoveryError(kind, error);
    }
  };
  await Promise.all([
    attempt('image', () => recovery.recoverImages()),
    attempt('video', () => recovery.recoverVideos()),
  ]);
  if (!recovery.isSessionCurrent()) return 'session-changed';
  await recovery.resumeCanvas();
  return 'resumed';
}
