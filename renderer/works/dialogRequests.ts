/** A question that a screen asks through the app's one confirmation dialog. */
export interface AppConfirmationRequest {
  title: string;
  message: string;
  detailLines?: string[];
  /** "取消" when absent. */
  cancelLabel?: string;
  /** A third button, shown only together with `onAlternate`. */
  alternateLabel?: string;
  confirmLabel: string;
  tone?: 'warning' | 'danger';
  onConfirm(): Promise<void> | void;
  onCancel?(): Promise<void> | void;
  onAlternate?(): Promise<void> | void;
  /** Hears when the question has come onto the screen, and when it has left it. */
  onShown?(isShown: boolean): void;
}

export interface DeleteResultTarget {
  mediaType: 'image' | 'video';
  /** Empty for a whole job. */
  resultPath: string;
  resultId?: string;
  /** Absent when the result has no job in the history. */
  jobId?: string;
  title: string;
  detail: string;
  /** The result is not on the generation page. */
  historyOnly?: boolean;
  /** The target lies in the recycle bin already. */
  permanentOnly?: boolean;
  wholeJob?: boolean;
  closePreviewOnDelete?: boolean;
  /** The target stands for so many selected images. */
  batchCount?: number;
}

export interface DeleteResultChoice {
  scope: 'current' | 'history';
  purgeFromRecycleBin: boolean;
}
