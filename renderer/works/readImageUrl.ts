import type { LensmoraApi } from '../../bridge/createLensmoraApi.ts';
import type { ImportedImage } from '../../shared/records/images.ts';

/**
 * An address whose pixels the page may read back. The whole file counts; the preview, which is small, only when there
 * is none that can be read. `release` when the picture has been drawn.
 */
export async function readImageUrl(
  bridge: Pick<LensmoraApi, 'readLocalImageForCanvas'>,
  { sourceImagePath, previewDataUrl }: Pick<ImportedImage, 'sourceImagePath' | 'previewDataUrl'>,
): Promise<{ url: string; release(): void }> {
  try {
    const { bytes, mimeType } = await bridge.readLocalImageForCanvas(sourceImagePath);
    const url = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type: mimeType }));
    return { url, release: () => URL.revokeObjectURL(url) };
  } catch (error) {
    if (!previewDataUrl.startsWith('data:')) throw error;
    return { url: previewDataUrl, release: () => undefined };
  }
}
