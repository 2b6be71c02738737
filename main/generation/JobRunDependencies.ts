import type { Clock } from '../../shared/node/systemClock.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';
import type { JobRequests } from './JobRequests.ts';

/** What one run of a job works with. */
export interface JobRunDependencies<Progress> {
  backendClient: BackendClient;
  requests: JobRequests;
  /** Each job has a folder of its own in it. */
  generatedDir: string;
  /** Stores the job; false when its record is gone. */
  persist: () => Promise<boolean>;
  /** False when the user has deleted the job. */
  exists: () => boolean;
  onProgress: (progress: Progress) => void;
  /** Asked just before the order goes out for the first time. What it throws keeps the order back. */
  assertWanted?: () => void | Promise<void>;
  /** Called once the remote id is stored. */
  onManagedJobCreated: (remoteJobId: string) => void | Promise<void>;
  signal: AbortSignal;
  clock: Clock;
}
