import { readText } from '../http/jsonRecords.ts';
import type { Routes } from '../http/routes.ts';
import type { Services } from '../createServices.ts';

export const signInRoutes = ({ accounts }: Services): Routes => ({
  'POST /api/auth/register': async (call) => {
    const body = await call.readJson();
    return accounts.register(readText(body, 'username'), readText(body, 'password'));
  },
  'POST /api/auth/login': async (call) => {
    const body = await call.readJson();
    return accounts.login(readText(body, 'username'), readText(body, 'password'));
  },
  'POST /api/auth/refresh': async (call) => accounts.refresh(readText(await call.readJson(), 'refreshToken')),
});

export const accountRoutes = ({ accounts }: Services): Routes => ({
  // The app sends this at every quit, so the sign-in must outlive it.
  'POST /api/auth/logout': () => ({}),
  'POST /api/presence/heartbeat': () => ({}),
  'GET /api/me': ({ userId }) => ({ session: accounts.getProfile(userId) }),
  'PATCH /api/me': async (call) => ({
    session: accounts.rename(call.userId, readText(await call.readJson(), 'username')),
  }),
});
