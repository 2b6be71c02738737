import type { CanvasAiPicture, ManagedCanvasAsset, ManagedCanvasImageRequest } from '../../../shared/records/canvas.ts';

export const readBytes = async (blob: Blob): Promise<Uint8Array> => new Uint8Array(await blob.arrayBuffer());

/** In the format that it was encoded in; one that names none is a PNG. */
export const readPicture = async (blob: Blob): Promise<CanvasAiPicture> => ({
  bytes: await readBytes(blob),
  mimeType: blob.type === 'image/webp' ? 'image/webp' : 'image/png',
});

/** Stores a PNG among the files of a project. */
export const savePng = async (
  projectId: string,
  role: ManagedCanvasImageRequest['role'],
  picture: Blob,
): Promise<ManagedCanvasAsset> =>
  window.lensmora.saveCanvasManagedImage({ projectId, role, extension: 'png', ...(await readPicture(picture)) });
