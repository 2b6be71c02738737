/*
 * Reserves credits for a job and later settles the reservation by commit or cancellation.
 * `reserveUsage` yields the `reservationId` that the other two need; nothing here stores it, so
 * the caller must keep it until the job has ended.
 */
import type { WalletSummary } from '../../shared/records/wallet.ts';
import { name, record } from '../../shared/node/recordReaders.ts';
import { readAnswer } from './readAnswer.ts';
import type { BackendSession } from './session/BackendSession.ts';
import { walletAnswer, walletSummary } from './walletAnswers.ts';

interface UsageReservationRequest {
  estimatedPoints: number;
  mediaType: 'image' | 'video';
  providerId: string;
  modelId: string;
  note: string;
}

export interface UsageReservation {
  reservationId: string;
  estimatedPoints: number;
  wallet: WalletSummary;
}

/**
 * Carries the outcome as well as the price: `chargedPoints` is stated on its own, independently of
 * the estimate that was reserved.
 */
interface UsageCommit {
  reservationId: string;
  jobId: string;
  mediaType: 'image' | 'video';
  providerId: string;
  modelId: string;
  status: string;
  chargedPoints: number;
  resultCount: number;
  errorMessage?: string;
}

/**
 * Only the reservation is required, so one can be released without naming a job.
 */
interface UsageCancellation {
  reservationId: string;
  errorMessage?: string;
  jobId?: string;
}

/** Credits held back for a job until it has ended. Only `UsageReservations` calls these. */
export function createUsageEndpoints(session: BackendSession) {
  async function reserveUsage(request: UsageReservationRequest): Promise<UsageReservation> {
    // Returned whole, since the caller needs the reservation's id besides the wallet. Commit and
    // cancellation hand back the wallet alone.
    return readAnswer(
      await post('reserve', request),
      record<UsageReservation>({ reservationId: name, wallet: walletSummary }),
    );
  }

  async function commitUsage(commit: UsageCommit): Promise<WalletSummary> {
    return readAnswer(await post('commit', commit), walletAnswer).wallet;
  }

  async function cancelUsage(cancellation: UsageCancellation): Promise<WalletSummary> {
    return readAnswer(await post('cancel', cancellation), walletAnswer).wallet;
  }

  function post(action: string, body: unknown): Promise<unknown> {
    // The action is one of three fixed words from this factory, which is why it goes into the path
    // unencoded.
    return session.request(`/api/usage/${action}`, { method: 'POST', body });
  }

  return { reserveUsage, commitUsage, cancelUsage };
}
