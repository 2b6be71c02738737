import type { WalletSummary } from '../../shared/records/wallet.ts';

/** The credits that the user can spend now. */
export function getAvailablePoints(wallet: WalletSummary | null | undefined): number {
  if (!wallet) return 0;
  const available = Number.isFinite(wallet.availableCents)
    ? wallet.availableCents
    : wallet.balanceCents - (wallet.reservedCents ?? 0);
  return Math.max(0, Math.floor(available));
}

/** The part of them that comes from a monthly card. */
export function getMonthlyAvailablePoints(wallet: WalletSummary | null | undefined): number {
  if (!wallet || wallet.monthlyRefundPending) return 0;
  const monthly = Math.max(0, Math.floor((wallet.monthlyCents ?? 0) - (wallet.monthlyReservedCents ?? 0)));
  return Math.min(getAvailablePoints(wallet), monthly);
}
