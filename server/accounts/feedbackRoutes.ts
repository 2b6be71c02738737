import { randomUUID } from 'node:crypto';
import { readOptionalText, readText } from '../http/fields.ts';
import { malformed } from '../http/HttpError.ts';
import type { Routes } from '../http/routes.ts';
import type { Services } from '../createServices.ts';

export const feedbackRoutes = ({ database, clock }: Services): Routes => ({
  'POST /api/feedback': async (call) => {
    const body = await call.readJson();
    const message = readText(body, 'message').trim();
    if (!message) throw malformed('请填写反馈内容。');
    const [id, createdAt] = [randomUUID(), clock().toISOString()];
    const [contact, appVersion, userAgent] = ['contact', 'appVersion', 'userAgent'].map((name) =>
      readOptionalText(body, name),
    );
    const values = [id, call.userId, message, contact, appVersion, userAgent, createdAt];
    database.run('insert into feedback values (?, ?, ?, ?, ?, ?, ?)', values);
    return { feedback: { id, createdAt } };
  },
});
