/*
 * Joins the route tables of the areas into two: one for requests without a signed-in user, one for
 * those that need one. Each area builds its own table from the shared services, and the spreads
 * merge them by key, which is the method and the path pattern. If two tables in one group had the
 * same key, the later spread would replace the earlier.
 */
import { accountRoutes, signInRoutes } from './accounts/accountRoutes.ts';
import { avatarRoutes } from './accounts/avatarRoutes.ts';
import { feedbackRoutes } from './accounts/feedbackRoutes.ts';
import { catalogueRoutes } from './catalogue/catalogueRoutes.ts';
import { checkoutPageRoutes } from './credits/checkoutPageRoutes.ts';
import { paymentRoutes } from './credits/paymentRoutes.ts';
import { walletRoutes } from './credits/walletRoutes.ts';
import type { Routes } from './http/routes.ts';
import { imageJobRoutes } from './jobs/imageJobRoutes.ts';
import { inputRoutes } from './jobs/inputRoutes.ts';
import { videoJobRoutes } from './jobs/videoJobRoutes.ts';
import { libraryRoutes } from './library/libraryRoutes.ts';
import { promptRoutes } from './prompts/promptRoutes.ts';
import type { Services } from './createServices.ts';
import { fileRoutes } from './storage/fileRoutes.ts';

/**
 * Handlers here run with an empty `userId`, so they can't rely on it.
 */
export const openRoutes = (services: Services): Routes => ({
  'GET /health': () => ({ ok: true, service: 'tovira-standin' }),
  ...signInRoutes(services),
  ...fileRoutes(services),
  ...checkoutPageRoutes(services),
});

export const signedInRoutes = (services: Services): Routes => ({
  ...accountRoutes(services),
  ...avatarRoutes(services),
  ...feedbackRoutes(services),
  ...catalogueRoutes(services),
  ...inputRoutes(services),
  ...imageJobRoutes(services),
  ...videoJobRoutes(services),
  ...promptRoutes(services),
  ...libraryRoutes(services),
  ...walletRoutes(services),
  ...paymentRoutes(services),
});
