/** The picture at an address, ready to be drawn. */
export async function decodeImage(address: string, failureMessage: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.decoding = 'async';
  image.src = address;
  // A failed load and undecodable data both reject here.
  await image.decode().catch(() => {
    throw new Error(failureMessage);
  });
  return image;
}

export function decodeImageFile(file: Blob, failureMessage: string): Promise<HTMLImageElement> {
  const address = URL.createObjectURL(file);
  // Revoked only once decoding has settled, either way; earlier, the address could be gone before
  // it is read.
  return decodeImage(address, failureMessage).finally(() => URL.revokeObjectURL(address));
}
