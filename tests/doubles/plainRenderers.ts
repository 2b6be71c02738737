/*
 * Stands in for the real renderers without calling any model: images are flat colour from sharp,
 * the video is a fixed four-byte buffer, and prompts are put together from the request's own
 * fields.
 */
import sharp from 'sharp';
import type { ImageRequest, Renderers } from '../../server/render/contract.ts';

/** Small plain pictures of the right ratio and type, made in a few milliseconds. */
export const plainRenderers: Renderers = {
  renderImage: ({ aspectRatio, format, seed }: ImageRequest): Promise<Buffer> => {
    const [across = 1, down = 1] = aspectRatio.split(':').map(Number);
    // Rounding up keeps the shorter side at 64 pixels or more: 3:4 gives unit 22 and a 66 by 88
    // picture.
    const unit = Math.ceil(64 / Math.min(across, down));
    // The same seed gives the same colour, and the remainder keeps it within 0 to 255.
    const shade = Buffer.from(seed).reduce((sum, byte) => (sum * 31 + byte) % 256, 7);
    const background = { r: shade, g: 160, b: 255 - shade };
    return sharp({ create: { width: across * unit, height: down * unit, channels: 3, background } })
      .toFormat(format)
      .toBuffer();
  },
  renderVideo: async () => ({ bytes: Buffer.from('1a45dfa3', 'hex'), mimeType: 'video/webm' }),
  writePrompt: async ({ productName, scene }) => `${productName || '商品'}的电商商拍图，${scene || '干净的浅色背景'}。`,
  writeBatchPrompts: async ({ productName, targets }) =>
    targets.map(({ nodeId, title }) => ({ nodeId, prompt: `${productName}${title ?? ''}` })),
};
