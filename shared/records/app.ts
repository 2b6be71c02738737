/** The folders and addresses that the page may show. */
export interface AppPaths {
  userDataPath: string;
  outputsPath: string;
  defaultExportPath: string;
  backendUrl: string;
  adminUrl: string;
}

/** What the page reports of its unsaved work. */
export interface AppCloseState {
  hasUnsavedContent: boolean;
  unsavedContentLabels?: string[];
  /** The request before closing that it deals with now: the question is on the screen, or it saves. */
  requestId?: string;
}

export interface CloseConfirmationRequest {
  requestId: string;
  title: string;
  message: string;
  detailLines: string[];
  cancelLabel: string;
  confirmLabel: string;
  hasUnfinishedWork: boolean;
  /** The app ends in any case: the page asks nothing, and answers once it has saved. */
  isDecided?: boolean;
}

export interface CloseConfirmationResponse {
  requestId: string;
  confirmed: boolean;
}

export type AppUpdatePhase =
  | 'idle'
  | 'unsupported'
  | 'checking'
  | 'available'
  | 'not-available'
  | 'downloading'
  | 'downloaded'
  | 'error';

export interface AppUpdateStatus {
  phase: AppUpdatePhase;
  currentVersion: string;
  availableVersion?: string;
  releaseName?: string;
  lastCheckedAt?: string;
  downloadMode?: 'unknown' | 'differential' | 'full';
  percent?: number;
  transferred?: number;
  total?: number;
  bytesPerSecond?: number;
  message: string;
}

export interface SystemNotificationRequest {
  /** Shown at most once for each id. */
  id: string;
  title: string;
  body: string;
}
