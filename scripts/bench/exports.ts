/*
 * Times the export service on one large photo against sharp doing the conversion alone, so a ratio
 * near 1 means the service adds little. Both read the same file in a temporary working folder and
 * take the median of five runs.
 */
import { join } from 'node:path';
import sharp from 'sharp';
import { ExportService } from '../../main/export/ExportService.ts';
import { compareTimes, measureTime, type Measurement } from './compareTimes.ts';
import { inFolder } from './inFolder.ts';

/** What the export adds to the work that the picture itself takes: a photo of 24 megapixels to another format. */
export const measure = (): Promise<Measurement[]> =>
  inFolder(async (folder) => {
    const photo = join(folder, 'photo.jpg');
    // 6000 by 4000 pixels make the 24 megapixels; preparing the photo is outside both
    // measurements.
    await sharp('tests/fixtures/thermos-bottle.jpg').resize(6000, 4000).jpeg().toFile(photo);
    const service = new ExportService();
    const images = [{ imagePath: photo, originalName: 'photo.jpg', templateName: 'scene' }];
    const exported = await measureTime(() =>
      service.exportImages({ images, targetDir: join(folder, 'out'), format: 'webp' }),
    );
    // Turning the photo upright and encoding at quality 95 count as the picture's own work.
    const plain = await measureTime(() =>
      sharp(photo).autoOrient().webp({ quality: 95 }).toFile(join(folder, 'plain.webp')),
    );
    return [compareTimes('Export of a 24-megapixel photo as WebP', exported, plain, 'sharp alone')];
  });
