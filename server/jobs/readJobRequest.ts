/*
 * Brings both kinds of creation request into one shape: the request record and a list of inputs
 * that can be read and kept. Files of a form are held in memory until keep stores them, while
 * named assets must be ready and their keep just answers the id. A caller can therefore look at
 * the pictures before anything is stored.
 */
import type { Services } from '../createServices.ts';
import type { Call } from '../http/Call.ts';
import { HttpError, malformed } from '../http/HttpError.ts';
import { type JsonRecord, readFormRequest, readTexts, requireRecord } from '../http/jsonRecords.ts';
import { readPicture } from '../http/readPicture.ts';

export const inputRoles = ['source', 'mask', 'reference'] as const;

export interface JobInput {
  role: (typeof inputRoles)[number];
  read: () => Promise<Buffer>;
  /** Keeps the picture if it came with the request, and answers its asset's id. */
  keep: () => Promise<string>;
}

/** A creation brings its pictures as files, or names those that were uploaded before. */
export async function readJobRequest(
  call: Call,
  { assets, files }: Services,
): Promise<{ request: JsonRecord; inputs: JobInput[] }> {
  const { userId } = call;
  if (call.isForm) {
    const form = await call.readForm();
    // Inputs follow the order of inputRoles: a form that lists a reference before its source still
    // yields the source first.
    const parts = inputRoles.flatMap((role) => form.getAll(role).map((file) => ({ role, file })));
    const inputs = parts.map(async ({ role, file }) => {
      // A form field may also hold plain text, which has no bytes to read.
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
    // Narrows the asset's role to the known ones; an asset with another role gives undefined and
    // is refused below.
    const role = inputRoles.find((one) => one === asset.role);
    if (!role || asset.status !== 'ready') throw new HttpError(422, '输入图片已经失效，请重新提交。');
    return { role, read: () => files.read(asset.file), keep: async () => id };
  });
  return { request: requireRecord(body.request), inputs };
}
