import { toUserFacingErrorMessage } from '../../../shared/toUserFacingErrorMessage.ts';

/** Says that nothing was charged only where that is known: an answer that got lost may still have been paid. */
export function describePromptFailure(error: unknown): string {
  const message = toUserFacingErrorMessage(error);
  const isOutcomeOpen = message.includes('安全保留') || message.startsWith('无法连接云端');
  return `${isOutcomeOpen ? '生成结果待确认：' : '生成失败，未扣除积分：'}${message}`;
}
