import type { ManagedJobStatus } from '../cloud/managedJobRecords.ts';
import { isPendingStatus } from './isPendingStatus.ts';

/** A job is paid, so it goes on until the cloud has clearly told its end. */
export const isCloudAtWork = ({ status }: { status?: ManagedJobStatus }): boolean =>
  status === undefined || isPendingStatus(status);
