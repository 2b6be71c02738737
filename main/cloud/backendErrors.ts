import { ManagedNetworkError, UnreadableAnswerError } from './managedRequestErrors.ts';

export const unreachableMessage = '无法连接云端账本服务，请检查网络连接后重试。';

/** A request that failed to reach the backend or whose outcome stays open: its idempotency key stays reserved. */
export class BackendNetworkError extends ManagedNetworkError {}

/** A prompt answer that can't be trusted; the request's key is kept, so that asking again costs nothing. */
export class PromptResponseIntegrityError extends UnreadableAnswerError {
  constructor() {
    super('云端提示词响应格式异常；原请求标识已安全保留，请稍后重试同一操作。');
  }
}
