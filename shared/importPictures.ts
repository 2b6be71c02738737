import { mapWithLimit } from './mapWithLimit.ts';

/** Each import decodes a photo of up to 20 MiB. */
const importsAtOnce = 4;

interface PictureImports<Picture> {
  images: Picture[];
  /** Files that are no pictures. */
  refusedPaths: string[];
}

/** One bad file must not keep the others out. Fails when all are bad: no pictures would mean that none were chosen. */
export async function importPictures<Picture>(
  paths: readonly string[],
  importImage: (path: string) => Promise<Picture>,
): Promise<PictureImports<Picture>> {
  const outcomes = await mapWithLimit(paths, importsAtOnce, importImage);
  const images = outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? [outcome.value] : []));
  const [first] = outcomes;
  if (images.length === 0 && first?.status === 'rejected') throw first.reason;
  return { images, refusedPaths: paths.filter((_path, index) => outcomes[index]!.status === 'rejected') };
}
