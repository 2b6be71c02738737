import type { ProviderError } from '../../shared/records/generation.ts';

/** In order: the first pattern that fits decides. */
const failures: [pattern: RegExp, code: string, retryable: boolean][] = [
  [/人工核对|停止自动重试|预留积分仍保留/, 'MANAGED_VIDEO_RECONCILIATION_REQUIRED', false],
  [/安全审核|内容未通过|违规|敏感/, 'MANAGED_VIDEO_SAFETY', false],
  [/授权|API\s*Key|密钥|无权限/, 'MANAGED_VIDEO_AUTH', false],
  [/参数未被|参数错误|首帧图片.*不支持|格式.*不支持/, 'MANAGED_VIDEO_PARAMS', false],
  [/计费一致性|模型、供应商或计费记录不一致|请联系管理员/, 'MANAGED_VIDEO_CONSISTENCY', false],
  [/安全校验|文件过大|文件为空|结果.*无效/, 'MANAGED_VIDEO_RESULT_INVALID', false],
  [/繁忙|限流|额度/, 'MANAGED_VIDEO_BUSY', true],
  [/连接|网络|状态持续失败/, 'MANAGED_VIDEO_NETWORK', true],
  [/超时|超过.*分钟/, 'MANAGED_VIDEO_TIMEOUT', true],
];

/** Says from the backend's own words what went wrong with a video. */
export function classifyManagedVideoFailure(message: string): Pick<ProviderError, 'code' | 'retryable'> {
  const failure = failures.find(([pattern]) => pattern.test(message));
  return failure ? { code: failure[1], retryable: failure[2] } : { code: 'MANAGED_VIDEO_FAILED', retryable: true };
}
