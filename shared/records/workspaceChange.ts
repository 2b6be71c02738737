/** Makes the text of a workspace that was saved before into the next one. */
export interface WorkspaceChange {
  /** Up to the time of the save, which tells the texts apart: the old text must begin so, the new one does. */
  oldStart: string;
  newStart: string;
  /** What is replaced behind the start; its first character is 0. */
  from: number;
  to: number;
  text: string;
}

export function changeWorkspace(stored: string, { oldStart, newStart, from, to, text }: WorkspaceChange): string {
  const rest = stored.slice(oldStart.length);
  return newStart + rest.slice(0, from) + text + rest.slice(to);
}
