/*
 * Checks how an error from a model platform becomes a record with a message, a code and a retry
 * flag, and how secrets are removed from text. Both functions are called directly with values from
 * tables, so a new wording of a platform needs just another row.
 */
import { expect, test } from 'vitest';
import { normalizeProviderError, redactSecrets } from '../../../../main/generation/normalizeProviderError.ts';

const missingModel =
  'The model or endpoint doubao-5 does not exist or you do not have access to it. Request id: 0217-ab';

// Message and code are chosen separately: the 401 row speaks of quota and still has the code
// auth_failed. The same missing model keeps its text for one provider and is rewritten for the
// other, with the model and the request id taken out of the original.
test.each([
  ['aliyun', new Error(''), 'Provider request failed.', 'provider_error', false],
  ['aliyun', 'request timed out', '云端模型响应超时，请稍后重试。', 'timeout', true],
  ['aliyun', 'upstream said 503', 'upstream said 503', 'provider_error', true],
  ['aliyun', '429 Too Many Requests', '云端模型服务繁忙，请稍后重试。', 'provider_busy', true],
  ['aliyun', 'HTTP 401: quota used up', /^模型平台提示 API 额度不足/, 'auth_failed', false],
  ['volcano', '积分余额不足，请先充值。', '积分余额不足，请先充值。', 'quota_or_limit_reached', false],
  ['aliyun', missingModel, missingModel, 'model_not_enabled', false],
  [
    'volcano',
    missingModel,
    /^火山方舟暂时无法访问模型 doubao-5：.+已开通。请求 ID：0217-ab$/,
    'model_not_enabled',
    false,
  ],
  [
    'volcano',
    'Account [42] has reached the set inference limit for the [doubao-seedream-5-lite] model',
    /^火山方舟账号 42 已达到 doubao-seedream-5-lite 模型的推理限额，/,
    'quota_or_limit_reached',
    false,
  ],
  [
    'volcano',
    'Account %!d(int64=42) has reached the set inference limit',
    /^火山方舟账号 42 已达到当前模型的推理限额，/,
    'quota_or_limit_reached',
    false,
  ],
])('%s: %s', (providerId, error, message, code, retryable) => {
  const record = normalizeProviderError({ providerId, presetId: 'scene', error });
  expect(record).toMatchObject({ providerId, presetId: 'scene', code, retryable });
  expect(record.message).toMatch(message);
});

// The header and its token are matched one after the other, which gives two marks. In apikey the
// match begins at key, so api stays. The sk- inside task-12 is no secret, and an object is written
// as JSON.
test.each([
  ['sent Bearer abc.def', 'sent [redacted]'],
  ['Authorization: Bearer abc', '[redacted][redacted]'],
  ['?apikey=12-ab&x=1', '?api[redacted]&x=1'],
  ['with sk-abcdefgh1234', 'with [redacted]'],
  ['task-12 failed', 'task-12 failed'],
  [{ id: 'AKIDabcdefgh12' }, '{"id":"[redacted]"}'],
])('%j shows no secret', (value, shown) => {
  expect(redactSecrets(value)).toBe(shown);
});
