import { detectImageMimeType } from '../../shared/imageFileValidation.ts';
import type { Services } from '../createServices.ts';
import type { Call } from '../http/Call.ts';
import { HttpError, malformed } from '../http/HttpError.ts';
import { type JsonRecord, readFormRequest, readTexts, requireRecord } from '../http/jsonRecords.ts';

export const inputRoles = ['source', 'mask', 'reference'] as const;

export interface JobInput {
  role: (typeof inputRoles)[number];
  read: () => Promise<Buffer>;
  /** Keeps the picture if it came with the request, and answers its asset's id. */
  keep: () => Promise<string>;
}

const mostInputBytes = 20 * 1024 * 1024;

/** A creation brings its pictures as files, or names those that were uploaded before. */
export async function readJobRequest(
  call: Call,
  { assets, files }: Services,
): Promise<{ request: JsonRecord; inputs: JobInput[] }> {
  const { userId } = call;
  if (call.isForm) {
    const form = await call.readForm();
    const parts = inputRoles.flatMap((role) => form.getAll(role).map((file) => ({ role, file })));
    const inputs = parts.map(async ({ role, file }) => {
      if (!(file instanceof File)) throw malformed();
      const bytes = await readPicture(file);
      const { type: mimeType, name: originalName } = file;
      const keep = () => assets.store(userId, bytes, { purpose: 'input', role, mimeType, originalName });
      return { role, read: async () => bytes, keep };
    });
    return { request: readFormRequest(form), inputs: await Promise.all(inputs) };
  }
  const body = await call.readJson();
  const inputs = readTexts(body, 'inputAssetIds').map((id) => {
    const asset = assets.get(userId, id);
    const role = inputRoles.find((one) => one === asset.role);
    if (!role || asset.status !== 'ready') throw new HttpError(422, '输入图片已经失效，请重新提交。');
    return { role, read: () => files.read(asset.file), keep: async () => id };
  });
  return { request: requireRecord(body.request), inputs };
}

/** The bytes of a picture that came in a form. */
export async function readPicture(file: File): Promise<Buffer> {
  checkPicture(file.type, file.size);
  const bytes = Buffer.from(await file.arrayBuffer());
  if (detectImageMimeType(bytes) !== file.type) throw new HttpError(415, '图片内容与格式不符，请重新导出后重试。');
  return bytes;
}

export function checkPicture(mimeType: string, sizeBytes: number): void {
  if (!['image/png', 'image/jpeg', 'image/webp'].includes(mimeType)) {
    throw new HttpError(415, '仅支持常见格式的图片，请转换后重试。');
  }
  if (sizeBytes > mostInputBytes) throw new HttpError(413, '图片文件过大，请压缩后重试。');
}
