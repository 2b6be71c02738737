/*
 * Lists the image formats for export in a fixed order.
 */
import type { ImageExportFormat } from '../../shared/records/generation.ts';

export const exportFormats: readonly ImageExportFormat[] = ['png', 'jpg', 'webp'];
