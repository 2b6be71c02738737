/** The backend books by the days of this zone, which has no summer time. */
export const usageTimeZone = 'Asia/Shanghai';
const offset = 8 * 60 * 60 * 1000;
export const dayLength = 24 * 60 * 60 * 1000;

/** The day of an instant, as YYYY-MM-DD. */
export const beijingDateKey = (instant: Date | number): string =>
  new Date(Number(instant) + offset).toISOString().slice(0, 10);

/** The instant at which its day begins. */
export const beijingDayStart = (instant: Date | number): number =>
  Math.floor((Number(instant) + offset) / dayLength) * dayLength - offset;

/** Empty for what is no time. */
export function formatBeijingDate(instant: Date | string): string {
  const date = new Date(instant);
  return Number.isNaN(date.getTime()) ? '' : beijingDateKey(date);
}

export function getBeijingUsageDate(instant: Date | number | string = Date.now()): string {
  const date = new Date(instant);
  if (Number.isNaN(date.getTime())) throw new Error('无法计算今日积分日期。');
  return beijingDateKey(date);
}
