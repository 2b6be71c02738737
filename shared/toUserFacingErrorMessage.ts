import { missingCreditTexts } from './missingCreditTexts.ts';

const DEFAULT_ERROR_MESSAGE = '操作失败，请稍后重试。';
export const conflictMessage = '当前操作与已有数据冲突，请刷新后重试。';
const modelAccessMessage = '模型服务授权配置无效，请联系管理员。';

/** Answers of the backend may be whole documents. */
const longestMessage = 10_000;

interface MessageTest {
  test(message: string): boolean;
}

/** The first that holds decides. A status code counts only after these. */
const textRules: readonly [MessageTest, string][] = [
  [/local-only:\/+/, '所需文件只保存在制作它的电脑上，请在那台电脑上操作，或重新选择文件。'],
  [/fields limit|too many fields/i, '提交内容的字段数量超过限制，请减少填写项后重试。'],
  [/files limit|too many files/i, '上传图片数量超过限制，最多上传两张图片。'],
  [/parts limit|too many parts/i, '上传内容项数量超过限制，请减少填写项或图片后重试。'],
  [/(?:file|payload|entity) too large/i, '上传图片超过大小限制，请使用不超过 20MB 的图片。'],
  [
    /unsupported media|unsupported file|invalid image type|invalid mime/i,
    '图片格式不受支持，请使用 PNG、JPG、JPEG 或 WebP。',
  ],
  [/api[\s_-]?key/i, modelAccessMessage],
  [{ test: isModelRefusal }, modelAccessMessage],
  [
    /ECONNRESET|ECONNREFUSED|ENOTFOUND|EAI_AGAIN|fetch failed|failed to fetch|network error|socket hang up/i,
    '无法连接云端服务，请检查网络连接后重试。',
  ],
  [/ETIMEDOUT|time ?out|timed out|AbortError/i, '请求超时，请稍后重试。'],
  [/ENOENT|no such file or directory/i, '所需文件不存在或已被移动，请重新选择文件。'],
  [/EACCES|EPERM|permission denied/i, '没有完成此操作所需的文件权限，请检查目录权限。'],
  [/ENOSPC|no space left/i, '磁盘空间不足，请清理空间后重试。'],
  [
    /^E[A-Z]+: [^,]+, (?:open|mkdir|copyfile|rename|unlink|l?stat|read|write)\b/,
    '无法读写文件，请检查保存位置，并关闭正在使用它的程序后重试。',
  ],
  [/^Export canceled\.$/, '已取消导出。'],
  [/\bsource (?:workflow |image )?changed\b/, '来源图片在无限画布中已有变化，请从无限画布重新打开后再替换。'],
];

const statusMessages = new Map([
  [401, '登录状态已失效，请重新登录。'],
  [402, missingCreditTexts.refused],
  [403, '当前账号没有执行此操作的权限。'],
  [404, '请求的内容不存在或已经失效。'],
  [409, conflictMessage],
  [413, '提交内容超过大小或数量限制，请调整后重试。'],
  [415, '提交的文件格式不受支持。'],
  [422, '提交内容无法处理，请检查填写内容后重试。'],
  [429, '服务当前请求过多，请稍后重试。'],
]);

const lateTextRules: readonly [MessageTest, string][] = [
  [/not enough|insufficient|balance/i, missingCreditTexts.refused],
  [/invalid json|json parse|unexpected token/i, '服务返回的数据格式异常，请稍后重试。'],
];

const chineseCharacter = /[\u3400-\u9fff]/;
const hiddenKey = '[密钥已隐藏]';

/**
 * One Chinese sentence for any failure, whatever its origin. Its own sentences map to themselves, because a failure may
 * pass here in the main process, in the bridge and in the page.
 */
export function toUserFacingErrorMessage(error: unknown, fallback = DEFAULT_ERROR_MESSAGE): string {
  const message = sanitizeMessage(extractMessage(error));
  return (
    findSentence(textRules, message) ??
    findStatusSentence(extractStatusCode(message)) ??
    findSentence(lateTextRules, message) ??
    (chineseCharacter.test(message) ? translateTerms(message) : fallback)
  );
}

function findSentence(rules: typeof textRules, message: string): string | undefined {
  return rules.find(([rule]) => rule.test(message))?.[1];
}

function findStatusSentence(statusCode: number | undefined): string | undefined {
  if (statusCode === undefined) return undefined;
  return statusCode >= 500 ? '云端服务暂时不可用，请稍后重试。' : statusMessages.get(statusCode);
}

function extractMessage(error: unknown): string {
  try {
    const hasMessage = typeof error === 'object' && error !== null && 'message' in error;
    return [hasMessage ? error.message : error].join(''); // A missing value joins as the empty text.
  } catch {
    return ''; // Neither does every object have a text form, nor does every getter answer.
  }
}

function sanitizeMessage(value: string): string {
  const [firstLine = ''] = value.slice(0, longestMessage).split(/\r?\n/, 1);
  return firstLine
    .replace(/sk-[\w-]{12,}/g, hiddenKey)
    .replace(/\bAKID[A-Za-z0-9]{12,}\b/g, hiddenKey)
    .replace(/^Error invoking remote method (?:'[^'"]+'|"[^'"]+"):\s*/, '')
    .replace(/^(?:Uncaught Exception:\s*)?(?:Error:\s*)+/, '')
    .trim();
}

/** A Chinese sentence may hold any number ("SKU 502"), so there the digits must be introduced as a status. */
function extractStatusCode(message: string): number | undefined {
  const match = chineseCharacter.test(message.replaceAll(hiddenKey, ''))
    ? /(?:HTTP|status(?: code)?|状态码)\s*[:：=]?\s*([1-5]\d{2})(?!\w)/i.exec(message)
    : /([1-5]\d{2})(?!\w)/.exec(message);
  return match ? Number(match[1]) : undefined;
}

/** Index searches: as a regular expression it takes quadratic time on a hostile text. */
function isModelRefusal(message: string): boolean {
  const text = message.toLowerCase();
  const index = text.indexOf('unauthorized');
  return index >= 0 && text.includes('model', index);
}

function translateTerms(message: string): string {
  return message
    .replace(/\bAI\b/gi, '智能')
    .replace(/\bAPI\s*Key\b/gi, '访问密钥')
    .replace(/\bAPI\b/gi, '接口')
    .replace(/\bHTTP\s*(\d{3})\b/gi, '状态码 $1');
}
