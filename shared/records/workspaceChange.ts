/** Makes the text of a workspace that was saved before into the next one. */
export interface WorkspaceChange {
  /** Up to the time of the save, which tells the texts apart: the old text must begin so, the new one does. */
  oldStart: string;
  newStart: string;
  /** What is replaced behind the start, as bytes of the old text in UTF-8; the first is 0. */
  from: number;
  to: number;
  text: string;
}
