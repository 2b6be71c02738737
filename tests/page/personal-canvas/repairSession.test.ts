/*
 * Runs the repair session and its actions without any component, against a library stub that holds
 * projects, files and versions. `openView` plays the page and puts reported ids and sources back
 * into the props; `openPicture` opens a picture through it and waits for the result; `addText`
 * saves one edit through the actions. The tests then go back to the hub, set new props or change
 * the stored project as another computer would, and read the session's store. A change of the
 * props is what makes a running session open something else.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { announceReceivedWorks } from '../../../renderer/page/receivedWorks.ts';
import type { PersonalCanvasEditorSaveRequest } from '../../../renderer/personal-canvas/editor/editorProps.ts';
import { createTextLayer } from '../../../renderer/personal-canvas/engine/document/personalCanvasLayers.ts';
import { forgetOpenedProjects } from '../../../renderer/personal-canvas/project/openRepairProject.ts';
import { createRepairActions } from '../../../renderer/personal-canvas/repair/createRepairActions.ts';
import { createRepairSession } from '../../../renderer/personal-canvas/repair/createRepairSession.ts';
import type { RepairViewProps } from '../../../renderer/personal-canvas/repair/RepairViewProps.ts';
import type { CanvasProject, CanvasRepairSource } from '../../../shared/records/canvas.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { drawPng, openRepairLibrary } from './openRepairLibrary.ts';

/**
 * Holds the stop function of each started session. A test that stops its session itself has to
 * take the function out of here.
 */
const stops: (() => void)[] = [];
afterEach(() => {
  // `splice(0)` empties the list while handing out its entries, so no session is stopped again
  // after the next test. The sessions end before the stubbed globals go, as they may still use
  // them.
  for (const stop of stops.splice(0)) stop();
  vi.unstubAllGlobals();
});

/** The retouch view without its looks, with a page above it that keeps what it reports. */
function openView(given: Partial<Pick<RepairViewProps, 'source' | 'activeProjectId'>>) {
  // Refers to `session`, which is assigned below, so the callbacks may run only once
  // `createRepairSession` has returned.
  const update = (change: Partial<RepairViewProps>): void =>
    session.store.set(({ props }) => ({ props: { ...props, ...change } }));
  const session = createRepairSession({
    source: null,
    activeProjectId: null,
    autoSaveSettings: { enabled: false, delayMs: 5000 },
    rememberPanelWidths: false,
    rememberView: false,
    // What the session reports comes back as a prop. Without this loop the props would keep the
    // old id and source after a project was opened, left or replaced by a copy.
    onActiveProjectIdChange: (activeProjectId) => update({ activeProjectId }),
    onSourceChange: (source) => update({ source }),
    onGalleryItemAdded: () => {},
    onDirtyChange: () => {},
    ...given,
  });
  stops.push(session.start());
  const read = session.store.get;
  // An error ends the wait as well, so failed openings can use the same helper. Tests that expect
  // success have to check the status, the message or the document themselves.
  const settle = () => vi.waitUntil(() => ['ready', 'error'].includes(read().status));
  return { ...session, actions: createRepairActions(session), read, settle };
}

async function openPicture(library: ReturnType<typeof openRepairLibrary>, path: string, change = {}) {
  library.files.set(path, await drawPng(200, 100));
  // The natural size is given as 0 × 0 although the file measures 200 × 100, so a correct size in
  // the store can only come from reading the file.
  const source: CanvasRepairSource = {
    kind: 'gallery',
    imagePath: path,
    originalPath: path,
    naturalWidth: 0,
    naturalHeight: 0,
    title: '杯子',
    ...change,
  };
  vi.stubGlobal('lensmora', library.bridge.api);
  const view = openView({ source });
  await view.settle();
  return { ...view, source };
}

/**
 * Saves what the editor would send after one added text: the document with the text on top and its
 * revision raised by one, an undo entry, a preview and one tile for the repair layer. It starts
 * from the document in the store, so each further call adds another text to the former ones. The
 * request itself names no project; the session has to know where it belongs.
 */
async function addText(view: ReturnType<typeof openView>, reason: 'auto' | 'manual' = 'auto') {
  const { document, history } = view.read();
  const text = createTextLayer({ text: '新品' });
  const edited = { ...document!, layers: [...document!.layers, text], revision: document!.revision + 1 };
  // Needs a raster layer with the role 'repair' in the opened document, because the tile below
  // must belong to an existing layer.
  const painted = edited.layers.find((layer) => layer.kind === 'raster' && layer.role === 'repair')!;
  const blob = new Blob([await drawPng(50, 50)]);
  const request: PersonalCanvasEditorSaveRequest = {
    projectId: null,
    title: '',
    document: edited,
    history: {
      ...history,
      undoStack: [{ id: 'c', kind: 'document', label: '新增文字', createdAt: 1, before: document!, after: edited }],
    },
    previewBlob: blob,
    tiles: [{ layerId: painted.id, x: 0, y: 0, width: 50, height: 50, blob }],
    reason,
  };
  return view.actions.saveRepairProject(request);
}

test('a picture has one project, which opens with its layers and its undo history', async () => {
  const library = openRepairLibrary();
  const first = await openPicture(library, '/cup-a.png');
  expect(first.read()).toMatchObject({ document: { width: 200, height: 100 }, source: { naturalWidth: 200 } });
  await addText(first, 'manual');
  // A manual save leaves a version with a thumbnail; the next test checks that an automatic one
  // leaves none.
  expect(library.versions).toMatchObject([{ reason: 'manualSave', thumbnailPath: expect.stringMatching('thumbnail') }]);
  first.backToRepairHub();
  // The props are empty as well, because the session reports null for both and `openView` writes
  // that back.
  expect(first.read()).toMatchObject({
    status: 'idle',
    document: null,
    props: { source: null, activeProjectId: null },
  });

  // Another session opens the same path. It must find the stored project by its picture, so the
  // library still has one project afterwards.
  const again = await openPicture(library, '/cup-a.png');
  expect(library.projects.size).toBe(1);
  expect(again.read().document!.layers.at(-1)).toMatchObject({ kind: 'text', text: '新品' });
  expect(again.read().history.undoStack).toMatchObject([{ label: '新增文字' }]);
  // Layers without tiles are skipped; the one tile left is the 50 × 50 blob that `addText` sent.
  expect(again.read().document!.layers.flatMap((layer) => ('tiles' in layer ? layer.tiles! : []))).toHaveLength(1);

  const picture = again.read().document!.layers.find(({ kind }) => kind === 'image');
  // After reopening, the picture is the active layer, not the text that was added last and lies on
  // top.
  expect(again.read().document!.activeLayerId).toBe(picture!.id);

  // Opens by id alone, with no source in the props, and must arrive at the same document.
  const byId = openView({ activeProjectId: again.read().project!.id });
  await byId.settle();
  expect(byId.read().document).toMatchObject({ width: 200, height: 100, revision: 1 });
});

test('an automatic save gives the project its picture, and makes no version', async () => {
  const library = openRepairLibrary();
  const view = await openPicture(library, '/cup-l.png');
  await addText(view);
  // The preview measures 50 × 50 and the picture 200 × 100, so the size shows that the thumbnail
  // was made from the preview.
  const thumbnail = new Blob([library.files.get(view.read().project!.thumbnailPath!) as BlobPart]);
  expect(await createImageBitmap(thumbnail)).toMatchObject({ width: 50, height: 50 });
  expect(library.versions).toEqual([]);
});

test('a picture that the user has deleted from its project stays deleted', async () => {
  const library = openRepairLibrary();
  const view = await openPicture(library, '/cup-b.png');
  const [[id, project]] = library.projects as unknown as [[string, { nodes: { type: string }[] }]];
  // Changes the stored object in place, past the api, so the next opening reads a project without
  // its image node.
  project.nodes = project.nodes.filter(({ type }) => type !== 'image');
  // Leaving first sets the status to 'idle'. Otherwise `settle` could be content with the 'ready'
  // of the former opening.
  view.backToRepairHub();
  view.store.set(({ props }) => ({ props: { ...props, activeProjectId: id } }));
  await view.settle();
  expect(view.read().document!.layers.map(({ kind }) => kind)).not.toContain('image');
});

test('what was laid over a picture outlives the picture, if the user deletes that for good', async () => {
  const library = openRepairLibrary();
  const view = await openPicture(library, '/cup-h.png');
  const { id } = view.read().project!;
  const reopenWithoutPicture = async (): Promise<void> => {
    view.backToRepairHub();
    const stored = library.projects.get(id)!;
    // Drops each node that names a source file, and below the repair source too. What remains is
    // what the user laid over the picture.
    const nodes = (stored.nodes as { sourcePath?: string }[]).filter(({ sourcePath }) => !sourcePath);
    library.projects.set(id, { ...stored, nodes, repairSource: undefined });
    view.store.set(({ props }) => ({ props: { ...props, activeProjectId: id } }));
    await view.settle();
  };
  await addText(view);
  await reopenWithoutPicture();
  const { status, document, source } = view.read();
  // The size is still 200 × 100, although neither a picture node nor a repair source is left to
  // measure.
  expect([status, document!.width, document!.height]).toEqual(['ready', 200, 100]);
  expect(document!.layers.at(-1)).toMatchObject({ text: '新品' });
  // The session has a source nevertheless, and it points to a file that the library holds.
  expect(library.files.has(source!.imagePath)).toBe(true);

  // A bare repair layer names no file, so it passes the filter above, but with no text beside it
  // the project can not be opened and the message says so.
  library.projects.get(id)!.nodes = [{ type: 'rasterLayer', role: 'repair' }];
  await reopenWithoutPicture();
  expect(view.read().message).toBe('修图项目缺少原始图片来源。');
});

test('a project of an older version opens again right after it was opened', async () => {
  const library = openRepairLibrary();
  const view = await openPicture(library, '/cup-o.png');
  const [project] = [...library.projects.values()];
  // Hides every node except the one with the role 'original', which is how this test presents an
  // older project.
  for (const node of project!.nodes as { role?: string; visible: boolean }[]) node.visible = node.role === 'original';
  forgetOpenedProjects();
  // The second pass opens the project as the first one left it, so whatever an opening writes back
  // must be fit to be opened again.
  for (let times = 0; times < 2; times += 1) {
    view.backToRepairHub();
    view.store.set(({ props }) => ({ props: { ...props, source: view.source } }));
    await view.settle();
    // `settle` also returns on an error, so the empty message is what proves the opening went
    // well.
    expect(view.read().message).toBe('');
  }
});

test('a retouched result takes the place of the former one, and the project keeps its first picture', async () => {
  const node = { id: 'n', resultPath: '/cup-c.png' } as WorkflowNode;
  const commits: CanvasRepairSource[] = [];
  const library = openRepairLibrary({
    // Plays the canvas: it notes the source it was given, answers with that source's revision plus
    // one, and stores the node with an enabled override that points to the new result.
    commitCanvasRepairResult: async ({ source, resultPath }) => {
      commits.push(source);
      const graphRevision = source.graphRevision! + 1;
      const override = { outputIndex: 0, imagePath: resultPath, enabled: true };
      const workflow = {
        id: 'w',
        canvasKind: 'infinite',
        graphRevision,
        workflowNodes: [{ ...node, manualOverrides: [override] }],
      };
      library.projects.set('w', { ...workflow, updatedAt: '' } as never);
      return { graphRevision } as never;
    },
  });
  const place = { kind: 'infiniteCanvas', projectId: 'w', nodeId: 'n', graphRevision: 4 };
  const view = await openPicture(library, '/cup-c.png', place);
  // Meanwhile the canvas is saved.
  library.projects.set('w', { id: 'w', canvasKind: 'infinite', graphRevision: 6, workflowNodes: [node] } as never);
  const picture = { blob: new Blob([await drawPng(9, 9)]) } as never;
  await view.actions.replaceSourceNode(picture);
  await view.actions.replaceSourceNode(picture);
  // The picture was opened at revision 4, but the canvas has been saved since, so the first commit
  // must carry 6. The stub answers 7, which the second commit carries together with the path of
  // the first result. Its own answer, 8, is the revision expected after reopening.
  expect(commits).toMatchObject([
    { imagePath: '/cup-c.png', graphRevision: 6 },
    { imagePath: expect.stringMatching('render'), graphRevision: 7 },
  ]);
  await addText(view);
  const projectId = view.read().project!.id;
  view.backToRepairHub();
  view.store.set(({ props }) => ({ props: { ...props, activeProjectId: projectId } }));
  await view.settle();
  // `source` stays the picture the project began with, while `currentSource` follows the override
  // on the canvas node.
  const followed = {
    project: { id: projectId },
    source: { imagePath: '/cup-c.png' },
    currentSource: { imagePath: expect.stringMatching('render'), graphRevision: 8 },
  };
  expect(view.read()).toMatchObject(followed);
  // Opening by the first picture and its place, instead of by id, must lead to the same project
  // and the same current result.
  const again = await openPicture(library, '/cup-c.png', place);
  expect(again.read()).toMatchObject(followed);
});

test('what comes after a project was left belongs to this one, and never to the next', async () => {
  const addGalleryItem = vi.fn<Window['lensmora']['addGalleryItem']>(async (item) => item as never);
  const library = openRepairLibrary({ addGalleryItem });
  const view = await openPicture(library, '/cup-l.png', { title: '旧杯子' });
  // A snapshot of the state while the first picture is open. Passed to an action later, it tells
  // which project the work came from, whatever the store holds by then.
  const shown = view.read();
  library.files.set('/cup-o.png', await drawPng(20, 20));
  view.store.set(({ props }) => ({
    props: { ...props, source: { ...view.source, imagePath: '/cup-o.png', originalPath: '/cup-o.png' } },
  }));
  await view.settle();
  await view.actions.saveAsNewGalleryImage({ blob: new Blob([await drawPng(9, 9)]) } as never, shown);
  expect(addGalleryItem.mock.lastCall![0]).toMatchObject({ title: '旧杯子 · 修复结果' });
  // Both sources carry the title '旧杯子', so the project id is what tells the first project from the
  // second.
  expect(library.versions.at(-1)).toMatchObject({ projectId: shown.project!.id });
  const stored = [...library.projects.values()];
  // Unlike the export above, a save of edits is refused once its project was left, and the stored
  // projects stay as they were.
  await expect(view.actions.saveRepairProject({} as never, shown)).rejects.toThrow('已经关闭');
  expect([...library.projects.values()]).toEqual(stored);
});

test('a picture that an infinite canvas generates anew has a project of its own', async () => {
  const library = openRepairLibrary();
  const place = { kind: 'infiniteCanvas', projectId: 'w', nodeId: 'n', graphRevision: 4 };
  const view = await openPicture(library, '/cup-f.png', place);
  const projectId = view.read().project!.id;
  view.backToRepairHub();
  const workflow = { id: 'w', canvasKind: 'infinite', graphRevision: 5, updatedAt: '' };
  // The node has a new result path and no override, so its picture was generated anew and not
  // retouched.
  library.projects.set('w', { ...workflow, workflowNodes: [{ id: 'n', resultPath: '/cup-g.png' }] } as never);
  view.store.set(({ props }) => ({ props: { ...props, activeProjectId: projectId } }));
  await view.settle();
  // The old project, opened by id, follows its node to the new picture, and the save below stores
  // it in this state.
  expect(view.read().currentSource).toMatchObject({ imagePath: '/cup-g.png' });
  await addText(view);

  // Although the old project now has '/cup-g.png' as its current source, opening that picture from
  // the canvas must not lead back to it.
  const next = await openPicture(library, '/cup-g.png', place);
  expect(next.read()).toMatchObject({ status: 'ready', source: { imagePath: '/cup-g.png' } });
  expect(next.read().project!.id).not.toBe(projectId);
});

// Each row has the expected message first, since it also fills the test's title, and then the one
// prop that differs from the empty defaults.
test.each([
  ['修图项目不存在或已被删除。', { activeProjectId: 'gone' }],
  [
    '画布图片不存在或不是普通文件。',
    { source: { kind: 'gallery', imagePath: '/gone.png', originalPath: '' } as never },
  ],
])('what can not be opened says why: %s', async (message, given) => {
  vi.stubGlobal('lensmora', openRepairLibrary().bridge.api);
  const view = openView(given);
  await view.settle();
  expect(view.read()).toMatchObject({ status: 'error', message });
});

test('a picture that was left while it opened reports nothing', async () => {
  const library = openRepairLibrary();
  const { api } = library.bridge;
  library.files.set('/cup-d.png', await drawPng(20, 20));
  vi.stubGlobal('lensmora', api);
  const onActiveProjectIdChange = vi.fn<(id: string | null) => void>();
  const view = openView({ source: { kind: 'gallery', imagePath: '/cup-d.png', originalPath: '/cup-d.png' } as never });
  view.store.set(({ props }) => ({ props: { ...props, onActiveProjectIdChange } }));
  // Nothing was awaited since `openView`, so the session is stopped while its opening is still
  // under way. `pop` also takes the function off the list, so `afterEach` does not call it again.
  stops.pop()!();
  // Gives the opening time to reach the library. Without this wait the checks below could pass
  // merely because nothing had happened yet.
  await vi.waitUntil(() => library.projects.size === 1 || library.bridge.calls.length > 0);
  expect(onActiveProjectIdChange).not.toHaveBeenCalled();
  expect(view.read()).toMatchObject({ status: 'idle', document: null });
});

test("edits that the library has, but could not write to its file, are no other computer's", async () => {
  const library = openRepairLibrary();
  const view = await openPicture(library, '/cup-n.png');
  const { api } = library.bridge;
  const saveCanvasProject = vi.fn<typeof api.saveCanvasProject>(async (...request) => {
    // Stores the project and then fails all the same, so the library has the edits while the
    // caller hears of an error. It calls `api` directly, because `window.lensmora` would lead back
    // into this mock.
    await api.saveCanvasProject(...request);
    throw new Error('磁盘已满');
  });
  vi.stubGlobal(
    'lensmora',
    new Proxy(api, { get: (_, name) => (name === 'saveCanvasProject' ? saveCanvasProject : Reflect.get(api, name)) }),
  );
  for (let tries = 1; tries <= 3; tries += 1) {
    await expect(addText(view)).rejects.toThrow('磁盘已满');
    // Each failing save is tried twice before it gives up, which makes 2, 4 and 6 calls in all.
    expect(saveCanvasProject).toHaveBeenCalledTimes(2 * tries);
  }
  vi.stubGlobal('lensmora', api);
  // No notice and still one project: what the failed tries stored was taken for this session's own
  // work, and no copy was split off.
  expect(await addText(view)).not.toHaveProperty('notice');
  expect(library.projects.size).toBe(1);
});

describe('what another computer does to a project that is being retouched here', () => {
  async function openShared(path: string) {
    const library = openRepairLibrary();
    const view = await openPicture(library, path);
    await addText(view);
    const { id, title } = view.read().project!;
    // Changes the stored project as another computer would, with the revision raised by one, or
    // deletes it if `change` is null, and then announces it. `copyIds` maps a project's id to the
    // id of the copy that holds the local work.
    const receive = (change: Partial<CanvasProject> | null, copyIds?: Record<string, string>): void => {
      const stored = library.projects.get(id)!;
      if (change) library.projects.set(id, { ...stored, ...change, graphRevision: stored.graphRevision + 1 });
      else library.projects.delete(id);
      announceReceivedWorks([id], copyIds);
    };
    // Title and number of nodes, in the order in which the projects were first stored, so a copy
    // comes after its original.
    const listProjects = () => [...library.projects.values()].map((project) => [project.title, project.nodes.length]);
    return { ...view, view, library, id, title, receive, listProjects };
  }

  test('is shown when there are no edits here', async () => {
    const { view, receive, id } = await openShared('/cup-e.png');
    // `opening` must stay the same while `edition` goes up to 1: the new content is shown without
    // opening the project afresh.
    const { opening } = view.read();
    receive({ title: '秋' });
    await vi.waitUntil(() => view.read().edition === 1);
    expect(view.read()).toMatchObject({ opening, project: { id, title: '秋' } });
  });

  test('keeps the project when it comes during a save, and the edits go on in one of their own', async () => {
    const { view, library, receive, id, title, listProjects } = await openShared('/cup-i.png');
    const { opening } = view.read();
    // Marks the view as having edits, so the change from elsewhere can not simply be shown as in
    // the test above.
    view.handleDirtyChange(true);
    // Not awaited yet: `addText` has already read its document when `receive` replaces the stored
    // nodes, so the save is based on layers that are no longer the stored ones.
    const saving = addText(view);
    receive({ nodes: [{ type: 'rasterLayer' }] });
    expect(await saving).toMatchObject({ notice: expect.stringContaining(`“${title}（冲突副本）”`) });
    await addText(view);
    // The original keeps the one node of the other computer. The copy has 7, as `addText` ran
    // three times and each run adds one; the tests below reach 6 after two runs.
    expect(listProjects()).toEqual([
      [title, 1],
      [`${title}（冲突副本）`, 7],
    ]);
    expect(view.read()).toMatchObject({ opening, status: 'ready' }); // in the same editor
    const own = view.read().project!.id;
    expect(own).not.toBe(id);

    library.projects.get(id)!.updatedAt = '2999'; // the other computer goes on, too
    const { source, activeProjectId } = view.read().props;
    // A new session with the same props must choose the copy, though the other project now has the
    // later `updatedAt`.
    const again = openView({ source, activeProjectId });
    await again.settle();
    expect(again.read().project!.id).toBe(own);
  });

  test('leaves the picture to the user whose work was stored as a copy', async () => {
    const { view, library, receive, id, title, listProjects } = await openShared('/cup-m.png');
    const { opening, document } = view.read();
    const copy = { ...library.projects.get(id)!, id: 'copy', title: `${title}（冲突副本）` };
    library.projects.set(copy.id, copy);
    receive({ nodes: [{ type: 'rasterLayer' }] }, { [id]: copy.id });
    await vi.waitUntil(() => view.read().props.activeProjectId === copy.id);
    // The user's document and editor stay, but the source is gone from the props, since the
    // picture now belongs to the other project.
    expect(view.read()).toMatchObject({ opening, document, props: { source: null } });
    await addText(view);
    expect(listProjects()).toEqual([
      [title, 1],
      [copy.title, 6],
    ]);
  });

  test('keeps its crop, too', async () => {
    const { view, library, receive, id, listProjects } = await openShared('/cup-o.png');
    view.handleDirtyChange(true);
    const cropRect = { x: 10, y: 10, width: 50, height: 50 };
    // The layers are untouched here; the different crop alone must be enough to divide the
    // project.
    receive({ repairSource: { ...library.projects.get(id)!.repairSource!, cropRect } });
    await addText(view);
    expect(library.projects.get(id)!.repairSource).toMatchObject({ cropRect });
    expect(listProjects()).toHaveLength(2);
  });

  test('divides nothing when the layers are the same', async () => {
    const { view, receive, title, listProjects } = await openShared('/cup-j.png');
    view.handleDirtyChange(true);
    // The revision goes up here as well, but layers and crop are the same, so a higher revision
    // alone is no conflict.
    receive({ updatedAt: 'later' });
    expect(await addText(view)).not.toHaveProperty('notice');
    expect(listProjects()).toEqual([[title, 6]]);
  });

  test('does not delete the edits with the project', async () => {
    const { view, receive, id, title, listProjects } = await openShared('/cup-k.png');
    view.handleDirtyChange(true);
    receive(null);
    await addText(view);
    // The edits are stored under the old title without the copy suffix, but as a new project with
    // an id of its own.
    expect(listProjects()).toEqual([[title, 6]]);
    expect(view.read().project!.id).not.toBe(id);
  });
});
