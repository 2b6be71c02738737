// How ids and titles become names of files and folders that never lead elsewhere.

/** Holds a folder for each canvas, which is deleted with it. */
export const queueImageFolder = 'canvas-inputs';
/** Holds the pictures of each retouch project, in a folder of its own. */
export const retouchFolder = 'canvas-edits';
/** Holds what was drawn on older canvases, for the gallery. */
export const renderFolder = 'canvas-renders';
const canvasPicture = new RegExp(String.raw`[\\/](?:${retouchFolder}|${renderFolder})[\\/]`);
const retouchPicture = new RegExp(String.raw`[\\/]${retouchFolder}[\\/][\w-]+[\\/]assets[\\/]([\da-f]{64})\.\w+$`);

const fallbackSegment = '未命名';
const fallbackFileName = 'free-canvas';

export function requireSafeId(value: string, field: 'projectId' | 'layerId'): string {
  const id = String(value ?? '').trim();
  if (!/^[\w-]{1,128}$/.test(id)) throw new Error(`Invalid ${field}.`);
  return id;
}

/** The content's digest, by which the pictures of retouch projects are named; undefined for all other files. */
export function readContentHash(path: string): string | undefined {
  return retouchPicture.exec(path)?.[1];
}

/** Whether the user has made the picture on a canvas. Whatever work shows it, too, has not made it. */
export const isCanvasPicture = (path: string): boolean => canvasPicture.test(path);

/** The name of one folder or file. */
export function toPathSegment(text: string): string {
  const segment = replaceForbidden(String(text ?? '').trim()).slice(0, 80);
  return segment === '' || segment === '.' || segment === '..' ? fallbackSegment : segment;
}

export function toFileName(text: string): string {
  return replaceForbidden(text) || fallbackFileName;
}

function replaceForbidden(text: string): string {
  return text.replace(/[<>:"/\\|?*]+/g, '-').replace(/\s+/g, '-');
}
