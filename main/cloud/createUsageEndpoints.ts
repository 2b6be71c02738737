import type { WalletSummary } from '../../shared/records/wallet.ts';
import type { BackendSession } from './session/BackendSession.ts';
import { type BackendWallet, mapWallet } from './createWalletEndpoints.ts';

export interface UsageReservationRequest {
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

export interface UsageCommit {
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

export interface UsageCancellation {
  reservationId: string;
  errorMessage?: string;
  jobId?: string;
}

interface WalletAnswer {
  wallet: BackendWallet;
}

/** Credits held back for a job until it has ended. */
export function createUsageEndpoints(session: BackendSession) {
  async function reserveUsage(request: UsageReservationRequest): Promise<UsageReservation> {
    const answer = await post<Omit<UsageReservation, 'wallet'> & WalletAnswer>('reserve', request);
    const { reservationId, estimatedPoints, wallet } = answer;
    return { reservationId, estimatedPoints, wallet: mapWallet(wallet) };
  }

  async function commitUsage(commit: UsageCommit): Promise<WalletSummary> {
    return mapWallet((await post<WalletAnswer>('commit', commit)).wallet);
  }

  async function cancelUsage(cancellation: UsageCancellation): Promise<WalletSummary> {
    return mapWallet((await post<WalletAnswer>('cancel', cancellation)).wallet);
  }

  function post<Answer>(action: string, body: unknown): Promise<Answer> {
    return session.request(`/api/usage/${action}`, { method: 'POST', body });
  }

  return { reserveUsage, commitUsage, cancelUsage };
}
