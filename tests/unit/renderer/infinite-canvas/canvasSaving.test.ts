/*
 * Checks how edits to an infinite canvas reach the database and how they are merged with changes
 * made elsewhere. The tests draw on one shared `library`, renewed before each of them, whose
 * canvases, request functions, app state and database work on the same projects. An edit goes
 * through `editing` into the canvas's `store` and reaches the database when `saving` stores it.
 * Changes from elsewhere arrive in two ways: written straight to the database, so that the canvas
 * meets them at its next save, or through `changeStoredProject`, which brings the result into the
 * open canvas at once. `graphRevision` tells how often a project was stored, starting at 1 with
 * its first save.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { saveOpenScreens } from '../../../../renderer/page/leavingSaves.ts';
import type { CanvasRunnerState } from '../../../../shared/records/workflow.ts';
import { makeEdge, makeNode } from './graph.ts';
import { openCanvasLibrary } from './openCanvasLibrary.ts';

let library: Awaited<ReturnType<typeof openCanvasLibrary>>;
// `void` makes the hook return nothing, since Vitest would take a returned function for a
// clean-up.
beforeEach(async () => void (library = await openCanvasLibrary()));
// Runs after failed tests too, so that fake timers can't leak into the next test, where
// `vi.waitFor` and the saves need real time.
afterEach(() => void vi.useRealTimers());

/**
 * Without a text the `note` field is left out altogether instead of being set to undefined, so the
 * node says nothing about its text.
 */
const note = (id: string, text?: string) => makeNode(id, 'note', text === undefined ? {} : { note: text });
/**
 * Reads the database, not the canvas's store, so expectations on it show what was really saved.
 * The project must exist: the `!` merely silences the type check.
 */
const readStored = (projectId: string) => library.database.getCanvasProject('ann', projectId)!;

/** A canvas whose project holds two notes and is saved. */
async function openSavedCanvas() {
  const canvas = library.openCanvas();
  canvas.editing.commitGraphChange([note('a'), note('b')]);
  // This save gives the project its id and revision 1, the state against which later edits here
  // and elsewhere are told apart.
  const { id } = (await canvas.saving.saveInfiniteCanvas())!;
  return { ...canvas, id };
}

test('two saves of a new project store one', async () => {
  const { store, editing, saving } = library.openCanvas();
  editing.commitGraphChange([note('a')]);
  // Both saves start before either has returned an id. The second must wait for the first and
  // store the same project again, hence one id and revision 2 instead of two projects.
  const [first, second] = await Promise.all([saving.saveInfiniteCanvas(), saving.saveInfiniteCanvas()]);
  expect(second).toMatchObject({ id: first!.id, graphRevision: 2 });
  expect(store.get()).toMatchObject({ dirty: false, project: { id: first!.id, draft: false } });
  expect(library.database.listCanvasProjects('ann')).toHaveLength(1);
  expect(library.app).toMatchObject({ activeProjectId: first!.id, isDirty: false });
});

test('what the user changes while a save is under way stays, unsaved', async () => {
  const { store, editing, saving, id } = await openSavedCanvas();
  const { saveCanvasProject } = library.requests;
  library.requests.saveCanvasProject = async (request) => {
    // The edit below is made after the database has stored the project but before the canvas gets
    // the answer. Taking over the answer as it is would wipe out '后来', and marking the project as
    // saved would hide that it is still unsaved.
    const stored = await saveCanvasProject(request);
    editing.patchCanvasNode('b', { note: '后来' });
    return stored;
  };
  editing.patchCanvasNode('a', { note: '先' });
  await saving.saveInfiniteCanvas();
  expect(store.get()).toMatchObject({ dirty: true, project: { workflowNodes: [{ note: '先' }, { note: '后来' }] } });
  expect(readStored(id).workflowNodes).toMatchObject([{ note: '先' }, { id: 'b' }]);
  expect(library.app.isDirty).toBe(true);
});

test('changes of two places both stay', async () => {
  const { store, editing, saving, id } = await openSavedCanvas();
  const { workflowNodes: nodes, ...project } = readStored(id);
  const elsewhere = [{ ...nodes[0]!, resultPath: '/retouched.png' }, nodes[1]!, note('repaired')];
  // Bypasses the canvas, which therefore still builds on revision 1 when it saves.
  await library.database.saveCanvasProject('ann', { ...project, workflowNodes: elsewhere });
  const moved = makeNode('a', 'upload', { x: 40 });
  // Moves 'a', drops 'b' and adds 'c' with an edge, while the other place gave 'a' a result and
  // added 'repaired'.
  editing.commitGraphChange([moved, makeNode('c', 'collection')], [makeEdge('a.image > c.items')]);
  expect(await saving.saveInfiniteCanvas()).toMatchObject({ graphRevision: 3 });

  // The merge works field by field: 'a' has the new `x` from here and the `resultPath` from there.
  // 'b' is gone because it was deleted here and left unchanged there, and the node added elsewhere
  // comes after those of this canvas. The revision is 3: first save, change elsewhere, merged
  // save.
  const both = [{ id: 'a', x: 40, resultPath: '/retouched.png' }, { id: 'c' }, { id: 'repaired' }];
  expect(readStored(id).workflowNodes).toMatchObject(both);
  expect(readStored(id).workflowEdges).toHaveLength(1);
  expect(store.get()).toMatchObject({ dirty: false, project: { workflowNodes: both } });
});

test('a text that was changed elsewhere too stays as a copy, in its last version, when it is saved over', async () => {
  const { editing, saving, id } = await openSavedCanvas();
  const receive = (text: string, other?: string) =>
    saving.changeStoredProject(() => {
      // Read inside the callback, so that each call builds on what is stored by then.
      const { workflowNodes: _, ...project } = readStored(id);
      return library.database.saveCanvasProject('ann', {
        ...project,
        workflowNodes: [note('a', text), note('b', other)],
      });
    });
  const listTexts = () =>
    library.database
      .listCanvasProjects('ann')
      .toSorted((one, other) => one.title.length - other.title.length)
      .map(({ id: projectId, title }) => [title, ...readStored(projectId).workflowNodes.map((node) => node.note)]);

  editing.patchCanvasNode('a', { note: '这里' });
  // Both texts arrive while '这里' is unsaved. The copy must hold '那里二', the text that the save
  // replaces, and '那里一' must not get a copy of its own.
  for (const text of ['那里一', '那里二']) await receive(text);
  await receive('那里二', '旁边');
  await saving.saveInfiniteCanvas();
  // The text of 'b' was changed in the other place alone, so it is no conflict and appears in both
  // projects.
  const both = [
    ['未命名无限画布', '这里', '旁边'],
    ['未命名无限画布（冲突副本）', '那里二', '旁边'],
  ];
  expect(listTexts()).toEqual(both);
  expect(library.app.toasts).toEqual([expect.stringContaining('那里的修改已另存为“未命名无限画布（冲突副本）”')]);

  editing.patchCanvasNode('a', { note: '又改' });
  await receive('那里三');
  editing.undoCanvasChange(); // nothing is left that would be saved over the other text
  await saving.saveInfiniteCanvas();
  expect(listTexts()).toHaveLength(2);
});

test('a queue that is filled in two places holds the photos of both', async () => {
  const { editing, saving } = library.openCanvas();
  // Photos are ticked unless a second list says otherwise.
  const fill = (held: string[], ticked = held) =>
    makeNode('queue', 'imageQueue', { queueImagePaths: held, selectedQueueImagePaths: ticked });
  editing.commitGraphChange([fill(['bag', 'cup', 'jug'])]);
  const { id } = (await saving.saveInfiniteCanvas())!;
  // Takes out 'bag' and adds 'lamp', compared with the saved queue of 'bag', 'cup' and 'jug'.
  await library.database.saveCanvasProject('ann', { ...readStored(id), workflowNodes: [fill(['cup', 'jug', 'lamp'])] });
  // Adds 'vase' and unticks 'cup', still holding the 'bag' that was removed elsewhere.
  editing.commitGraphChange([fill(['bag', 'cup', 'jug', 'vase'], ['bag', 'jug', 'vase'])]);
  await saving.saveInfiniteCanvas();
  // Removals and additions of both sides count: 'bag' goes, though it is still held and ticked
  // here, and 'vase' comes before 'lamp'. 'cup' stays in the queue but loses its tick, as it was
  // unticked here.
  const both = { queueImagePaths: ['cup', 'jug', 'vase', 'lamp'], selectedQueueImagePaths: ['jug', 'vase', 'lamp'] };
  expect(readStored(id).workflowNodes).toMatchObject([both]);
});

test('undo takes back what was done here, not what has come from elsewhere since', async () => {
  const { store, editing, saving } = library.openCanvas();
  const queue = makeNode('queue', 'imageQueue', { queueImagePaths: ['cup'] });
  editing.commitGraphChange([queue, note('a', '旧'), note('b')]);
  const { id } = (await saving.saveInfiniteCanvas())!;
  editing.patchCanvasNode('queue', { queueImagePaths: ['cup', 'vase'] });
  editing.patchCanvasNode('a', { note: '新' });
  await saving.saveInfiniteCanvas();
  // Takes the text back to '旧' while '新' is stored, so the canvas has an unsaved change when the
  // other place's version comes in.
  editing.undoCanvasChange();
  await saving.changeStoredProject(async () => {
    const { workflowNodes: nodes, ...project } = readStored(id);
    // Adds 'lamp', leaves out 'b' and brings 'c'. The text of 'a' is still the stored '新', which
    // is no change from there and so must not replace '旧'.
    const elsewhere = [{ ...nodes[0]!, queueImagePaths: ['cup', 'vase', 'lamp'] }, nodes[1]!, note('c')];
    return library.database.saveCanvasProject('ann', { ...project, workflowNodes: elsewhere });
  });
  const read = () => store.get().project.workflowNodes.map((node) => node.queueImagePaths?.join() ?? node.note ?? '');
  expect(read()).toEqual(['cup,vase,lamp', '旧', '']);
  editing.undoCanvasChange();
  // Undoing the addition of 'vase' removes that photo alone. Putting back the whole earlier queue,
  // ['cup'], would lose 'lamp', and putting back the whole earlier graph would revive 'b' and lose
  // 'c'.
  expect(read()).toEqual(['cup,lamp', '旧', '']);
  expect(store.get().project.workflowNodes.map((node) => node.id)).toEqual(['queue', 'a', 'c']);
  // The redo steps must outlive the incoming change as well: the first brings 'vase' back before
  // 'lamp', the second the text '新'.
  editing.redoCanvasChange();
  editing.redoCanvasChange();
  expect(read()).toEqual(['cup,vase,lamp', '新', '']);
});

test('undo takes a node back of which another result was chosen since, and redo gives it back so', async () => {
  const { store, editing, saving, id } = await openSavedCanvas();
  editing.commitGraphChange([...store.get().project.workflowNodes, note('c')]);
  await saving.saveInfiniteCanvas();
  await saving.changeStoredProject(async () => {
    const { workflowNodes, ...project } = readStored(id);
    // Changes the very node that the next undo removes. This must neither block the undo nor be
    // lost, so redo has to bring 'c' back with the index chosen meanwhile, not as it was first
    // added.
    const chosen = workflowNodes.map((node) => (node.id === 'c' ? { ...node, selectedOutputIndex: 1 } : node));
    return library.database.saveCanvasProject('ann', { ...project, workflowNodes: chosen });
  });
  editing.undoCanvasChange();
  expect(store.get().project.workflowNodes.map((node) => node.id)).toEqual(['a', 'b']);
  editing.redoCanvasChange();
  expect(store.get().project.workflowNodes[2]).toMatchObject({ id: 'c', selectedOutputIndex: 1 });
});

test('undo brings a photo back to its place in the queue, whatever has come from elsewhere', async () => {
  const { store, editing, saving } = library.openCanvas();
  const photos = ['cup', 'vase', 'jug'];
  editing.commitGraphChange([makeNode('queue', 'imageQueue', { queueImagePaths: photos })]);
  // Removes 'cup' from the front, so that an undo which merely appended it would give the wrong
  // order.
  editing.patchCanvasNode('queue', { queueImagePaths: ['vase', 'jug'] });
  const { id } = (await saving.saveInfiniteCanvas())!;
  await saving.changeStoredProject(async () => {
    const { workflowNodes, ...project } = readStored(id);
    const moved = workflowNodes.map((node) => ({ ...node, x: 40 }));
    return library.database.saveCanvasProject('ann', { ...project, workflowNodes: moved });
  });
  editing.undoCanvasChange();
  expect(store.get().project.workflowNodes).toMatchObject([{ x: 40, queueImagePaths: photos }]);
});

test('what has come from elsewhere never gets into the project that the user has gone on to', async () => {
  const { store, saving, projects, id } = await openSavedCanvas();
  await saving.changeStoredProject(async () => {
    // The user moves on while the change is still under way, so its result belongs to a project
    // that is no longer open.
    projects.newInfiniteCanvasProject();
    return readStored(id);
  });
  expect(store.get()).toMatchObject({ dirty: false, project: { draft: true, workflowNodes: [] } });
  // Here the other project was open from the start, and the result must be ignored just the same.
  await saving.changeStoredProject(async () => readStored(id));
  expect(store.get()).toMatchObject({ dirty: false, project: { draft: true, workflowNodes: [] } });
});

test('a deletion that a full disk refused can be undone, whatever comes from elsewhere then', async () => {
  const { store, editing, saving, id } = await openSavedCanvas();
  editing.commitGraphChange([note('a')]);
  // Refuses each write until `mockRestore`, so the save gives null and the deletion of 'b' stays
  // unsaved.
  const write = vi.spyOn(library.database, 'persistSnapshot').mockRejectedValue(new Error('磁盘已满。'));
  expect(await saving.saveInfiniteCanvas()).toBeNull();
  write.mockRestore();
  editing.undoCanvasChange();
  const { workflowNodes, ...project } = readStored(id);
  await library.database.saveCanvasProject('ann', { ...project, workflowNodes: [...workflowNodes, note('c')] });
  await saving.saveInfiniteCanvas();
  // 'b' must survive: had the canvas taken the refused deletion as stored, the merge could mistake
  // the state after the undo for one in which nothing changed, or 'b' for a node from elsewhere.
  expect(readStored(id).workflowNodes.map((node) => node.id)).toEqual(['a', 'b', 'c']);
  expect(store.get().dirty).toBe(false);
});

test('a change that the main process makes for the canvas leaves unsaved edits alone', async () => {
  const { store, editing, saving, id } = await openSavedCanvas();
  editing.patchCanvasNode('b', { note: '未保存' });
  await saving.changeStoredProject(async () => {
    const { workflowNodes, ...project } = readStored(id);
    const changed = workflowNodes.map((node) => (node.id === 'a' ? { ...node, resultPath: '/kept.png' } : node));
    return library.database.saveCanvasProject('ann', { ...project, workflowNodes: changed });
  });
  const both = [{ resultPath: '/kept.png' }, { note: '未保存' }];
  // The canvas takes over revision 2 with the new result but stays dirty, because the text of 'b'
  // has not been stored yet. The save that follows makes it revision 3.
  expect(store.get()).toMatchObject({ dirty: true, project: { graphRevision: 2, workflowNodes: both } });
  expect(await saving.saveInfiniteCanvas()).toMatchObject({ graphRevision: 3, workflowNodes: both });
});

test('the open project is stored anew when it was deleted elsewhere', async () => {
  const { editing, saving, id } = await openSavedCanvas();
  await library.database.deleteCanvasProject('ann', id);
  editing.patchCanvasNode('a', { note: '还在' });
  const stored = await saving.saveInfiniteCanvas();
  // The old id is not revived: the whole canvas, including the unedited 'b', is stored under a new
  // one, and the app's active project follows it.
  expect(stored?.id).not.toBe(id);
  expect(stored?.workflowNodes).toMatchObject([{ note: '还在' }, { id: 'b' }]);
  expect(library.app).toEqual(expect.objectContaining({ activeProjectId: stored!.id, isDirty: false }));
});

test('a canvas that is closed with unsaved edits shows them when it is opened again at once', async () => {
  const { editing, close } = await openSavedCanvas();
  editing.patchCanvasNode('a', { note: '最后' });
  // Not awaited: the closing save is still running when the next canvas opens, which must
  // nevertheless end up showing the edit.
  close();
  const { store } = library.openCanvas();
  await vi.waitFor(() => expect(store.get().project.workflowNodes).toMatchObject([{ note: '最后' }, {}]));
  expect(library.app.isDirty).toBe(false);
});

test('edits that can’t be saved when the canvas closes are kept until the user has decided', async () => {
  const { editing, close, id } = await openSavedCanvas();
  editing.patchCanvasNode('a', { note: '最后' });
  // Fails a single call, so the closing save is refused and the next attempt goes through.
  vi.spyOn(library.requests, 'saveCanvasProject').mockRejectedValueOnce(new Error('磁盘已满。'));
  close();
  await vi.waitFor(() => expect(library.app.question).toMatchObject({ message: '磁盘已满。' }));
  // The edits exist in memory alone at this point, so the app must go on counting as dirty
  // although the canvas is closed.
  expect(library.app.isDirty).toBe(true);
  void library.app.question!.onCancel!(); // also when the question is only closed
  await vi.waitFor(() => expect(library.app.isDirty).toBe(false));
  expect(readStored(id).workflowNodes[0]).toMatchObject({ note: '最后' });
});

test('edits that are saved late, after their canvas was closed, leave those that were made since', async () => {
  const { editing, close, id } = await openSavedCanvas();
  editing.patchCanvasNode('a', { note: '最后' });
  // Unlike a single refusal, this lasts while the next canvas opens, so that one loads the project
  // without the edit of 'a'.
  const write = vi.spyOn(library.database, 'persistSnapshot').mockRejectedValue(new Error('磁盘已满。'));
  close();
  const next = library.openCanvas();
  await vi.waitFor(() => expect(next.store.get()).toMatchObject({ busy: false, project: { id } }));
  write.mockRestore();
  // Stored as revision 2, while the closed canvas still holds its edit based on revision 1.
  next.editing.patchCanvasNode('b', { note: '之后' });
  expect(await next.saving.saveInfiniteCanvas()).not.toBeNull();
  // Starts the late save of the closed canvas. It must merge with revision 2 instead of
  // overwriting it, which gives revision 3 with both texts.
  void library.app.question!.onCancel!();
  await vi.waitFor(() => expect(readStored(id).graphRevision).toBe(3));
  expect(readStored(id).workflowNodes).toMatchObject([{ note: '最后' }, { note: '之后' }]);
});

test('a new project that was emptied again is not stored when the canvas closes', () => {
  const { editing, close } = library.openCanvas();
  editing.commitGraphChange([note('a')]);
  editing.commitGraphChange([]);
  // Adding and removing a note leaves the project dirty although it is empty, so the dirty mark
  // alone can't decide whether closing stores it.
  expect(library.app.isDirty).toBe(true);
  close();
  expect(library.app.isDirty).toBe(false);
  expect(library.database.listCanvasProjects('ann')).toEqual([]);
});

test('unsaved edits are saved before the user leaves the app, and keep the user when that fails', async () => {
  const { editing, id } = await openSavedCanvas();
  editing.patchCanvasNode('a', { note: '退出前' });
  const { saveCanvasProject } = library.requests;
  library.requests.saveCanvasProject = () => Promise.reject(new Error('磁盘已满。'));
  // The canvas isn't passed in; it has to be among the open screens by itself. The rejection is
  // what lets a caller stop the user from leaving.
  await expect(saveOpenScreens()).rejects.toThrow('无限画布保存失败');
  library.requests.saveCanvasProject = saveCanvasProject;
  // The failed attempt must have kept the edit, so trying again stores it.
  await saveOpenScreens();
  expect(readStored(id).workflowNodes[0]).toMatchObject({ note: '退出前' });
});

test('a text counts as typed until the user leaves it or pauses for long', async () => {
  // Set before the canvas opens, so that timers it starts are fake too.
  vi.useFakeTimers();
  const { store, saving, id } = await openSavedCanvas();
  const readTyped = () => readStored(id).workflowSettings.typedNodeId;
  store.set({ runnerState: { projectId: id, intent: 'running' } as CanvasRunnerState });
  const type = async (nodeId: string): Promise<void> => {
    saving.noteTyping(nodeId, true);
    await vi.advanceTimersByTimeAsync(20_000);
  };
  // The calls fall at 0, 20 and 40 seconds, and the check at 60. 'b' is still typed then, 40
  // seconds after it was first noted, because the second note renewed its time.
  await type('a');
  await type('b');
  await type('b');
  expect(readTyped()).toBe('b');
  // Now 30 seconds have passed since the last note, which counts as a long pause.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(readTyped()).toBeUndefined();
  await type('a');
  saving.noteTyping('a', false);
  // Lets pending promises finish without a real pause, so it is leaving the text that clears the
  // mark.
  await vi.advanceTimersByTimeAsync(0);
  expect(readTyped()).toBeUndefined();
});

test('edits save themselves after a pause, and again after a failure, but never while a run starts', async () => {
  vi.useFakeTimers();
  const { store, editing, guards } = library.openCanvas({ autoSaveDelay: 1000 });
  const saves = vi.spyOn(library.requests, 'saveCanvasProject').mockRejectedValueOnce(new Error('磁盘已满。'));
  editing.commitGraphChange([note('a')]);
  // A delay of 1000 is configured, yet 4 seconds after an edit nothing may be saved. The second
  // edit starts the wait afresh: there is still no save at 8 seconds, and the first comes by 9, at
  // most 5 seconds after that edit.
  await vi.advanceTimersByTimeAsync(4000);
  editing.patchCanvasNode('a', { note: '1' });
  await vi.advanceTimersByTimeAsync(4000);
  expect(saves).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1000);
  expect(store.get()).toMatchObject({ dirty: true, saveStatus: 'failed', statusMessage: '磁盘已满。' });
  // The failed save would be tried again by now, but the call count must stay at 1 for as long as
  // the transition lasts.
  guards.beginRunTransition();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(saves).toHaveBeenCalledTimes(1);
  // Nothing is edited after this, so the save that follows shows that the retry was put off, not
  // dropped.
  guards.endRunTransition();
  await vi.advanceTimersByTimeAsync(5000);
  expect(store.get()).toMatchObject({ dirty: false, saveStatus: 'saved' });
});
