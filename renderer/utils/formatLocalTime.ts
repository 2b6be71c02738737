/** An instant as the user's clock shows it. Records from elsewhere may lack theirs. */
export function formatLocalTime(instant: string): string {
  const time = new Date(instant);
  return Number.isNaN(time.getTime()) ? '—' : time.toLocaleString('zh-CN');
}
