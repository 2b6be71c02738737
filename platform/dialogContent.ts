// What the main process and the script that draws the shell's dialogs tell each other.

export interface MessageBoxOptions {
  kind?: 'info' | 'question' | 'warning' | 'error';
  title: string;
  message: string;
  detail?: string;
  buttons: string[];
  /** The button that has the focus at first. */
  defaultId?: number;
  /** The button that closing the box stands for. */
  cancelId?: number;
}

export interface FolderChooserContent {
  title: string;
  /** "" is the list of the computer's drives. */
  folder: string;
  names: string[];
  /** What went wrong with the last step. */
  problem?: string;
  /** The path that was typed for it: whoever presses the button again still means that. */
  wanted?: string;
}

export type DialogContent = { messageBox: MessageBoxOptions } | { folderChooser: FolderChooserContent };

export type FolderStep =
  /** Relative to the folder that is shown, or absolute. One that is chosen ends the dialog if it opens. */
  | { open: string; isChosen?: true }
  /** A new folder of this name. */
  | { create: string };

/** What the script offers. */
export interface ShellDialog {
  /** Answers the room that the dialog needs as a window of its own. */
  show(content: DialogContent): { width: number; height: number };
  /** The index of a button or a step; null when the user closes the dialog. */
  waitForAnswer(): Promise<number | FolderStep | null>;
  close(): void;
}
