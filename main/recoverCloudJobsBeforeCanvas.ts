export interface CloudJobRecovery {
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
  await Promise.all([
    recovery.recoverImages().catch((error: unknown) => recovery.onRecoveryError('image', error)),
    recovery.recoverVideos().catch((error: unknown) => recovery.onRecoveryError('video', error)),
  ]);
  if (!recovery.isSessionCurrent()) return 'session-changed';
  await recovery.resumeCanvas();
  return 'resumed';
}
