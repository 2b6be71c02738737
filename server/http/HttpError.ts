export interface HttpErrorDetails {
  headers?: Record<string, string>;
  /** Members of the body beside `message`. */
  members?: Record<string, unknown>;
  /** The fault of the server behind it, for the log. */
  cause?: unknown;
}

/**
 * A refusal that the user reads. The app sorts errors by their words, so messages are finished Chinese sentences
 * without English words and without numbers of three or more digits.
 */
export class HttpError extends Error {
  readonly status: number;
  readonly details: HttpErrorDetails;

  constructor(status: number, message: string, details: HttpErrorDetails = {}) {
    super(message, { cause: details.cause });
    this.status = status;
    this.details = details;
  }
}

export const malformed = (message = '请求格式有误，请更新软件后重试。'): HttpError => new HttpError(400, message);

/** The same for ids that never existed and for those of other users. */
export const notFound = (): HttpError => new HttpError(404, '请求的内容不存在或已经失效。');
