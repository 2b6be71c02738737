/*
 * Runs the canvas handlers against an in-memory library and real files in a test folder, to check
 * who may save, which files a deletion removes and which must stay. `openCanvases` builds the
 * services around one shared database, and small helpers save projects, add pictures and move the
 * clock. Most deletion tests follow the same path: save, add pictures, duplicate, delete, then
 * look at the disk. The others cover versions, workflow settings, the gallery and running exports.
 */
import { existsSync } from 'node:fs';
import { readFile, utimes } from 'node:fs/promises';
import { beforeEach, expect, test, vi } from 'vitest';
import { CanvasAssetCleanup } from '../../../../main/canvas/CanvasAssetCleanup.ts';
import { type CanvasDependencies, createCanvasHandlers } from '../../../../main/handlers/canvasHandlers.ts';
import type { RequestContext } from '../../../../main/handlers/IpcHandlers.ts';
import { RunningExports } from '../../../../main/export/RunningExports.ts';
import { CanvasAssetService } from '../../../../main/canvas/assets/CanvasAssetService.ts';
import { systemClock } from '../../../../shared/node/systemClock.ts';
import type { CanvasProject, CanvasProjectSaveRequest, ManagedCanvasAsset } from '../../../../shared/records/canvas.ts';
import { createTestFolder, openMemoryLibrary } from '../library/testLibrary.ts';

const pngHead = Buffer.from('89504e470d0a1a0a', 'hex');
const thumbnailDataUrl = `data:image/png;base64,${pngHead.toString('base64')}`;
const createContext = (userId: string): RequestContext => ({ userId }) as RequestContext;
const ann = createContext('ann');
const bob = createContext('bob');

/** The real library and files; paid edits still need the paths in `edited`. */
async function openCanvases() {
  const folder = await createTestFolder();
  let passed = 0;
  const database = await openMemoryLibrary();
  // The service reads the real time plus `passed`, so a test can let minutes go by without
  // waiting.
  const canvasAssetService = new CanvasAssetService(folder, undefined, {
    ...systemClock,
    now: () => Date.now() + passed,
  });
  const edited: string[] = [];
  // Returns the array itself, so a path that a test pushes into `edited` later is protected from
  // then on.
  const canvasAiEditService = { listProtectedAssetPaths: async () => edited };
  const canvasAssetCleanup = new CanvasAssetCleanup({ database, canvasAssetService, canvasAiEditService });
  const syncs = vi.fn<() => void>();
  const runningExports = new RunningExports();
  const handlers = createCanvasHandlers({
    database,
    canvasAssetService,
    canvasAssetCleanup,
    canvasWorkflowRunner: { prepareProjectDeletion: () => {} },
    cloudWork: { queueCloudLibrarySync: syncs },
    runningExports,
  } as unknown as CanvasDependencies);
  const save = async (request: Partial<CanvasProjectSaveRequest> = {}, context = ann): Promise<CanvasProject> =>
    handlers['canvas:save-project'](context, { title: '杯子', nodes: [], thumbnailDataUrl, ...request });
  /** An old picture of a project. */
  const addPicture = async (projectId: string, content: string, context = ann): Promise<ManagedCanvasAsset> => {
    // The content after the head makes the pictures of one test differ in their bytes.
    const bytes = Buffer.concat([pngHead, Buffer.from(content)]);
    const request = { projectId, role: 'history', bytes, mimeType: 'image/png' } as const;
    const asset = await handlers['canvas:save-managed-image'](context, request);
    // Sets both file times back to 1970, so the picture counts as old although it has just been
    // written.
    await utimes(asset.imagePath, 0, 0);
    return asset;
  };
  const pass = (milliseconds: number): void => void (passed += milliseconds);
  return { database, folder, handlers, canvasAssetCleanup, edited, syncs, runningExports, save, addPicture, pass };
}

let canvases: Awaited<ReturnType<typeof openCanvases>>;
// Each test gets its own library and folder, so counts and file checks see nothing from another
// test.
beforeEach(async () => void (canvases = await openCanvases()));

test('a new retouch project has one first version, however often it is saved', async () => {
  const { handlers, save, syncs } = canvases;
  const project = await save();
  // The second save sends no thumbnail. It must raise the revision to 2 and keep the stored
  // thumbnail, without adding a second version.
  const again = await save({ id: project.id, thumbnailDataUrl: undefined });
  expect(again).toMatchObject({ id: project.id, graphRevision: 2, thumbnailPath: project.thumbnailPath });
  expect(await readFile(project.thumbnailPath!)).toEqual(pngHead);
  expect(await handlers['canvas:versions-list'](ann, project.id)).toMatchObject([{ reason: 'initial', version: 1 }]);
  expect(syncs).toHaveBeenCalledTimes(2);
});

test('nobody saves into a project that is gone or another’s', async () => {
  const { handlers, save, addPicture } = canvases;
  const { id } = await save();
  // A project of another user gives the same message as a deleted one below.
  await expect(save({ id }, bob)).rejects.toThrow('画布项目已删除或不存在，无法继续保存');
  await expect(addPicture(id, 'a', bob)).rejects.toThrow('Personal canvas project not found.');
  await handlers['canvas:delete-project'](ann, id);
  await expect(save({ id })).rejects.toThrow('画布项目已删除或不存在，无法继续保存');
  // Ann owns this project, yet it takes no managed picture, because its kind is 'infinite'.
  const workflow = await save({ canvasKind: 'infinite' });
  await expect(addPicture(workflow.id, 'a')).rejects.toThrow('Personal canvas project not found.');
});

test('a save of the page neither starts nor stops the runner and the watched folder', async () => {
  const { database, save } = canvases;
  const settings = { templateId: 'blank', maxParallelNodes: 2, continueOnError: true } as const;
  const paused = { ...settings, runnerIntent: 'paused' } as const;
  const running = { ...settings, runnerIntent: 'running', watchEnabled: true, watchDirectory: '/photos' } as const;
  // Even a new project that asks to run is stored as paused and unwatched.
  const { id, workflowSettings } = await save({ canvasKind: 'infinite', workflowSettings: running });
  expect(workflowSettings).toMatchObject({ runnerIntent: 'paused', watchEnabled: false });
  // Written straight to the database, past the save handler, since a save cannot switch these on.
  await database.updateCanvasWorkflowSettings('ann', id, running);
  // The save asks for 'paused' and 4 parallel nodes. Only the 4 is taken over; the runner intent
  // and the watched folder stay as stored.
  expect((await save({ id, workflowSettings: { ...paused, maxParallelNodes: 4 } })).workflowSettings).toEqual({
    ...running,
    maxParallelNodes: 4,
  });
});

test('a deleted project leaves what its copy shows, and another user’s files alone', async () => {
  const { handlers, canvasAssetCleanup, save, addPicture } = canvases;
  const { id, thumbnailPath } = await save();
  const [shown, unused] = [await addPicture(id, 'a'), await addPicture(id, 'b')];
  // Puts only the first picture on a layer before the copy is made, so the copy shows that one and
  // not the other.
  await save({ id, nodes: [{ id: 'layer', imagePath: shown.imagePath }] });
  const copy = await handlers['canvas:duplicate-project'](ann, id);
  const isThere = () => [shown.imagePath, unused.imagePath, thumbnailPath!].map((path) => existsSync(path));
  // Bob's call does not fail; it just removes nothing.
  await handlers['canvas:delete-project'](bob, id);
  expect(isThere()).toEqual([true, true, true]);
  await handlers['canvas:delete-project'](ann, id);
  // The copy still needs the shown picture and the thumbnail, although both were made for the
  // deleted project. Only the unused picture goes.
  expect(isThere()).toEqual([true, false, true]);
  await handlers['canvas:delete-project'](ann, copy.id);
  // With the copy gone too, nothing refers to the files any more, and after this run all three
  // must have left the disk.
  await canvasAssetCleanup.tidy();
  expect(isThere()).toEqual([false, false, false]);
});

test('a deleted copy leaves the thumbnail to the project that it was made from', async () => {
  const { handlers, save } = canvases;
  const { id, thumbnailPath } = await save();
  const copy = await handlers['canvas:duplicate-project'](ann, id);
  await handlers['canvas:delete-project'](ann, copy.id);
  expect(existsSync(thumbnailPath!)).toBe(true);
});

test('the next start removes the files of projects that another computer has deleted', async () => {
  const { database, canvasAssetCleanup, handlers, save, addPicture } = canvases;
  const [deleted, kept] = [await save(), await save()];
  const [shown, unused] = [await addPicture(deleted.id, 'a'), await addPicture(deleted.id, 'b')];
  await save({ id: deleted.id, nodes: [{ id: 'layer', imagePath: shown.imagePath }] });
  const copy = await handlers['canvas:duplicate-project'](ann, deleted.id);
  const own = await addPicture(kept.id, 'c');
  const isThere = () => [unused.imagePath, shown.imagePath, deleted.thumbnailPath!].map((path) => existsSync(path));
  // Deletes the record without the handler, as when the deletion comes from elsewhere, so the
  // files are left for `tidy` to find.
  await database.deleteCanvasProject('ann', deleted.id);
  await canvasAssetCleanup.tidy();
  expect(isThere()).toEqual([false, true, true]);
  await database.deleteCanvasProject('ann', copy.id);
  await canvasAssetCleanup.tidy();
  expect(isThere()).toEqual([false, false, false]);
  // No layer shows the picture of the kept project, but it stays because its project still exists.
  expect([own.imagePath, kept.thumbnailPath!].every((path) => existsSync(path))).toBe(true);
});

test('a retouched picture that is handed over stays, as does what a paid edit needs', async () => {
  const { handlers, edited, save, addPicture, pass } = canvases;
  const { id } = await save();
  const [result, input, unused] = [await addPicture(id, 'a'), await addPicture(id, 'b'), await addPicture(id, 'c')];
  // Marks this picture as needed by a paid edit. The handover below must then keep it, keep the
  // result that enters the gallery, and remove only the third.
  edited.push(input.imagePath);
  pass(600_000);
  const source = { kind: 'standalone', title: '杯子' } as never;
  const request = { repairProjectId: id, resultPath: result.imagePath, mode: 'newNode', source } as const;
  const committed = await handlers['canvas:commit-repair-result'](ann, request);
  expect(committed.galleryItem).toMatchObject({ imagePath: result.imagePath, title: '杯子 · 修复' });
  expect([result, input, unused].map(({ imagePath }) => existsSync(imagePath))).toEqual([true, true, false]);
  // The result path comes from the caller, so one outside the files of the project must be
  // refused.
  const elsewhere = { ...request, resultPath: '/etc/passwd' };
  await expect(handlers['canvas:commit-repair-result'](ann, elsewhere)).rejects.toThrow('outside the managed project');
});

test('a version shows no picture of another project', async () => {
  const { handlers, save, addPicture } = canvases;
  const [one, two] = [await save(), await save()];
  const { imagePath: thumbnailPath } = await addPicture(two.id, 'a');
  const request = { reason: 'manualSave', thumbnailPath } as const;
  // The picture belongs to the second project, so a version of the first may not use it. For its
  // own project it is accepted and becomes version 2, after the initial one.
  await expect(handlers['canvas:versions-create'](ann, { ...request, projectId: one.id })).rejects.toThrow(
    'Canvas version thumbnail must be a managed project asset.',
  );
  const version = await handlers['canvas:versions-create'](ann, { ...request, projectId: two.id });
  expect(version).toMatchObject({ thumbnailPath, version: 2 });
});

test('a render without a title is added to the gallery under a name of its own', async () => {
  const { database, handlers } = canvases;
  const render = { title: ' ', dataUrl: thumbnailDataUrl, format: 'png' };
  const item = await handlers['canvas:add-render-to-gallery'](ann, render);
  expect(item).toMatchObject({ title: '自由画布作品', mediaType: 'image' });
  expect(existsSync(item.imagePath)).toBe(true);
  expect(database.listGalleryItems('ann')).toHaveLength(1);
});

test('no update may cut off the export of a canvas', async () => {
  const { folder: targetDir, handlers, runningExports } = canvases;
  const binary = { targetDir, mimeType: 'image/png', format: 'png', bytes: pngHead } as const;
  const exports = [
    () => handlers['canvas:export-image']({} as RequestContext, { targetDir, dataUrl: thumbnailDataUrl }),
    () => handlers['canvas:export-binary'](ann, binary),
  ];
  for (const run of exports) {
    // Not awaited yet: the export must count as active as soon as the handler has been called,
    // before its first pause. Otherwise an update could slip in between.
    const exported = run();
    expect(runningExports.isActive).toBe(true);
    await exported;
    expect(runningExports.isActive).toBe(false);
  }
});
