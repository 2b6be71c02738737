/** The time now, or just after what is to be outdated by it: another computer's clock may be ahead. */
export const nowAfter = (earlier: string): string =>
  new Date(Math.max(Date.now(), (Date.parse(earlier) || 0) + 1)).toISOString();
