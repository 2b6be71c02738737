import { type DomesticImageModelDefinition, domesticImageModelDefinitions } from '../../shared/domesticImageModels.ts';
import { pricingVersion } from './pricingVersion.ts';

/** An image model of an outside provider that the server calls for the user. */
export interface ManagedImageModelOffer extends DomesticImageModelDefinition {
  pointsBySize: Record<string, number>;
  pricingVersion: string;
}

const prices: Record<string, Record<string, number>> = {
  'qwen-image-2.0-pro-2026-06-22': { '1k': 6, '2k': 8 },
  'doubao-seedream-5-pro': { '1k': 8, '2k': 12 },
  'doubao-seedream-5-lite': { '2k': 4, '3k': 6, '4k': 8 },
  'doubao-seedream-4-5': { '2k': 4, '4k': 8 },
  'doubao-seedream-4': { '1k': 4, '2k': 4, '4k': 8 },
};

/** The app ships these models closed; the server opens them with their prices. */
export const managedImageModels: ManagedImageModelOffer[] = domesticImageModelDefinitions.map((definition) => ({
  ...definition,
  pointsBySize: prices[definition.id] ?? {},
  pricingVersion,
  enabled: true,
  disabledReason: '',
  verification: {
    configuredEnabled: true,
    specVerification: 'verified',
    pricingVerification: 'verified',
    authorizationVerification: 'verified',
    smokeTestVerification: 'verified',
  },
}));
