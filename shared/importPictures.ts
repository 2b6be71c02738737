import { mapWithLimit } from './mapWithLimit.ts';
import { toUserFacingErrorMessage } from './toUserFacingErrorMessage.ts';
import { uniqueValues } from './uniqueValues.ts';

/** Each import decodes a photo of up to 20 MiB. */
const importsAtOnce = 4;

/** What became of several files that came together when some could not be imported. */
export interface PartialImport {
  importedCount: number;
  refusedPaths: string[];
  /** Why, if it is the same for all of them. */
  reason?: string;
}

/** One bad file must not keep the others out. Fails when all are bad: no pictures would mean that none were chosen. */
export async function importPictures<Picture>(
  paths: readonly string[],
  importImage: (path: string) => Promise<Picture>,
): Promise<{ images: Picture[]; partialImport?: PartialImport }> {
  const outcomes = await mapWithLimit(paths, importsAtOnce, importImage);
  const images = outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? [outcome.value] : []));
  const failures = outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason as unknown] : []));
  if (failures.length === 0) return { images };
  if (images.length === 0) throw failures[0];
  const refusedPaths = paths.filter((_path, index) => outcomes[index]!.status === 'rejected');
  const [reason, ...others] = uniqueValues(failures.map((failure) => toUserFacingErrorMessage(failure)));
  const partialImport = { importedCount: images.length, refusedPaths, ...(others.length === 0 && { reason }) };
  return { images, partialImport };
}
