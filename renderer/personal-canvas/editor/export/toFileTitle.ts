/** A title that every system takes as a file name. */
export function toFileTitle(title: string): string {
  // oxlint-disable-next-line no-control-regex -- they are what must go
  return title.replace(/[<>:"/\\|?*\u0000-\u001f]/g, '-').trim() || '修复图片';
}
