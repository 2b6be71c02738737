/** The signed-in user. `userId` keys all of a user's data; `accountId` is the name-like id shown and remembered. */
export interface SessionSummary {
  userId: string;
  accountId: string;
  username: string;
  createdAt: string;
}

export interface AuthCredentials {
  username: string;
  password: string;
}

export interface SavedAuthCredentials {
  username: string;
  password?: string;
  rememberPassword: boolean;
}

export interface AccountListEntry extends SessionSummary {
  /** This computer keeps the account's session. */
  remembered: boolean;
}

export type AccountAvatarPreset = 'robot' | 'sun' | 'leaf' | 'orbit' | 'custom';

export interface AccountAvatarAsset {
  id: string;
  mimeType: 'image/png' | 'image/jpeg' | 'image/webp';
  sizeBytes: number;
  sha256: string;
}

export interface AccountAvatarProfile {
  userId: string;
  /** 0 while the account has never stored an avatar. */
  revision: number;
  preset: AccountAvatarPreset;
  updatedAt: string | null;
  asset: AccountAvatarAsset | null;
  contentPath: string | null;
  /** Only for "custom": the picture itself. */
  imageDataUrl?: string;
}

export interface AccountAvatarUpdate {
  userId: string;
  preset: AccountAvatarPreset;
  /** The revision that the caller last read. */
  expectedRevision: number;
  imageDataUrl?: string;
}

export interface FeedbackSubmission {
  message: string;
  contact?: string;
}
