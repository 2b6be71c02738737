/*
 * Reserves credits for a job and later settles or releases them. `reserveUsage` gives the
 * `reservationId` that `commitUsage` or `cancelUsage` must then name. Each of the three answers
 * with the wallet in the app's own form, so the caller learns the new balance at every step.
 */
import type { WalletSummary } from '../../shared/records/wallet.ts';
import type { BackendSession } from './session/BackendSession.ts';
import { type BackendWallet, mapWallet } from './WalletEndpoints.ts';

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
  /**
   * Sent on its own and not taken from the reservation, so it can differ from `estimatedPoints`.
   */
  chargedPoints: number;
  resultCount: number;
  errorMessage?: string;
}

export interface UsageCancellation {
  reservationId: string;
  errorMessage?: string;
  /**
   * Optional, so a reservation can also be given up before its job has an id.
   */
  jobId?: string;
}

interface WalletAnswer {
  wallet: BackendWallet;
}

/** Credits held back for a job until it has ended. */
export class UsageEndpoints {
  readonly #session: BackendSession;

  constructor(session: BackendSession) {
    this.#session = session;
  }

  async reserveUsage(request: UsageReservationRequest): Promise<UsageReservation> {
    const answer = await this.#post<Omit<UsageReservation, 'wallet'> & WalletAnswer>('reserve', request);
    // Picks the members out, so that others in the answer go no further.
    const { reservationId, estimatedPoints, wallet } = answer;
    return { reservationId, estimatedPoints, wallet: mapWallet(wallet) };
  }

  async commitUsage(commit: UsageCommit): Promise<WalletSummary> {
    return mapWallet((await this.#post<WalletAnswer>('commit', commit)).wallet);
  }

  async cancelUsage(cancellation: UsageCancellation): Promise<WalletSummary> {
    return mapWallet((await this.#post<WalletAnswer>('cancel', cancellation)).wallet);
  }

  /**
   * Failures of the request reach the caller unchanged; nothing is retried or released here.
   */
  #post<Answer>(action: string, body: unknown): Promise<Answer> {
    return this.#session.request(`/api/usage/${action}`, { method: 'POST', body });
  }
}
