import { randomUUID } from 'node:crypto';
import { readOptionalText, readText } from '../http/jsonRecords.ts';
import { malformed } from '../http/HttpError.ts';
import type { Routes } from '../http/routes.ts';
import type { Services } from '../createServices.ts';

export const feedbackRoutes = ({ database, clock }: Services): Routes => ({
  'POST /api/feedback': async (call) => {
    const body = await call.readJson();
    const message = readText(body, 'message').trim();
    if (!message) throw malformed('请填写反馈内容。');
    const [id, createdAt] = [randomUUID(), clock().toISOString()];
    database.insert('feedback', {
      id,
      user_id: call.userId,
      message,
      contact: readOptionalText(body, 'contact'),
      app_version: readOptionalText(body, 'appVersion'),
      user_agent: readOptionalText(body, 'userAgent'),
      created_at: createdAt,
    });
    return { feedback: { id, createdAt } };
  },
});
