/*
 * Takes an input picture in two calls: the first checks the declared type and size and announces
 * the asset for the user, the second completes it with the upload token and answers its id.
 */
import type { Services } from '../createServices.ts';
import { readChoice, readText, readWhole } from '../http/jsonRecords.ts';
import type { Routes } from '../http/routes.ts';
import { checkPicture } from '../http/readPicture.ts';
import { inputRoles } from './readJobRequest.ts';

export const inputRoutes = ({ assets }: Services): Routes => ({
  'GET /api/storage/status': () => ({ cosEnabled: true }),
  'POST /api/generation/input-assets/uploads': async (call) => {
    const body = await call.readJson();
    const mimeType = readText(body, 'mimeType');
    const sizeBytes = readWhole(body, 'sizeBytes');
    // The result is ignored, so a refusal must come as an exception, and it has to come before
    // announce is reached.
    checkPicture(mimeType, sizeBytes);
    return assets.announce(call.userId, {
      purpose: 'input',
      role: readChoice(body, 'role', inputRoles),
      mimeType,
      originalName: readText(body, 'originalName'),
      sizeBytes,
      sha256: readText(body, 'sha256'),
    });
  },
  'POST /api/generation/input-assets/*/complete': async (call) => {
    const uploadToken = readText(await call.readJson(), 'uploadToken');
    const { id } = await assets.complete(call.userId, call.parts[0] ?? '', uploadToken);
    return { id };
  },
});
