import { detectImageMimeType } from '../../shared/imageFileValidation.ts';
import { type Call, isRecord, type JsonRecord, readFormRequest } from '../http/Call.ts';
import { readTexts } from '../http/fields.ts';
import { HttpError, malformed } from '../http/HttpError.ts';
import type { Assets } from '../storage/Assets.ts';

export interface JobInput {
  role: 'source' | 'mask' | 'reference';
  /** Keeps the file when it came with the request, and answers its asset's id. */
  keep: () => Promise<string>;
}

const roles = ['source', 'mask', 'reference'] as const;
export const mostInputBytes = 20 * 1024 * 1024;

/** A creation brings its pictures as files, or names those that were uploaded before. */
export async function readJobRequest(call: Call, assets: Assets): Promise<{ request: JsonRecord; inputs: JobInput[] }> {
  if (call.isForm) {
    const form = await call.readForm();
    const files = roles.flatMap((role) => form.getAll(role).map((file) => ({ role, file })));
    const inputs = files.map(({ role, file }) => {
      if (!(file instanceof File)) throw malformed();
      checkInput(file.type, file.size);
      return { role, keep: () => storeInput(call.userId, role, file, assets) };
    });
    return { request: readFormRequest(form), inputs };
  }
  const body = await call.readJson();
  if (!isRecord(body.request)) throw malformed();
  const inputs = readTexts(body, 'inputAssetIds').map((id) => {
    const { role, status } = assets.get(call.userId, id);
    const known = roles.find((one) => one === role);
    if (!known || status !== 'ready') throw new HttpError(422, '输入图片已经失效，请重新提交。');
    return { role: known, keep: async () => id };
  });
  return { request: body.request, inputs };
}

export function checkInput(mimeType: string, sizeBytes: number): void {
  if (!['image/png', 'image/jpeg', 'image/webp'].includes(mimeType)) {
    throw new HttpError(415, '仅支持常见格式的图片，请转换后重试。');
  }
  if (sizeBytes > mostInputBytes) throw new HttpError(413, '图片文件过大，请压缩后重试。');
}

async function storeInput(userId: string, role: string, file: File, assets: Assets): Promise<string> {
  const bytes = Buffer.from(await file.arrayBuffer());
  if (detectImageMimeType(bytes) !== file.type) throw new HttpError(415, '图片内容与格式不符，请重新导出后重试。');
  return assets.store(userId, bytes, { purpose: 'input', role, mimeType: file.type, originalName: file.name });
}
