/*
 * Feeds errors, strings, numbers and bare objects to the function that words errors for users, and
 * compares the sentences that come out. Each row runs twice, the second time with its own result
 * as input.
 */
import { expect, test } from 'vitest';
import { toUserFacingErrorMessage } from '../../../shared/toUserFacingErrorMessage.ts';

const fallback = '操作失败，请稍后重试。';

// The rows also show which rule wins. A status at the head beats the hiding of a key. A Chinese
// sentence beats a bare number in it, so "SKU 502 …" stays, while "E500" becomes the cloud
// sentence. Eight digits in a row, as in 20250101, hold no status code.
test.each([
  // Where the message comes from
  [new Error('ENOSPC: no space left on device'), '磁盘空间不足，请清理空间后重试。'],
  [
    new Error("EBUSY: resource busy or locked, copyfile '/作品/1.png' -> '/导出/1.png'"),
    '无法读写文件，请检查保存位置，并关闭正在使用它的程序后重试。',
  ],
  [{ message: 'fetch failed' }, '无法连接云端服务，请检查网络连接后重试。'],
  [
    new Error('Canvas source changed while committing the repair.'),
    '来源图片在无限画布中已有变化，请从无限画布重新打开后再替换。',
  ],
  [{ message: undefined }, fallback],
  [404, '请求的内容不存在或已经失效。'],
  [undefined, fallback],
  [Object.create(null), fallback],

  // What is taken off it
  [
    "Error invoking remote method 'a:b': Error: HTTP 413: Request Entity Too Large",
    '上传图片超过大小限制，请使用不超过 20MB 的图片。',
  ],
  ['Uncaught Exception: Error: Error: timeout', '请求超时，请稍后重试。'],
  ['Uncaught Exception: foo', fallback],
  ['something\nHTTP 401', fallback],

  // Access keys
  ['任务 task-abcdefghijkl1 失败', '任务 ta[密钥已隐藏] 失败'],
  ['密钥 AKIDabcdefghijkl 失效', '密钥 [密钥已隐藏] 失效'],
  ['标记 AKIDabcdefghijkl_1 失效', '标记 AKIDabcdefghijkl_1 失效'],
  ['500 Internal Server Error: sk-abcdefghijkl1', '云端服务暂时不可用，请稍后重试。'],

  // Status codes
  ['HTTP 500: 后端请求失败。', '云端服务暂时不可用，请稍后重试。'],
  ['HTTP 404页面', '请求的内容不存在或已经失效。'],
  ['请求失败，状态码：429', '服务当前请求过多，请稍后重试。'],
  ['E500', '云端服务暂时不可用，请稍后重试。'],
  ['x123y', fallback],
  ['20250101', fallback],
  ['SKU 502 缺少“输入图片”输入。', 'SKU 502 缺少“输入图片”输入。'],
  ['需要 1,500积分', '需要 1,500积分'],

  // Model access
  ['401 Unauthorized: no access to MODEL x', '模型服务授权配置无效，请联系管理员。'],
  ['model refused: unauthorized', fallback],
  ['缺少 API Key', '模型服务授权配置无效，请联系管理员。'],

  // English terms in a Chinese sentence
  ['缺少 API  Key', '缺少 访问密钥'],
  ['调用AI失败', '调用智能失败'],
  ['OpenAI 错误', 'OpenAI 错误'],
  ['HTTP 400 API 错误', '状态码 400 接口 错误'],
])('%j becomes, and stays, "%s"', (error, sentence) => {
  expect(toUserFacingErrorMessage(error)).toBe(sentence);
  // Results such as "状态码 400 接口 错误" still contain a code and must not be translated again.
  expect(toUserFacingErrorMessage(sentence)).toBe(sentence);
});

test('the caller chooses the fallback', () => {
  expect(toUserFacingErrorMessage(new Error('foo'), '图片选择失败，请重试。')).toBe('图片选择失败，请重试。');
});

// The leading space goes but the prefix stays, so prefixes are looked for before the text is
// trimmed.
test('a prefix counts only at the very start', () => {
  expect(toUserFacingErrorMessage(' Error: 中文')).toBe('Error: 中文');
});
