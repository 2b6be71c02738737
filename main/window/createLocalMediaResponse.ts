/*
 * Serves files of the user-data folder to the page under a custom URL scheme. A request passes a
 * method check, then a check of the path as asked for, then one of the path with its links
 * resolved, and only then is content read. Pictures may be answered with a re-encoded copy held in
 * memory; the rest is streamed, whole or as one byte range. Errors thrown on the way become 404 or
 * 400 in one place.
 */
import { once } from 'node:events';
import { createReadStream } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import { extname, isAbsolute, relative, resolve } from 'node:path';
import { Readable } from 'node:stream';
import type { DesktopShell } from '../../platform/index.ts';
import { smallCopyWidths } from '../../shared/smallCopyWidths.ts';
import { createScreenCopy } from '../../shared/node/imageCodec.ts';
import { SmallCopies } from '../images/SmallCopies.ts';
import { mayLookAt } from '../files/ownFiles.ts';

export const localMediaScheme = 'vantelo-media';

const mimeTypes: Record<string, string> = {
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.png': 'image/png',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.bmp': 'image/bmp',
  '.svg': 'image/svg+xml',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mov': 'video/quicktime',
  '.m4v': 'video/x-m4v',
};
const neverCached = 'no-store, max-age=0';

/** Both ends count: {start: 0, end: 99} are the first hundred bytes. */
export interface ByteRange {
  start: number;
  end: number;
}

/**
 * Goes by the extension alone, in any case: "A.JPG" gives image/jpeg. The content is not looked
 * at.
 */
export function getLocalMediaMimeType(filePath: string): string {
  return mimeTypes[extname(filePath).toLowerCase()] ?? 'application/octet-stream';
}

/** Stricter than it must be: a folder whose own name begins with two dots counts as outside. */
export function isPathInsideRoot(rootPath: string, filePath: string): boolean {
  const way = relative(rootPath, filePath);
  // The root itself gives an empty way and counts as inside. On Windows, a file on another drive
  // gives an absolute way, hence the second test.
  return !way.startsWith('..') && !isAbsolute(way);
}

/** Reads a Range header of exactly one range; null when it cannot be served. */
export function parseSingleByteRange(value: string, size: number): ByteRange | null {
  if (!Number.isSafeInteger(size) || size <= 0) return null;
  // No match leaves both parts empty, which ends in null below, as do "bytes=-" and lists such as
  // "bytes=0-1,5-9".
  const [, first = '', second = ''] = /^bytes=(\d*)-(\d*)$/.exec(value.trim()) ?? [];
  if (!first) {
    // Without a first number the second counts from the end: of 1000 bytes, "bytes=-200" gives 800
    // to 999, and "bytes=-5000" gives the whole file.
    const length = Number(second);
    return second && Number.isSafeInteger(length) && length > 0
      ? { start: Math.max(0, size - length), end: size - 1 }
      : null;
  }
  const start = Number(first);
  const end = second ? Number(second) : size - 1;
  if (!Number.isSafeInteger(start) || !Number.isSafeInteger(end) || start >= size || end < start) return null;
  // An end past the file is cut, not refused: of 1000 bytes, "bytes=900-2000" gives 900 to 999.
  return { start, end: Math.min(end, size - 1) };
}

/** Before the shell is ready. */
export function registerLocalMediaProtocol(shell: Pick<DesktopShell, 'registerScheme'>, userDataPath: string): void {
  const mediaRoot = resolve(userDataPath);
  // One instance serves all requests of this scheme.
  const copies = new SmallCopies(mediaRoot);
  shell.registerScheme(localMediaScheme, (request) => createLocalMediaResponse(request, mediaRoot, copies));
}

/**
 * Answers one request of the page for a file of the user-data folder: whole or in ranges, always streamed, or as a small
 * copy of a picture where the address asks for one and there can be one.
 */
export async function createLocalMediaResponse(
  request: Request,
  mediaRoot: string,
  copies?: SmallCopies,
): Promise<Response> {
  if (request.method !== 'GET' && request.method !== 'HEAD') {
    return new Response('Method not allowed', { status: 405, headers: { Allow: 'GET, HEAD' } });
  }
  try {
    // The await matters: without it a rejection would go past the catch below.
    return await serveFile(request, mediaRoot, copies);
  } catch (error) {
    // Malformed percent-encoding throws an error without a code and so ends as 400; a file that
    // vanishes before it is opened gives 404.
    const { code } = error as NodeJS.ErrnoException;
    return code === 'ENOENT' || code === 'ENOTDIR'
      ? new Response('Not found', { status: 404 })
      : new Response('Invalid media path', { status: 400 });
  }
}

const answerCopy = (copy: Uint8Array, mimeType: string): Response =>
  new Response(copy as Uint8Array<ArrayBuffer>, {
    headers: { 'Access-Control-Allow-Origin': '*', 'Cache-Control': neverCached, 'Content-Type': mimeType },
  });

async function serveFile(request: Request, mediaRoot: string, copies?: SmallCopies): Promise<Response> {
  const url = new URL(request.url);
  if (url.host.toLowerCase() !== 'file') return new Response('Not found', { status: 404 });
  const requested = resolve(decodeURIComponent(url.pathname.slice(1)));
  if (!mayLookAt(mediaRoot, requested)) return new Response('Forbidden', { status: 403 });
  // Both are resolved: a link inside the folder may lead out of it, and if the root is itself
  // reached through a link, its own files would otherwise seem to be outside.
  const [root, filePath] = await Promise.all([realpath(mediaRoot), realpath(requested)]);
  if (!isPathInsideRoot(root, filePath)) return new Response('Forbidden', { status: 403 });
  const file = await stat(filePath);
  if (!file.isFile()) return new Response('Not found', { status: 404 });

  const width = Number(url.searchParams.get('width'));
  // Widths that are not listed never reach the copies. Any falsy result falls through to the file
  // itself.
  const copy = smallCopyWidths.includes(width) && (await copies?.get(relative(root, filePath), file, width));
  if (copy) return answerCopy(copy, 'image/webp');
  const mimeType = getLocalMediaMimeType(filePath);
  // A JPEG for which no screen copy can be made is served as it is. Copies are answered before the
  // Range header is read, so they go out whole with status 200.
  const screenCopy = mimeType === 'image/jpeg' ? await createScreenCopy(filePath).catch(() => null) : null;
  if (screenCopy) return answerCopy(screenCopy, mimeType);

  const rangeHeader = request.headers.get('range');
  const range = rangeHeader === null ? null : parseSingleByteRange(rangeHeader, file.size);
  if (rangeHeader !== null && !range) {
    return new Response(null, {
      status: 416,
      headers: {
        'Accept-Ranges': 'bytes',
        'Content-Range': `bytes */${file.size}`,
        'Cache-Control': neverCached,
      },
    });
  }

  // An empty file gets 0 to 0 here, which would count as one byte; so the length below comes from
  // the range only if one was asked for.
  const { start, end } = range ?? { start: 0, end: Math.max(0, file.size - 1) };
  const headers = new Headers({
    'Accept-Ranges': 'bytes',
    'Access-Control-Allow-Origin': '*',
    'Cache-Control': neverCached,
    'Content-Length': String(range ? end - start + 1 : file.size),
    'Content-Type': mimeType,
    'Last-Modified': file.mtime.toUTCString(),
  });
  if (range) headers.set('Content-Range', `bytes ${start}-${end}/${file.size}`);
  const status = range ? 206 : 200;
  // HEAD gets the same status and headers as GET would here, without opening the file.
  if (request.method === 'HEAD' || file.size === 0) return new Response(null, { status, headers });
  const stream = createReadStream(filePath, { start, end });
  await once(stream, 'open'); // a file that can't be read fails here, not in the middle of the answer
  return new Response(Readable.toWeb(stream) as ReadableStream<Uint8Array>, { status, headers });
}
