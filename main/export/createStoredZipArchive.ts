import { readFile, stat } from 'node:fs/promises';
import { crc32 } from 'node:zlib';
import { clamp } from '../../shared/clamp.ts';

export interface StoredZipEntry {
  sourcePath: string;
  /** Its name in the archive; folders are separated by slashes of either kind. */
  archiveName: string;
}

const maximumEntries = 0xffff;
const maximumNameBytes = 0xffff;
const maximumBytes = 0xffffffff;

/** Packs files as they are, without compressing them: pictures gain nothing by it. */
export async function createStoredZipArchive(entries: readonly StoredZipEntry[]): Promise<Buffer> {
  if (entries.length === 0) throw new Error('没有可导出的图片。');
  if (entries.length > maximumEntries) throw new Error('单次批量导出的图片数量过多。');
  const files: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const { sourcePath, archiveName } of entries) {
    const name = Buffer.from(normalizeArchiveName(archiveName));
    if (name.length === 0 || name.length > maximumNameBytes) throw new Error('ZIP 内的图片文件名无效。');
    const { size, mtime } = await stat(sourcePath);
    if (size > maximumBytes) throw new Error('单张图片过大，暂不支持写入 ZIP。');
    if (offset + 30 + name.length + size > maximumBytes) throw new Error('批量导出内容过大，暂不支持写入 ZIP。');
    const data = await readFile(sourcePath);

    const details = describeFile(data, name, mtime);
    const localHeader = Buffer.concat([toBytes([0x04034b50, 4]), details]);
    files.push(localHeader, name, data);
    // Comment length, disk number, internal and external attributes are all 0.
    const directoryEnd = toBytes([0, 2], [0, 2], [0, 2], [0, 4], [offset, 4]);
    directory.push(toBytes([0x02014b50, 4], [20, 2]), details, directoryEnd, name);
    offset += localHeader.length + name.length + data.length;
  }
  const directorySize = directory.reduce((size, part) => size + part.length, 0);
  const end = toBytes(
    [0x06054b50, 4],
    [0, 2],
    [0, 2],
    [entries.length, 2],
    [entries.length, 2],
    [directorySize, 4],
    [offset, 4],
    [0, 2],
  );
  return Buffer.concat([...files, ...directory, end]);
}

/** The fields that a file's own header and its entry in the directory share. */
function describeFile(data: Uint8Array, name: Uint8Array, changedAt: Date): Buffer {
  const { time, date } = toDosDateTime(changedAt);
  return toBytes(
    [20, 2], // version needed
    [0x0800, 2], // names in UTF-8
    [0, 2], // stored
    [time, 2],
    [date, 2],
    [calculateCrc32(data), 4],
    [data.length, 4],
    [data.length, 4],
    [name.length, 2],
    [0, 2], // no extra field
  );
}

function toBytes(...fields: [value: number, size: number][]): Buffer {
  return Buffer.concat(
    fields.map(([value, size]) => {
      const bytes = Buffer.alloc(size);
      bytes.writeUIntLE(value, 0, size);
      return bytes;
    }),
  );
}

/** Without anything that could lead out of the folder that the archive is unpacked into. */
export function normalizeArchiveName(archiveName: string): string {
  return archiveName
    .split(/[/\\]/)
    .filter((segment) => !['', '.', '..'].includes(segment))
    .join('/');
}

export function toDosDateTime(moment: Date): { time: number; date: number } {
  const year = clamp(moment.getFullYear(), 1980, 2107);
  return {
    time: moment.getHours() * 2048 + moment.getMinutes() * 32 + Math.floor(moment.getSeconds() / 2),
    date: (year - 1980) * 512 + (moment.getMonth() + 1) * 32 + moment.getDate(),
  };
}

export function calculateCrc32(bytes: Uint8Array): number {
  return crc32(bytes);
}
