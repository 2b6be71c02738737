/*
 * Reads the text of a failure, masks it, rewords it for the user where a known phrase turns up,
 * and derives a code and a retry flag. normalizeProviderError runs these steps in that order, so
 * wording and classifying see masked text alone. The quota and transient tables serve both jobs: a
 * phrase added there changes the sentence as well as the code. Phrases are matched by plain
 * inclusion and their Latin letters are lower case, so text must be lower-cased before it is
 * tested.
 */
import type { ProviderError } from '../../shared/records/generation.ts';

// Turns whatever a provider or the network said into one record for the user. Masking comes before everything else.

const modelNotEnabledPhrases = [
  'has not activated the model',
  'not activated the model',
  'does not exist or you do not have access',
  '未开通模型',
];
const quotaPhrases = [
  'has reached the set inference limit',
  'inference limit',
  'safe experience mode',
  'model service has been paused',
  'quota',
  'out of quota',
  'insufficient balance',
  'insufficient credit',
  'no credit',
  'arrears',
  '余额不足',
  '额度不足',
  '额度用完',
  '调用限额',
  '推理限额',
  '免费额度',
  '欠费',
];
/**
 * Key order is the order of testing: "connection timed out" holds phrases of two groups and counts
 * as timeout, because that group comes first.
 */
const transientPhrases = {
  timeout: ['timeout', 'timed out', 'deadline exceeded', '超时', '响应时间过长', '请求耗时过长'],
  network: [
    'network',
    'connection',
    'fetch failed',
    'socket hang up',
    'econnreset',
    'econnrefused',
    'enotfound',
    'eai_again',
    'ssl',
    'tls',
    '网络',
    '无法连接',
    '连接失败',
    '连接中断',
    '连接重置',
  ],
  provider_busy: [
    'rate limit',
    'too many requests',
    'provider busy',
    'service busy',
    'server busy',
    'overloaded',
    '429',
    '服务繁忙',
    '系统繁忙',
    '请求过多',
  ],
};
type TransientCode = keyof typeof transientPhrases;
const transientCodes = Object.keys(transientPhrases) as TransientCode[];
/**
 * The Record type demands a sentence for each group above, so a new group without one does not
 * compile.
 */
const transientSentences: Record<TransientCode, string> = {
  timeout: '云端模型响应超时，请稍后重试。',
  network: '无法连接云端模型服务，请检查网络连接后重试。',
  provider_busy: '云端模型服务繁忙，请稍后重试。',
};

/**
 * The patterns run in turn, each on what the one before has left: "Authorization: Bearer abc"
 * becomes "Authorization: [redacted]", then "[redacted][redacted]". The g flag covers repeated
 * matches.
 */
const secretPatterns = [
  /\bsk-[\w-]{3,}/g,
  /AKID[\w-]{8,}/g,
  /key=[\w-]+/gi,
  /bearer\s+[\w.-]+/gi,
  /authorization:\s*[\w.\s-]+/gi,
];

const includesAny = (text: string, phrases: readonly string[]): boolean =>
  phrases.some((phrase) => text.includes(phrase));

export function redactSecrets(value: unknown): string {
  // JSON.stringify returns undefined for undefined itself, on which replace would throw.
  const text = typeof value === 'string' ? value : (JSON.stringify(value) ?? '');
  return secretPatterns.reduce((masked, pattern) => masked.replace(pattern, '[redacted]'), text);
}

export const isQuotaOrLimitError = (text: string): boolean => includesAny(text, quotaPhrases);
export const isNonRetryableProviderError = (text: string): boolean =>
  includesAny(text, ['401', '403', ...modelNotEnabledPhrases]) || isQuotaOrLimitError(text);
export const inferTransientProviderCode = (text: string): TransientCode | undefined =>
  transientCodes.find((code) => includesAny(text, transientPhrases[code]));
export const isTransientProviderCode = (code: string): boolean => Object.hasOwn(transientPhrases, code);

/** Expects lower-cased text. */
export function inferErrorCode(text: string): string {
  // The first match wins, so the order matters. A 403 that says "has not activated the model"
  // would otherwise be auth_failed, and "429 quota exceeded" would pass for provider_busy instead
  // of quota_or_limit_reached.
  if (includesAny(text, modelNotEnabledPhrases)) return 'model_not_enabled';
  if (['parameter', 'size', 'not valid'].every((phrase) => text.includes(phrase))) return 'invalid_size';
  if (includesAny(text, ['401', '403', 'auth'])) return 'auth_failed';
  if (isQuotaOrLimitError(text)) return 'quota_or_limit_reached';
  if (includesAny(text, ['safety', 'policy', 'moderation'])) return 'safety_rejected';
  return inferTransientProviderCode(text) ?? 'provider_error';
}

function describeRequestId(text: string): string {
  const id = /request id:\s*([a-z0-9-]+)/i.exec(text)?.[1];
  return id ? `请求 ID：${id}` : '';
}

export function localizeQuotaOrLimitMessage(providerId: string, message: string): string | undefined {
  if (!isQuotaOrLimitError(message.toLowerCase())) return undefined;
  // Credits are bought in this app: no provider's bill explains why they are gone.
  if (message.includes('积分余额不足')) return message;
  if (providerId !== 'volcano') {
    return (
      '模型平台提示 API 额度不足、账户余额不足或已达到调用限额。' +
      '请先到对应模型平台检查账单、免费额度和模型限额；充值、提升限额或切换其他可用模型后再重试。' +
      describeRequestId(message)
    );
  }
  // The second pattern finds the numbers that localizeProviderMessage has filled into holes as "账号
  // 123".
  const account = (/account\s+\[?(\d+)/i.exec(message) ?? /账号\s+(\d+)/.exec(message))?.[1];
  // Both details are optional. "account [123] has reached the set inference limit for the [m-1]
  // model" gives account 123 and model m-1; without them the sentence falls back to general words.
  const model = /for the\s+\[?([\w.:-]+)\]?\s+model/i.exec(message)?.[1];
  return (
    `火山方舟${account ? `账号 ${account} ` : ''}已达到${model ? ` ${model} 模型` : '当前模型'}的推理限额，` +
    '或 API 额度/余额已不足，模型服务已暂停。' +
    '请到火山方舟控制台检查账户余额、免费额度和模型限额；' +
    '如果开启了 Safe Experience Mode，请在 Model Activation 页面调整或关闭后再试。' +
    describeRequestId(message)
  );
}

function localizeVolcanoMessage(message: string): string {
  const id = describeRequestId(message);
  const missing = /model or endpoint\s+([\w.:-]+)\s+does not exist or you do not have access/i.exec(message)?.[1];
  if (missing) {
    return (
      `火山方舟暂时无法访问模型 ${missing}：模型 ID 可能已更新，或当前账号尚未开通该模型/接入点权限。` +
      `请先使用软件内最新模型 ID 重试；如果仍然报错，请到火山方舟控制台确认该模型已开通。${id}`
    );
  }
  const inactive = /has not activated the model\s+([\w.:-]+)/i.exec(message)?.[1];
  if (inactive) {
    return (
      `当前火山方舟账号尚未开通模型 ${inactive}。` +
      `请在火山方舟控制台开通该模型，或在左侧模型输入框填写你已开通的模型/接入点 ID。${id}`
    );
  }
  if (/parameter\s+`?size`?\s+specified in the request is not valid/i.test(message)) {
    return `火山方舟拒绝了当前输出尺寸。Seedream 4.0/5.0 需要 2K 级别的输出尺寸，请使用更新后的软件重试。${id}`;
  }
  return message;
}

export function localizeProviderMessage(providerId: string, message: string): string {
  // Some providers send their text with holes where a formatter failed.
  const text = message.replace(/%!\w+\(MISSING\)/g, '当前账号').replace(/%!\w+\(int64=(\d+)\)/g, '账号 $1');
  // Quota comes before the transient check, since "429 quota exceeded" also holds a busy phrase
  // and the user would merely be told to try again later.
  const quota = localizeQuotaOrLimitMessage(providerId, text);
  if (quota) return quota;
  const transientCode = inferTransientProviderCode(text.toLowerCase());
  if (transientCode) return transientSentences[transientCode];
  return providerId === 'volcano' ? localizeVolcanoMessage(text) : text;
}

function readFailureText(error: unknown): string {
  // The message of an Error is not enumerable, so JSON.stringify would lose it.
  if (error instanceof Error) return error.message;
  return typeof error === 'string' ? error : (JSON.stringify(error) ?? '');
}

export function normalizeProviderError(input: {
  providerId: string;
  presetId?: string;
  error: unknown;
  fallbackCode?: string;
}): ProviderError {
  const { providerId, presetId, error, fallbackCode } = input;
  const masked = redactSecrets(readFailureText(error) || 'Provider request failed.');
  const message = localizeProviderMessage(providerId, masked);
  // The masked original stays in, because a transient sentence replaces the provider's whole text
  // and with it any status or phrase that decides the code.
  const combined = `${masked} ${message}`.toLowerCase();
  const inferred = inferErrorCode(combined);
  // A server status makes a failure transient without changing its code: "HTTP 502 bad gateway"
  // stays provider_error, yet is retryable.
  const isTransient = isTransientProviderCode(inferred) || includesAny(combined, ['500', '502', '503', '504']);
  // A specific code from the caller wins over the inferred one, but retryable still follows the
  // text. A quota, access or model phrase rules out a retry even beside a transient one.
  return {
    providerId,
    ...(presetId !== undefined && { presetId }),
    code: fallbackCode && fallbackCode !== 'provider_error' ? fallbackCode : inferred,
    message,
    retryable: isTransient && !isNonRetryableProviderError(combined),
  };
}
