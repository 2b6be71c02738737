import { assetPathIdentity } from '../../../shared/assetPathIdentity.ts';

/** What a drop delivers. */
export interface DroppedTransferData {
  files: readonly { path: string; mimeType: string }[];
  plainText: string;
  uriList: string;
  html: string;
}

const imageExtension = /\.(png|jpe?g|webp)$/i;
const absoluteStart = /^([a-z]:[\\/]|\\\\|\/)/i;
const fileLink = /(?<![\w-])(?:src|href)\s*=\s*(?:"(file:\/\/[^"]*)"|'(file:\/\/[^']*)')/gi;

/** The local pictures of a drop, each once: dropped files, then paths and file links in its texts. */
export function extractDroppedImagePaths({ files, plainText, uriList, html }: DroppedTransferData): string[] {
  const filePaths = files
    .filter(({ path, mimeType }) => path && (mimeType.startsWith('image/') || imageExtension.test(path)))
    .map(({ path }) => path);
  const candidates = [
    ...plainText.split(/\r?\n/),
    ...uriList.split(/\r?\n/).filter((line) => !line.trim().startsWith('#')),
    ...[...html.matchAll(fileLink)].map(([, doubleQuoted, singleQuoted]) => doubleQuoted ?? singleQuoted ?? ''),
  ];
  const paths = [...filePaths, ...candidates.map(parseDroppedFilePath).filter((path) => path !== null)];
  const pathsByIdentity = new Map<string, string>();
  for (const path of paths) {
    const identity = assetPathIdentity(path);
    if (!pathsByIdentity.has(identity)) pathsByIdentity.set(identity, path);
  }
  return [...pathsByIdentity.values()];
}

/** The absolute path of a local picture that a text names, as a path or as a file link. */
export function parseDroppedFilePath(text: string): string | null {
  const trimmed = text.trim().replace(/^"(.*)"$/s, '$1');
  const path = /^file:/i.test(trimmed) ? readFileLink(trimmed) : trimmed;
  // oxlint-disable-next-line no-control-regex -- no name of a file that a user chose has them
  if (path === null || /[\u0000-\u001F]/.test(path) || !absoluteStart.test(path)) return null;
  return imageExtension.test(path) ? path : null;
}

function readFileLink(link: string): string | null {
  const url = URL.parse(link);
  if (!url || url.search || url.hash || url.username || url.password || url.port) return null;
  // Part of a name rather than between two.
  if (/%(2f|5c)/i.test(url.pathname)) return null;
  const path = decode(url.pathname);
  if (path === null) return null;
  if (url.hostname) return `\\\\${url.hostname}${path.replaceAll('/', '\\')}`;
  return /^\/[a-z]:\//i.test(path) ? path.slice(1).replaceAll('/', '\\') : path;
}

function decode(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}
