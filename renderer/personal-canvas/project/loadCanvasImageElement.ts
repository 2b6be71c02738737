/** Reads a picture of the app's own folder and decodes it beside the page's work. */
export async function loadCanvasImageElement(
  filePath: string,
  failureMessage = '无法读取图片文件，请确认文件仍然存在。',
): Promise<HTMLImageElement> {
  const { bytes, mimeType } = await window.lensmora.readLocalImageForCanvas(filePath);
  const address = URL.createObjectURL(new Blob([bytes as BlobPart], { type: mimeType }));
  const image = new Image();
  image.decoding = 'async';
  image.src = address;
  try {
    await image.decode();
    return image;
  } catch {
    throw new Error(failureMessage);
  } finally {
    URL.revokeObjectURL(address);
  }
}
