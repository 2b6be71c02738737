/*
 * Keeps the canvas storage of the browser tests in three collections, which the caller gets along
 * with the bridge, to put files in beforehand and to look at the results afterwards. Pictures that
 * come in through the bridge are filed by `keep` under a new path, and the answers and projects
 * carry that path in place of the bytes.
 */
import type { CanvasProject, CanvasProjectSaveRequest } from '../../../shared/records/canvas.ts';
import { createScriptedBridge } from '../../doubles/createScriptedBridge.ts';

type Script = NonNullable<Parameters<typeof createScriptedBridge>[0]>;

/**
 * `convertToBlob` writes PNG unless told otherwise.
 */
export async function drawPng(width: number, height: number, colour = 'teal'): Promise<Uint8Array<ArrayBuffer>> {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d')!;
  context.fillStyle = colour;
  context.fillRect(0, 0, width, height);
  return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
}

const readPicture = async (dataUrl: string): Promise<Uint8Array> => (await fetch(dataUrl)).bytes();

/** The bridge over a library that keeps projects, versions and files in memory, by the main process's rules. */
export function openRepairLibrary(script: Script = {}) {
  const projects = new Map<string, CanvasProject>();
  const files = new Map<string, Uint8Array>();
  const versions: { projectId: string; reason: string; thumbnailPath?: string }[] = [];
  // Numbers files and new projects alike, so no path or id comes twice. It is also the time in
  // `updatedAt`, which therefore stands still when a save adds neither; `graphRevision` tells such
  // saves apart.
  let lastId = 0;
  const keep = (folder: string, bytes: Uint8Array): string => {
    const path = `${folder}/${(lastId += 1)}.png`;
    files.set(path, bytes);
    return path;
  };
  // `script` is spread last, so a test can replace any answer below.
  const bridge = createScriptedBridge({
    readLocalImageForCanvas: async (path) => {
      const bytes = files.get(path);
      if (!bytes) throw new Error('画布图片不存在或不是普通文件。');
      return { bytes, mimeType: 'image/png' };
    },
    listCanvasProjects: async () => [...projects.values()],
    getCanvasProject: async (id) => projects.get(id) ?? null,
    saveCanvasProject: async ({ thumbnailDataUrl, ...request }: CanvasProjectSaveRequest) => {
      const stored = request.id ? projects.get(request.id) : undefined;
      if (request.id && !stored) throw new Error('画布项目已删除或不存在，无法继续保存。请重新打开项目或新建画布。');
      // A save that names a revision must name the current one: after a save has made it 2, a
      // request that still says 1 is refused. A request without a revision is not compared.
      if (stored && request.graphRevision !== undefined && request.graphRevision !== stored.graphRevision) {
        throw new Error('画布已在其他位置更新，请重新打开后再保存。');
      }
      // The round trip cuts the tie to the caller's objects and drops undefined fields, which
      // would otherwise wipe stored values in the spread below.
      const sent = JSON.parse(JSON.stringify(request)) as CanvasProject;
      // Later entries win: what was sent covers what was stored, and the id, the least size of 320
      // and the revision, 1 at first, cannot be set by the request.
      const project: CanvasProject = {
        ...stored,
        ...sent,
        ...(thumbnailDataUrl && { thumbnailPath: keep('thumbnails', await readPicture(thumbnailDataUrl)) }),
        id: stored?.id ?? `project-${(lastId += 1)}`,
        width: Math.max(320, sent.width),
        height: Math.max(320, sent.height),
        graphRevision: (stored?.graphRevision ?? 0) + 1,
        updatedAt: new Date(lastId).toISOString(),
      };
      projects.set(project.id, project);
      return project;
    },
    deleteCanvasProject: async (id) => void projects.delete(id),
    saveCanvasManagedImage: async ({ role, bytes, mimeType }) => ({
      imagePath: keep(role ?? 'merged', bytes),
      contentHash: '',
      mimeType,
      sizeBytes: bytes.length,
    }),
    saveCanvasRepairTiles: async ({ layerId, tiles }) => ({
      layerId,
      tiles: tiles.map(({ x, y, width, height, bytes }) => ({
        x,
        y,
        width,
        height,
        imagePath: keep('tiles', bytes),
        contentHash: '',
      })),
    }),
    createCanvasProjectVersion: async (version) => versions.push(version) as never,
    listCanvasProjectVersions: async () => [],
    ...script,
  });
  return { bridge, projects, files, versions };
}
