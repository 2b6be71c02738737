/** Runs of white space become one blank; any other control character makes the name unfit. */
export function normalizeAccountName(value: unknown): string {
  const name = typeof value === 'string' ? value.trim().replace(/\s+/g, ' ') : '';
  // oxlint-disable-next-line no-control-regex -- finding them is the point
  if (!name || name.length > 48 || /[\u0000-\u001f\u007f]/.test(name)) {
    throw new Error('账户名称请输入 1–48 个字符。');
  }
  return name;
}
