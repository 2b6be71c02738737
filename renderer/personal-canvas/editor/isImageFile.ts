/**
 * Accepts an image MIME type or a known extension, so PHOTO.JPG passes without a type.
 */
export const isImageFile = ({ type, name }: File): boolean =>
  type.startsWith('image/') || /\.(?:png|jpe?g|webp)$/i.test(name);
