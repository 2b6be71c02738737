import type { Routes } from '../http/routes.ts';
import type { Services } from '../Services.ts';

export const walletRoutes = ({ credits }: Services): Routes => ({
  'GET /api/wallet': ({ userId }) => ({ wallet: credits.getWallet(userId) }),
});
