/*
 * Creates a blank project in two saves, because its picture is stored under a project id. The
 * first save has no nodes and yields the id; then the PNG is stored, and the second save adds the
 * nodes, the source and an empty history. An initial version follows. createBlankSource does the
 * part with the picture and also works for a project that exists already.
 */
import type { CanvasRepairSource } from '../../../shared/records/canvas.ts';
import { documentToProjectNodes } from '../project/documentToProjectNodes.ts';
import type { PersistedPersonalCanvasHistory } from '../project/PersistedPersonalCanvasHistory.ts';
import type { NewProjectOptions } from '../project/openRepairProject.ts';
import { createSourceDocument } from '../project/sourceDocument.ts';
import { savePng } from './savePng.ts';

const side = 1200;
const emptyHistory: PersistedPersonalCanvasHistory = { schemaVersion: 1, undoStack: [], redoStack: [] };

/** Stores a project over an empty, transparent picture and answers its id. A failure leaves none behind. */
export async function createBlankProject(options: NewProjectOptions): Promise<string> {
  const { saveCanvasProject, createCanvasProjectVersion, deleteCanvasProject } = window.lensmora;
  // Both saves spread this, so that the second one repeats the size, background and options of the
  // first.
  const canvas = { canvasKind: 'personal', width: side, height: side, background: 'transparent', ...options } as const;
  const { id, title } = await saveCanvasProject({ ...canvas, title: '空白 AI修图项目', nodes: [] });
  // From here on the project exists, so a failure in any later step has to remove it again.
  try {
    const source = await createBlankSource(id, side, side, '空白项目');
    const nodes = documentToProjectNodes(createSourceDocument(id, source, side, side), source);
    const personalCanvasHistory = emptyHistory;
    await saveCanvasProject({ ...canvas, id, title, nodes, repairSource: source, personalCanvasHistory });
    await createCanvasProjectVersion({ projectId: id, reason: 'initial' }); // unless the first save has made it
    return id;
  } catch (error) {
    // A failure of the removal is dropped, so that the caller gets the error that stopped the
    // creation.
    await deleteCanvasProject(id).catch(() => undefined);
    throw error;
  }
}

/** Stores a transparent picture in the project, for it to be built on. */
export async function createBlankSource(
  projectId: string,
  naturalWidth: number,
  naturalHeight: number,
  title: string,
): Promise<CanvasRepairSource> {
  const { imagePath } = await savePng(projectId, 'merged', await drawNothing(naturalWidth, naturalHeight));
  return { kind: 'standalone', imagePath, originalPath: imagePath, naturalWidth, naturalHeight, title };
}

async function drawNothing(width: number, height: number): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height);
  // Called for its effect alone: it gives the canvas a 2D bitmap, whose pixels start out
  // transparent, so nothing has to be drawn.
  canvas.getContext('2d');
  return canvas.convertToBlob({ type: 'image/png' }).catch(() => {
    throw new Error('无法创建空白画布。');
  });
}
