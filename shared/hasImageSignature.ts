/** Whether the file begins as its type must. Any type but the three of the product's pictures has no signature. */
export function hasImageSignature(bytes: Uint8Array, mimeType: string): boolean {
  const startsWith = (signature: number[], offset = 0): boolean =>
    signature.every((byte, index) => bytes[offset + index] === byte);
  switch (mimeType) {
    case 'image/png':
      return startsWith([137, 80, 78, 71, 13, 10, 26, 10]);
    case 'image/jpeg':
      return startsWith([255, 216, 255]);
    case 'image/webp': // "RIFF", the size, "WEBP"
      return startsWith([82, 73, 70, 70]) && startsWith([87, 69, 66, 80], 8);
    default:
      return false;
  }
}
