/** Changes with any price, so that a price seen before can be told from the present one. */
export const pricingVersion = '2026-01';
