import type { ManagedImageQuote } from '../../shared/records/models.ts';

/** Whether the backend's answer is a price for exactly one picture of this model. */
export function isPriceOfOnePicture(
  quote: ManagedImageQuote,
  { providerId, modelId }: Pick<ManagedImageQuote, 'providerId' | 'modelId'>,
): boolean {
  const isPrice = (points: number): boolean => Number.isSafeInteger(points) && points > 0;
  return (
    quote.providerId === providerId &&
    quote.modelId === modelId &&
    quote.targetCount === 1 &&
    isPrice(quote.estimatedPoints) &&
    isPrice(quote.unitPoints) &&
    Boolean(quote.pricingVersion?.trim())
  );
}
