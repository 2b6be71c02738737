import type { ProductOriginField, ProductShotRequest } from './records/generation.ts';

/** A job for pictures or a film. */
export interface Work {
  sourceImagePath: string;
  request?: Partial<Pick<ProductShotRequest, ProductOriginField>>;
}

/** The photo of the product that a work was made of, although a copy of it in another ratio was sent. */
export const findProductPhoto = ({ request, sourceImagePath }: Work): string =>
  request?.sourceDerivative?.sourceImagePath || sourceImagePath;

/** What tells how the user calls the product of a work: a name, or the path of the photo. */
export const findProductName = (work: Work): string => work.request?.productName || findProductPhoto(work);
