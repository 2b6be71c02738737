import type { Call } from '../http/Call.ts';
import { readChoice, readWhole } from '../http/jsonRecords.ts';
import { HttpError, malformed } from '../http/HttpError.ts';
import { Reply } from '../http/Reply.ts';
import type { Routes } from '../http/routes.ts';
import type { Services } from '../createServices.ts';

export const avatarRoutes = ({ avatars }: Services): Routes => ({
  'GET /api/me/avatar': (call) => avatars.getProfile(requireOwnAccount(call)),
  'GET /api/me/avatar/bytes': (call) => {
    const { path, mimeType } = avatars.getPicture(requireOwnAccount(call), call.query.get('revision'));
    return Reply.file(path, mimeType);
  },
  'PUT /api/me/avatar': async (call) => {
    const userId = requireOwnAccount(call);
    if (!call.isForm) {
      const body = await call.readJson();
      const preset = readChoice(body, 'preset', ['robot', 'sun', 'leaf', 'orbit']);
      return avatars.setPreset(userId, readWhole(body, 'expectedRevision'), preset);
    }
    const form = await call.readForm();
    const [revision, picture] = [form.get('expectedRevision'), form.get('file')];
    if (typeof revision !== 'string' || !/^\d{1,9}$/.test(revision) || !(picture instanceof File)) throw malformed();
    return avatars.setPicture(userId, Number(revision), picture);
  },
});

/** The app names the account that it means, since another one may have signed in meanwhile. */
function requireOwnAccount(call: Call): string {
  if (call.header('x-tovira-userid') !== call.userId) throw new HttpError(403, '账号已切换，请重新操作。');
  return call.userId;
}
