/**
 * Writes byte counts as text in steps of 1024, with fixed texts for amounts that are zero,
 * negative or not finite.
 */
const units = ['B', 'KB', 'MB', 'GB', 'TB'];
export const gigabyte = 1024 ** 3;

const isAmount = (bytes: number): boolean => Number.isFinite(bytes) && bytes > 0;

export function formatBytes(bytes: number): string {
  if (!isAmount(bytes)) return '0 B';
  // 1536 bytes give unit 1 and so 1.5 KB; a fraction of a byte would give a negative unit without
  // the lower bound.
  const unit = Math.max(0, Math.min(units.length - 1, Math.floor(Math.log(bytes) / Math.log(1024))));
  const amount = bytes / 1024 ** unit;
  return `${amount.toFixed(amount >= 10 || unit === 0 ? 0 : 1)} ${units[unit]}`;
}

/** As it is typed into a field: whole, or with one decimal. */
export function formatGigabytes(bytes: number): string {
  if (!isAmount(bytes)) return '1';
  const gigabytes = bytes / gigabyte;
  return Number.isInteger(gigabytes) ? String(gigabytes) : gigabytes.toFixed(1);
}
