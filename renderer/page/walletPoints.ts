import { formatCredits } from '../../shared/creditPricing.ts';
import type { WalletSummary } from '../../shared/records/wallet.ts';

/** The credits that the user can spend now. */
export function getAvailablePoints(wallet: WalletSummary | null | undefined): number {
  if (!wallet) return 0;
  const available = Number.isFinite(wallet.availableCents)
    ? wallet.availableCents
    : wallet.balanceCents - (wallet.reservedCents ?? 0);
  return Math.max(0, Math.floor(available));
}

/** The same, but null while the wallet could not be read: that is no balance of 0. */
export const findBalance = (wallet: WalletSummary | null): number | null => wallet && getAvailablePoints(wallet);

/** A balance that isn't known refuses nothing. The cloud does, before it takes anything. */
export const canPay = (balance: number | null, cost: number): boolean => balance === null || balance >= cost;

export const unknownBalance = '读取中…';

export const formatBalance = (balance: number | null): string =>
  balance === null ? unknownBalance : formatCredits(balance);

/** The part of them that comes from a monthly card. */
export function getMonthlyAvailablePoints(wallet: WalletSummary | null | undefined): number {
  if (!wallet || wallet.monthlyRefundPending) return 0;
  const monthly = Math.max(0, Math.floor((wallet.monthlyCents ?? 0) - (wallet.monthlyReservedCents ?? 0)));
  return Math.min(getAvailablePoints(wallet), monthly);
}
