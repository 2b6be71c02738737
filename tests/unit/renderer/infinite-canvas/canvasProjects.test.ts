/*
 * Opens, renames, copies and deletes stored canvas projects, and applies templates, through a
 * canvas that shares one library with a database. Projects are written to the database first and
 * then opened by id, so what the store shows can be compared with what was really saved. Many of
 * the cases leave an unsaved edit behind on purpose, because moving to another project has to save
 * it before the open one is replaced. The library is new for each test; several canvases may be
 * opened on it.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { makeNode } from './graph.ts';
import { openCanvasLibrary } from './openCanvasLibrary.ts';

let library: Awaited<ReturnType<typeof openCanvasLibrary>>;
// The void makes the hook resolve to nothing; Vitest would take a function that comes back from
// beforeEach for a cleanup and call it.
beforeEach(async () => void (library = await openCanvasLibrary()));

/**
 * Writes past the canvas, straight into the database, so the project is neither open nor
 * remembered afterwards. The change is spread last and can therefore replace the single note "a"
 * as well as add a viewport.
 */
const store = async (title: string, change = {}): Promise<string> =>
  (
    await library.database.saveCanvasProject('ann', {
      canvasKind: 'infinite',
      title,
      nodes: [],
      workflowNodes: [makeNode('a', 'note')],
      ...change,
    })
  ).id;

test('opening another project saves the open one first, and stays when that fails', async () => {
  const [cups, lamps] = [await store('杯子'), await store('灯')];
  const canvas = library.openCanvas();
  await canvas.projects.openInfiniteCanvasProject(cups);
  expect(canvas.store.get()).toMatchObject({ project: { title: '杯子' }, statusMessage: '已打开无限画布项目。' });
  canvas.editing.patchCanvasNode('a', { note: '新' });
  // One save is refused, just when the switch needs it. The canvas must stay on the first project
  // with its edit still marked as unsaved; after the mock is restored the same call goes through,
  // and the note is found in the database.
  const failing = vi.spyOn(library.requests, 'saveCanvasProject').mockRejectedValueOnce(new Error('磁盘已满。'));
  await canvas.projects.openInfiniteCanvasProject(lamps);
  const message = '当前无限画布保存失败，未切换项目。';
  expect(canvas.store.get()).toMatchObject({ dirty: true, busy: false, project: { id: cups }, statusMessage: message });
  failing.mockRestore();
  await canvas.projects.openInfiniteCanvasProject(lamps);
  expect(canvas.store.get()).toMatchObject({ dirty: false, project: { id: lamps }, undoStack: [] });
  expect(library.database.getCanvasProject('ann', cups)!.workflowNodes).toMatchObject([{ note: '新' }]);
  expect(library.app.activeProjectId).toBe(lamps);
});

test.each([
  ['openInfiniteCanvasProject', 'getCanvasProject'],
  ['duplicateInfiniteCanvasProject', 'duplicateCanvasProject'],
] as const)('what is edited while %s waits for the other project is saved', async (operation, request) => {
  const [cups, lamps] = [await store('杯子'), await store('灯')];
  const { store: state, editing, projects } = library.openCanvas();
  await projects.openInfiniteCanvasProject(cups);
  const answer = library.requests[request];
  // The edit falls between the request and its answer, after any save that came before it. A
  // canvas that simply put the answer in place would lose the note. The real request was taken out
  // before the spy covers it, so that the mock can still pass the call on.
  vi.spyOn(library.requests, request).mockImplementationOnce((id) => {
    editing.patchCanvasNode('a', { note: '新' });
    return answer(id);
  });
  await projects[operation](lamps);
  expect(state.get().project.id).not.toBe(cups);
  expect(library.database.getCanvasProject('ann', cups)!.workflowNodes).toMatchObject([{ note: '新' }]);
});

test('the remembered project opens by itself; one that is gone gives way to a new draft', async () => {
  library.app.activeProjectId = await store('旧', {
    workflowNodes: [makeNode('t', 'promptExtract', { title: '提示词提取' })],
  });
  const canvas = library.openCanvas();
  await vi.waitFor(() => expect(canvas.store.get()).toMatchObject({ busy: false, project: { title: '旧' } }));
  // Opening replaces the old title of the text card with its present one. That is a change to the
  // stored project, which is why it is dirty although nobody has edited it.
  expect(canvas.store.get()).toMatchObject({ dirty: true, project: { workflowNodes: [{ title: '文本节点' }] } });
  canvas.close();

  library.app.activeProjectId = 'gone';
  const other = library.openCanvas();
  await vi.waitFor(() => expect(library.app.activeProjectId).toBeNull());
  expect(other.store.get()).toMatchObject({ project: { draft: true }, statusMessage: '无限画布项目不存在。' });
});

test('a project is renamed with its unsaved edits, another one without touching the open one', async () => {
  const [cups, lamps] = [await store('杯子'), await store('灯', { viewport: { panX: 1, panY: 2, zoom: 1 } })];
  const { store: state, editing, projects } = library.openCanvas();
  await projects.openInfiniteCanvasProject(cups);
  editing.patchCanvasNode('a', { note: '新' });
  // The spaces around the draft are cut off. Renaming the project that is not open keeps its
  // viewport in the database and leaves the unsaved note of the open one alone, so dirty stays
  // true.
  state.set({ titleDraft: ' 台灯 ' });
  await projects.renameInfiniteCanvasProject(lamps);
  expect(library.database.getCanvasProject('ann', lamps)).toMatchObject({ title: '台灯', viewport: { panY: 2 } });
  expect(state.get()).toMatchObject({ dirty: true, titleDraft: '', project: { id: cups, title: '杯子' } });

  // 81 characters are one more than the limit of 80, so this name is refused with a message.
  state.set({ titleDraft: '杯'.repeat(81) });
  await projects.renameInfiniteCanvasProject(cups);
  expect(state.get().statusMessage).toBe('项目名称不能超过80个字符。');
  state.set({ titleDraft: '水杯' });
  await projects.renameInfiniteCanvasProject(cups);
  expect(state.get()).toMatchObject({
    dirty: false,
    project: { title: '水杯' },
    statusMessage: '项目已重命名为“水杯”。',
  });
  expect(library.database.getCanvasProject('ann', cups)).toMatchObject({
    title: '水杯',
    workflowNodes: [{ note: '新' }],
  });
  // Undo takes back the note from before the renaming but not the new title, so a rename is no
  // step that undo goes through.
  editing.undoCanvasChange();
  expect(state.get().project.workflowNodes[0]).not.toHaveProperty('note');
  expect(state.get().project.title).toBe('水杯');
});

test('a copy takes the place of the open project, whose edits are saved first', async () => {
  const cups = await store('杯子');
  const { store: state, editing, projects, saving } = library.openCanvas();
  await projects.openInfiniteCanvasProject(cups);
  editing.patchCanvasNode('a', { note: '新' });
  await projects.duplicateInfiniteCanvasProject(cups);
  const { project } = state.get();
  expect(project).toMatchObject({ title: '杯子 副本', draft: false, workflowNodes: [{ note: '新' }] });
  // The copy has node ids of its own to be asked for. An edit after copying goes into the copy,
  // and the former project keeps the note it had when it was copied.
  editing.patchCanvasNode(project.workflowNodes[0]!.id, { note: '副本的' });
  expect(await saving.saveInfiniteCanvas()).toMatchObject({ id: project.id });
  expect(library.database.getCanvasProject('ann', cups)!.workflowNodes).toMatchObject([{ note: '新' }]);
});

test('a deleted project does not come back with a save that was waiting', async () => {
  const cups = await store('杯子');
  const { store: state, editing, projects, saving } = library.openCanvas();
  await projects.openInfiniteCanvasProject(cups);
  editing.patchCanvasNode('a', { note: '新' });
  projects.confirmDeleteInfiniteCanvasProject(cups);
  expect(library.app.question).toMatchObject({ message: '杯子', tone: 'danger' });
  // The save is started but not awaited, so the deletion overtakes it. It has to end with null
  // instead of writing the project again; the fresh draft that follows can be saved as usual.
  const save = saving.saveInfiniteCanvas();
  await library.app.question!.onConfirm();
  expect(await save).toBeNull();
  expect(library.database.listCanvasProjects('ann')).toEqual([]);
  expect(state.get()).toMatchObject({ dirty: false, busy: false, project: { draft: true }, projects: [] });
  editing.commitGraphChange([makeNode('b', 'note')]);
  expect(await saving.saveInfiniteCanvas()).not.toBeNull();
});

test('a deleted project that another computer went on with can be opened and saved again', async () => {
  const cups = await store('杯子');
  const { store: state, editing, projects, saving } = library.openCanvas();
  const project = library.database.getCanvasProject('ann', cups)!;
  await projects.deleteInfiniteCanvasProject(cups);
  // Takes away the mark of the deletion and stores the project anew, as a sync from elsewhere
  // would. The canvas must not go on refusing to save an id that it has deleted itself.
  library.database.forgetDeletion('ann', 'canvas_project', cups);
  await library.database.upsertCloudCanvasSnapshot({ project, queue: [], runs: [], steps: [] });
  await projects.openInfiniteCanvasProject(cups);
  expect(state.get()).toMatchObject({ project: { id: cups }, statusMessage: '已打开无限画布项目。' });
  editing.patchCanvasNode('a', { note: '新' });
  expect(await saving.saveInfiniteCanvas()).toMatchObject({ id: cups });
});

test('a deletion that fails leaves the project as it was', async () => {
  const cups = await store('杯子');
  const { store: state, editing, projects, saving } = library.openCanvas();
  await projects.openInfiniteCanvasProject(cups);
  vi.spyOn(library.requests, 'deleteCanvasProject').mockRejectedValueOnce(new Error('正在使用。'));
  await projects.deleteInfiniteCanvasProject(cups);
  expect(state.get()).toMatchObject({ project: { id: cups }, statusMessage: '正在使用。' });
  editing.patchCanvasNode('a', { note: '新' });
  expect(await saving.saveInfiniteCanvas()).toMatchObject({ id: cups });
});

test('the first template lies where the map shows all of it', () => {
  const { store: state, templates } = library.openCanvas();
  templates.applyCanvasTemplate('quick-5');
  const { workflowNodes } = state.get().project;
  expect(Math.min(...workflowNodes.flatMap(({ x, y }) => [x, y]))).toBeGreaterThan(0);
});

test('a template joins the nodes that are there, selected and clear of them', () => {
  const { store: state, editing, templates } = library.openCanvas();
  templates.applyCanvasTemplate('quick-5', { x: 500, y: 500 });
  const first = state.get().project.workflowNodes;
  expect(first.map(({ kind }) => kind)).toEqual(['imageQueue', ...Array<string>(5).fill('productShot'), 'collection']);
  templates.applyCanvasTemplate('quick-5', { x: 500, y: 500 });
  const { project, selectedNodeIds, statusMessage } = state.get();
  expect(project.workflowNodes.slice(0, 7)).toEqual(first);
  const places = new Set(project.workflowNodes.map(({ x, y }) => `${x},${y}`));
  // Two templates of 7 nodes each give 14 different places, so none lies on another. Each has 5
  // edges from the queue to the shots and 5 on to the collection, which makes 20, and the 7 new
  // nodes are the selected ones.
  expect([places.size, project.workflowEdges.length, selectedNodeIds.length]).toEqual([14, 20, 7]);
  expect(statusMessage).toBe('已添加快速上架模板，共 7 个节点；原画布保持不变。');
  editing.undoCanvasChange();
  expect(state.get().project.workflowNodes).toEqual(first);
});
