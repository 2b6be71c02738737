const offset = 8 * 3_600_000;
export const dayLength = 24 * 3_600_000;

/** The day in Beijing, as YYYY-MM-DD. It has no summer time. */
export function beijingDay(time: Date | string): string {
  return new Date(new Date(time).getTime() + offset).toISOString().slice(0, 10);
}

/** The moment at which a Beijing day begins. */
export function startOfBeijingDay(day: string): Date {
  return new Date(Date.parse(`${day}T00:00:00.000Z`) - offset);
}
