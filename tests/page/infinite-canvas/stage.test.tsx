/*
 * Drives the canvas stage in a browser with pointer, wheel, keyboard and drop events, and checks
 * what the workspace holds afterwards. openStage puts nodes and edges into a new workspace and
 * draws the stage from the window's corner, so that at zoom 1 without panning a place in the
 * project is also a place on the screen. Tests act on the drawn cards and read places, edges,
 * selection and undo steps back from the store. openCrowd does the same with ninety cards at a
 * tenth of their size. The variable stop hands the teardown of the open workspace to afterEach.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { page, userEvent } from 'vitest/browser';
import { createCanvasWorkspace } from '../../../renderer/infinite-canvas/createCanvasWorkspace.ts';
import { CanvasStage } from '../../../renderer/infinite-canvas/stage/CanvasStage.tsx';
import { CanvasReference } from '../../../renderer/infinite-canvas/useCanvas.ts';
import { keepFocus } from '../../../renderer/ui/keepFocus.ts';
import type { WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';
import { createCanvasProps } from '../../doubles/createCanvasProps.ts';
import { createScriptedBridge } from '../../doubles/createScriptedBridge.ts';
import { createQueueItem } from '../../unit/main/library/canvasRecords.ts';
import { makeEdge, makeNode } from '../../unit/renderer/infinite-canvas/graph.ts';

beforeEach(() => {
  // Whatever an earlier test left in the storage must not shape the next stage.
  localStorage.clear();
  vi.stubGlobal('lensmora', createScriptedBridge().api);
  // Every drag writes its diagnosis there.
  for (const method of ['debug', 'warn'] as const) vi.spyOn(console, method).mockReturnValue();
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * Does nothing until openStage replaces it, so afterEach can call it even if a test fails before
 * that.
 */
let stop = (): void => undefined;
afterEach(() => stop());

/** The stage at the window's corner, showing the world as it is. */
async function openStage(nodes: WorkflowNode[], edges: WorkflowEdge[] = [], zoom = 1) {
  // The empty list leaves no stored canvas that could be opened in place of the nodes set below.
  const { api } = createScriptedBridge({ listCanvasProjects: async () => [] });
  const canvas = createCanvasWorkspace(api, createCanvasProps());
  // Filled before the workspace starts and the stage is drawn, so that both find the nodes and a
  // view that counts as set up.
  canvas.store.set(({ project }) => ({
    project: { ...project, workflowNodes: nodes, workflowEdges: edges },
    viewport: { panX: 0, panY: 0, zoom },
    viewInitialized: true,
  }));
  const stopCanvas = canvas.start();
  stop = () => {
    canvas.store.set({ dirty: false }); // nothing to save
    stopCanvas();
  };
  await render(
    <CanvasReference value={canvas}>
      <div style={{ position: 'fixed', inset: 0 }}>
        <CanvasStage />
      </div>
    </CanvasReference>,
  );
  const { store } = canvas;
  // Places are compared as text: a node 'a' at 100, 100 reads 'a 100,100'.
  const readPlaces = () => store.get().project.workflowNodes.map(({ id, x, y }) => `${id} ${x},${y}`);
  const readEdges = () => store.get().project.workflowEdges.map((edge) => `${edge.fromNodeId}>${edge.toNodeId}`);
  const findCard = (title: string) => page.getByRole('article', { name: title, exact: true });
  const findPort = (name: string) => page.getByRole('button', { name, exact: true });
  // After this wait the tests may take elements directly, without polling for each card.
  for (const { title } of nodes) await expect.element(findCard(title)).toBeVisible();
  return { ...canvas, readPlaces, readEdges, findCard, findPort };
}

/** Presses on the element, moves by the steps and lets go. */
function drag(element: Element, steps: [x: number, y: number][], init: PointerEventInit = {}): void {
  // Measured once, before the press. The steps are therefore distances from the place of the
  // press, even when the element moves along with the pointer.
  const { left, top } = element.getBoundingClientRect();
  const send = (type: string, [x, y]: [number, number]): boolean =>
    element.dispatchEvent(
      new PointerEvent(type, {
        bubbles: true,
        cancelable: true,
        pointerId: 1,
        clientX: left + 60 + x,
        clientY: top + 5 + y,
        ...init,
      }),
    );
  send('pointerdown', [0, 0]);
  for (const step of steps) send('pointermove', step);
  // Without steps the pointer is released where it was pressed, which makes the drag a plain
  // click.
  send('pointerup', steps.at(-1) ?? [0, 0]);
}

const notes = (...places: [string, number, number][]): WorkflowNode[] =>
  places.map(([id, x, y]) => makeNode(id, 'note', { x, y, width: 200 }));

test('selected nodes move together on the grid of the grabbed one, as one step back', async () => {
  const { store, editing, findCard, readPlaces } = await openStage(
    notes(['a', 100, 100], ['b', 403, 100], ['c', 100, 400]),
  );
  const card = findCard('a').element();
  // One pixel is too little for a move: the card is selected, but there is no undo step and
  // nothing to save.
  drag(card, [[1, 1]]);
  expect(store.get()).toMatchObject({ undoStack: [], dirty: false, selectedNodeIds: ['a'] });
  // A press with the key and without a move adds b to the selection.
  drag(findCard('b').element(), [], { ctrlKey: true });
  // Card a would come to 151, 101 and goes to 152, 104, the nearest multiples of eight. Card b
  // takes the same 52 and 4, from 403, 100 to 455, 104, and so stays 303 to the right of a, though
  // off the grid itself.
  drag(card, [[2, 2], [3, 1], [51, 1]]); // prettier-ignore
  expect(readPlaces()).toEqual(['a 152,104', 'b 455,104', 'c 100,400']);
  // Three pointer moves and two cards are undone together, and no step is left over.
  editing.undoCanvasChange();
  expect(readPlaces()).toEqual(['a 100,100', 'b 403,100', 'c 100,400']);
  expect(store.get().undoStack).toEqual([]);
});

test.each([1, 0.1])(
  'with the key a card joins or leaves the selection, and moves as it lay before (%s)',
  async (zoom) => {
    // Three cards at full size, ninety when seen from afar, in rows of ten.
    const places: [string, number, number][] = Array.from({ length: zoom < 1 ? 90 : 3 }, (_, index) => [
      `n${index}`,
      (index % 10) * 250,
      Math.floor(index / 10) * 200,
    ]);
    const { store, findCard } = await openStage(notes(...places), [], zoom);
    // Compares with the places at the start, so a card that was moved once stays in this list.
    const readMoved = () =>
      store.get().project.workflowNodes.flatMap(({ id, x }, index) => (x === places[index]![1] ? [] : [id]));
    store.set({ selectedNodeIds: ['n0', 'n1'], selectedNodeId: 'n1' });
    await expect.element(findCard('n0').first()).toBeInTheDocument();
    // The distance shrinks with the zoom, 80 pixels at 1 and 8 at 0.1, so that the cards move
    // equally far in the project. A card seen from afar may be in the document more than once; the
    // last one is grabbed.
    const dragWithKey = (id: string): void =>
      drag(findCard(id).elements().at(-1)!, [[80 * zoom, 0]], { ctrlKey: true });
    // n2 isn't selected when it is grabbed, so it moves alone and joins the others afterwards.
    dragWithKey('n2');
    expect([readMoved(), store.get().selectedNodeIds]).toEqual([['n2'], ['n0', 'n1', 'n2']]);
    // n0 is still selected when it is grabbed, so all three move, and only then does it leave the
    // selection.
    dragWithKey('n0');
    expect([readMoved(), store.get().selectedNodeIds]).toEqual([
      ['n0', 'n1', 'n2'],
      ['n1', 'n2'],
    ]);
  },
);

test('a card that was deleted in the hand has left it when it comes back', async () => {
  const { stage, editing, findCard, readPlaces } = await openStage(notes(['a', 100, 100]));
  const send = (target: EventTarget, type: string, clientX: number): boolean =>
    target.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerId: 1, clientX, clientY: 105 }));
  const card = findCard('a').element();
  send(card, 'pointerdown', 160);
  send(card, 'pointermove', 200);
  stage.deleteCanvasNodes(['a']);
  await expect.element(findCard('a')).not.toBeInTheDocument();
  // The card is no longer in the document, so the release has to arrive at the document itself.
  send(document, 'pointerup', 200);
  // Takes back the deletion but not the drag before it. From 100, 100 and a move of 40 to the
  // right, the card had come to 144, 104 on the grid of eight.
  editing.undoCanvasChange();
  await expect.element(findCard('a')).toBeVisible();
  // A move without a new press: if the old drag were still alive, the returned card would follow
  // the pointer.
  send(findCard('a').element(), 'pointermove', 300);
  expect(readPlaces()).toEqual(['a 144,104']);
});

/** More cards than can be read at once, in rows of ten; the first leads to the second and to the last. */
async function openCrowd() {
  // On the screen everything is a tenth of this: n0 lies at 20, 20 and the next card 60 pixels
  // further on.
  const nodes = Array.from({ length: 90 }, (_, index) =>
    makeNode(`n${index}`, 'productShot', { x: 200 + (index % 10) * 600, y: 200 + Math.floor(index / 10) * 600 }),
  );
  const edges = ['n0.image > n1.sourceImage', 'n0.image > n89.sourceImage'].map((ends) => makeEdge(ends));
  const canvas = await openStage(nodes, edges, 0.1);
  // Elements may remain in the document while they are hidden. The computed visibility also takes
  // in what an element inherits from its parents.
  const findSeen = (selector: string) =>
    [...document.querySelectorAll(selector)].filter((element) => getComputedStyle(element).visibility === 'visible');
  return { ...canvas, findSeen };
}

test('seen from afar, cards in the hand and all that belongs to them lie where the project says', async () => {
  const { store, editing, findSeen } = await openCrowd();
  const findCard = () => findSeen('article[aria-label=n0]')[0]!;
  // Uses card, which is declared further down, so it must not be called before that line has run.
  const send = (type: string, x: number, y: number): void =>
    void card.dispatchEvent(
      new PointerEvent(type, { bubbles: true, cancelable: true, pointerId: 1, clientX: 40 + x, clientY: 40 + y }),
    );
  const readPlaces = () =>
    ['n0', 'n1', 'n2'].map((id) => {
      // Each card may be visible just once. Were it drawn both in its old place and in the hand,
      // others would not be empty.
      const [seen, ...others] = findSeen(`article[aria-label=${id}]`).map((article) => article.getBoundingClientRect());
      expect(others).toEqual([]);
      return seen && [seen.x, seen.y].map(Math.round);
    });
  /** The right end of all lines and their left one. */
  const readLines = () => {
    const boxes = findSeen('svg[class*=layer] path[class*=line]').map((line) => line.getBoundingClientRect());
    return [Math.min(...boxes.map(({ left }) => left)), Math.max(...boxes.map(({ right }) => right))].map(Math.round);
  };
  const [start, end] = readLines() as [number, number];
  const below = findCard();
  store.set({ selectedNodeIds: ['n0', 'n1'] });
  // The selection replaces the visible element of the card. The press has to wait for the new one,
  // since the old one is no longer what the user sees.
  await expect.poll(findCard).not.toBe(below);
  const card = findCard();
  send('pointerdown', 0, 0);
  for (const step of [10, 20, 40]) send('pointermove', step, step);
  // The two selected cards are 40 pixels further right and down, from 20, 20 and 80, 20; n2 isn't
  // selected and stays.
  const carried = [[60, 60], [120, 60], [140, 20]]; // prettier-ignore
  await expect.poll(readPlaces).toEqual(carried);
  // The left end hangs on n0 and follows it by 40. The right end belongs to n89, which nobody
  // moves.
  expect(readLines()).toEqual([start + 40, end]);
  // What is done to them meanwhile is seen at once.
  editing.undoCanvasChange();
  await expect.poll(readPlaces).toEqual([[20, 20], [80, 20], [140, 20]]); // prettier-ignore
  send('pointermove', 40, 40);
  send('pointerup', 40, 40);
  // The drag has survived the undo and still counts from the press, so the same 40 pixels lead to
  // the same places.
  await expect.poll(readPlaces).toEqual(carried);
  expect(readLines()).toEqual([start + 40, end]);
});

test('seen from afar, an edge is chosen and offers its menu as well', async () => {
  const { store, findSeen } = await openCrowd();
  const { x, y, width, height } = findSeen('svg[aria-label=工作流连线] path')[0]!.getBoundingClientRect();
  const stage = page.getByRole('region', { name: '画布' });
  // The middle of the box lies on the long line to n89, far from the short one to n1. The stage
  // begins at the window's corner, so window coordinates serve as positions in it.
  const position = { x: x + width / 2, y: y + height / 2 };
  const readChoice = () => [store.get().selectedEdgeId, store.get().edgeMenu?.edgeId];
  await stage.click({ position });
  expect(readChoice()).toEqual(['n0.image > n89.sourceImage', undefined]);
  // Forty pixels below, the click meets no line and clears the choice.
  await stage.click({ position: { x: position.x, y: position.y + 40 } });
  expect(readChoice()).toEqual([null, undefined]);
  await stage.click({ position, button: 'right' });
  expect(readChoice()).toEqual(['n0.image > n89.sourceImage', 'n0.image > n89.sourceImage']);
});

test('the wheel zooms around the pointer within bounds, the empty stage is dragged, and a box selects', async () => {
  const { store, findCard } = await openStage(notes(['a', 100, 100], ['b', 400, 100], ['c', 100, 600]));
  // Events go to the stage itself and not to a card, as they would on an empty spot.
  const stage = findCard('a').element().closest('[class*=stage]')!;
  const turnWheel = (times: number, init: WheelEventInit): number => {
    const event = { clientX: 100, clientY: 100, bubbles: true, cancelable: true, ...init };
    for (let turn = 0; turn < times; turn += 1) stage.dispatchEvent(new WheelEvent('wheel', event));
    return store.get().viewport.zoom;
  };
  // A turn of 100 multiplies the zoom by 1.1. Fifty turns of 2 add up to the same 100 and give 1.1
  // times 1.1, which is 1.21.
  expect(turnWheel(1, { deltaY: -100 })).toBeCloseTo(1.1);
  // A touch pad sends many small events for one movement, also sideways.
  expect(turnWheel(50, { deltaY: -2 })).toBeCloseTo(1.21);
  // The movement is mainly sideways here, 8 against 2, and leaves the zoom alone.
  expect(turnWheel(50, { deltaX: 8, deltaY: 2 })).toBeCloseTo(1.21);
  // Twenty more turns would lead to about 8, so 2.2 is the upper bound.
  expect(turnWheel(20, { deltaY: -100 })).toBe(2.2);
  // The corner of card a lay exactly under the pointer, so it has to be there still.
  expect(Math.abs(findCard('a').element().getBoundingClientRect().left - 100)).toBeLessThan(2);
  store.set({ viewport: { panX: 0, panY: 0, zoom: 1 } });

  // The box runs from 60, 5 to 310, 255 and takes in a, while b begins at 400. The next one
  // reaches to 410 and selects b as well, although it covers only ten pixels of it.
  drag(stage, [[250, 250]], { ctrlKey: true });
  expect(store.get()).toMatchObject({ selectedNodeIds: ['a'], marqueeRect: null });
  drag(stage, [[350, 250]], { ctrlKey: true });
  expect(store.get()).toMatchObject({ selectedNodeIds: ['a', 'b'], selectedNodeId: 'b' });
  // Without the key the same gesture moves the view by the distance of the drag.
  drag(stage, [[20, 30]]);
  expect(store.get().viewport).toEqual({ panX: 20, panY: 30, zoom: 1 });
});

test('no key scrolls the cards away, while fields keep those that move in them', async () => {
  const { findCard } = await openStage([makeNode('shot', 'productShot', { x: 100, y: 100 })]);
  const leftToBrowser: string[] = [];
  // Listens at the window, where a bubbling key event arrives last; by then it shows whether the
  // stage has prevented the browser's own reaction.
  const note = ({ key, defaultPrevented }: KeyboardEvent): void => {
    if (!defaultPrevented) leftToBrowser.push(key);
  };
  addEventListener('keydown', note);
  onTestFinished(() => removeEventListener('keydown', note));
  const press = async (element: Element): Promise<string[]> => {
    (element as HTMLElement).focus({ preventScroll: true });
    await userEvent.keyboard('{Home}{End}{PageDown}{ArrowDown}');
    // Returns the keys and empties the list, so that each element reports only its own.
    return leftToBrowser.splice(0);
  };
  const card = findCard('shot');
  // The text field keeps the keys that move its cursor, but not PageDown. The button below keeps
  // none, and the list of ratios keeps the arrow that changes its choice.
  expect(await press(card.getByRole('textbox').element())).toEqual(['Home', 'End', 'ArrowDown']);
  expect(await press(card.getByRole('button', { name: '运行' }).element())).toEqual([]);
  expect(await press(card.getByRole('combobox', { name: '比例' }).element())).toEqual(['ArrowDown']);
});

test('an output is connected with the inputs that take it, and never in a circle', async () => {
  const nodes = [
    makeNode('queue', 'imageQueue', { x: 30, y: 30 }),
    makeNode('other', 'imageQueue', { x: 30, y: 400 }),
    makeNode('film', 'video', { x: 400, y: 30 }),
    makeNode('shot', 'productShot', { x: 400, y: 450 }),
    makeNode('next', 'productShot', { x: 800, y: 200 }),
  ];
  const { store, findPort, readEdges } = await openStage(nodes, [makeEdge('shot.image > next.sourceImage')]);
  await findPort('queue 队列图片 image').click();
  await findPort('film 输入提示词 prompt').click();
  expect(store.get().statusMessage).toBe('端口类型不匹配。');
  await findPort('film 输入图片 image').click();
  expect(store.get().connectingPort).toBeNull();
  await findPort('other 队列图片 image').click();
  await findPort('film 输入图片 image').click();
  // The picture input of film holds one edge in the end, the one from 'other'; none from 'queue'
  // is left beside it.
  expect(readEdges()).toEqual(['shot>next', 'other>film']);
  // In the order of the nodes above, only film is marked, because its input is the one that
  // changed.
  expect(store.get().project.workflowNodes.map(({ stale }) => Boolean(stale))).toEqual([
    false,
    false,
    true,
    false,
    false,
  ]);

  await findPort('next 图片 image').click();
  // shot already leads to next, so an edge back from next to shot would close the circle.
  await findPort('shot 输入图片 image').click();
  expect(store.get().statusMessage).toBe('这条连线会形成循环，已阻止连接。');
  store.set({ selectedNodeIds: ['queue', 'other'] });
  // One click on the input connects both selected queues. The second round repeats it and must not
  // add the same edges again.
  for (const round of [1, 2]) {
    await findPort('shot 输入图片 image').click();
    expect([round, ...readEdges()]).toEqual([round, 'shot>next', 'other>film', 'queue>shot', 'other>shot']);
  }
  // Two steps back remove the edges from both queues and leave the earlier ones.
  await userEvent.keyboard('{Control>}zz{/Control}');
  expect(readEdges()).toEqual(['shot>next', 'other>film']);
});

test('keys copy, paste, nudge and delete what is selected, but not while something else has them', async () => {
  const nodes = [...notes(['a', 100, 100], ['b', 400, 100]), makeNode('shot', 'productShot', { x: 700, y: 100 })];
  const { store, stage, findCard, readPlaces } = await openStage(nodes);
  // Clicks near the top edge of the card, the same spot that drag uses for its press.
  await findCard('a').click({ position: { x: 60, y: 5 } });
  // Each paste lies 36 further right and down: 136, 136 and then 172, 172. The arrow moves only
  // the newest by 1 to the left, and with Shift by 10 down, which gives 171, 182.
  await userEvent.keyboard('{Control>}cvv{/Control}{ArrowLeft}{Shift>}{ArrowDown}{/Shift}');
  expect(
    readPlaces()
      .slice(3)
      .map((place) => place.split(' ')[1]),
  ).toEqual(['136,136', '171,182']);
  // The first undo brings back the deleted card, the second takes back the ten down. Each nudge is
  // thus a step of its own.
  await userEvent.keyboard('{Delete}{Control>}z{/Control}{Control>}z{/Control}');
  expect(readPlaces().at(-1)).toMatch(/171,172$/);

  stage.selectAllNodes();
  // All cards are selected, but the focus is in a text field, so Backspace belongs to the text and
  // the five cards stay.
  await findCard('shot').getByRole('textbox').fill('杯子');
  await userEvent.keyboard('{Backspace}');
  expect(store.get().project.workflowNodes).toHaveLength(5);
  stage.selectAllNodes();
  // The selection is still there while the board replaces the stage. Nothing has the focus after
  // the blur, and Delete must still not touch cards that nobody sees.
  store.set({ canvasViewMode: 'production' });
  await expect.element(findCard('a')).not.toBeInTheDocument();
  (document.activeElement as HTMLElement).blur();
  await userEvent.keyboard('{Delete}');
  expect(store.get().project.workflowNodes).toHaveLength(5);
});

test('a node that is added beside another is connected; one that cannot be is not offered', async () => {
  const { findCard, readEdges, readPlaces } = await openStage([makeNode('all', 'collection', { x: 500, y: 200 })]);
  await findCard('all').getByRole('button', { name: '在右侧添加节点' }).click();
  // A collection on the left has nothing that an image queue could take, so this side doesn't
  // offer one. On the other side the queue can feed the collection.
  await expect.element(page.getByRole('menuitem', { name: '图片队列' })).toBeDisabled();
  await findCard('all').getByRole('button', { name: '在左侧添加节点' }).click();
  await page.getByRole('menuitem', { name: '图片队列' }).click();
  expect(readEdges()).toHaveLength(1);
  expect(readPlaces()[1]).toMatch(/ 124,180$/);
  await findCard('all').getByRole('button', { name: '在左侧添加节点' }).click();
  await page.getByRole('menuitem', { name: '图片队列' }).click();
  // The place at 124, 180 is taken by the first queue, so the second goes into the same column,
  // 290 further down.
  expect(readPlaces()[2]).toMatch(/ 124,470$/);
});

test('cards are reached, chosen, moved and disconnected with the keyboard, and come into sight', async () => {
  const nodes = [makeNode('queue', 'imageQueue', { x: 100, y: 100 }), makeNode('film', 'video', { x: 450, y: -200 })];
  const { store, findCard, findPort, readEdges, readPlaces } = await openStage(nodes, [
    makeEdge('queue.image > film.sourceImage'),
  ]);
  const region = page.getByRole('region', { name: '画布' }).element() as HTMLElement;
  region.focus();
  // Tab reaches the first card, Enter selects it and the arrow moves it by one.
  await userEvent.keyboard('{Tab}{Enter}{ArrowRight}');
  expect(readPlaces()[0]).toBe('queue 101,100');
  // The buttons and ports of the first card also take the focus, so the number of Tabs isn't
  // fixed.
  while (!findCard('film').element().contains(document.activeElement)) await userEvent.keyboard('{Tab}');
  expect(findCard('film').element().getBoundingClientRect().top).toBeGreaterThan(0);
  // The film lay at -200, above the window. It must come into sight by moving the view; if the
  // browser scrolled the region instead, places on the screen would no longer fit the viewport.
  expect(region.scrollTop).toBe(0);
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  expect(store.get().selectedNodeIds).toEqual(['queue', 'film']);
  await findPort('film 输入图片 image').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '删除连线' }).click();
  expect(readEdges()).toEqual([]);
});

test('nodes that are added with the keyboard lie side by side', async () => {
  const { readPlaces } = await openStage([]);
  const region = page.getByRole('region', { name: '画布' }).element() as HTMLElement;
  for (const round of [1, 2]) {
    // The menu key acts on whatever has the focus, so the stage needs it back before each round.
    region.focus();
    await userEvent.keyboard('{ContextMenu}');
    await expect.element(page.getByRole('menuitem', { name: '图片队列' })).toHaveFocus();
    await userEvent.keyboard('{Enter}');
    expect(readPlaces()).toHaveLength(round);
  }
  // The second node is set 352 to the right of the first instead of on top of it.
  expect(readPlaces().map((place) => place.split(' ')[1])).toEqual(['80,70', '432,70']);
});

test('a name is changed by Enter and kept by Escape', async () => {
  // keepFocus starts working here, and what it returns ends it after the test.
  onTestFinished(keepFocus());
  const { store, findCard } = await openStage(notes(['旧名', 100, 100]));
  const readTitle = () => store.get().project.workflowNodes[0]?.title;
  await findCard('旧名').getByRole('button', { name: '重命名旧名' }).click();
  await userEvent.keyboard('不要{Escape}');
  expect(readTitle()).toBe('旧名');
  await findCard('旧名').getByRole('button', { name: '重命名旧名' }).click();
  await userEvent.keyboard(' 新名 {Enter}');
  await expect.element(findCard('新名').getByRole('button', { name: '重命名新名' })).toHaveFocus();
  // Only the accepted name counts as a step; the attempt that ended with Escape left none.
  expect(store.get().undoStack).toHaveLength(1);
});

test('a dropped picture goes to the innermost place that takes pictures, and only there', async () => {
  const { runs, findCard } = await openStage([makeNode('queue', 'imageQueue', { x: 100, y: 100 })]);
  const taken: string[] = [];
  // Both receivers are replaced by recorders in one list, so the list tells who got which picture
  // and in what order.
  vi.spyOn(runs, 'dropQueueNodeImages').mockImplementation(async (id, paths) => void taken.push(id, ...paths));
  vi.spyOn(runs, 'createQueueNodeFromImages').mockImplementation(async (paths) => void taken.push('stage', ...paths));
  const drop = (element: Element, text: string): void => {
    const dataTransfer = new DataTransfer();
    dataTransfer.setData('text/plain', text);
    // A browser sends dragover before a drop, and a target may mark itself then; the last check of
    // this test makes sure that no mark remains.
    for (const type of ['dragover', 'drop']) {
      element.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer }));
    }
  };
  const panel = findCard('queue').getByText('请点击上方“添加图片”').element();
  drop(panel, '/photos/cup.png');
  drop(panel, '只是文字');
  drop(panel.closest('[class*=stage]')!, '/photos/lamp.png');
  // The events bubble from the panel up to the stage, yet the first picture appears once, under
  // 'queue'. The dropped text isn't a file path and appears nowhere.
  expect(taken).toEqual(['queue', '/photos/cup.png', 'stage', '/photos/lamp.png']);
  expect(document.querySelector('[data-drop-target]')).toBeNull();
});

test('a typed text is one step back, and a template that replaces it another', async () => {
  const { store, editing, findCard } = await openStage([makeNode('shot', 'productShot', { x: 100, y: 100 })]);
  const field = findCard('shot').getByRole('textbox', { name: '提示词' });
  await field.click();
  await userEvent.keyboard('木桌上');
  await findCard('shot').getByText('模板', { exact: true }).click();
  await findCard('shot')
    .getByRole('button', { name: /^场景图/ })
    .click();
  // Three typed characters make one step and the template the other.
  expect(store.get().undoStack).toHaveLength(2);
  await field.click();
  // Undoing inside the field changes the text again and so adds a third step to the two.
  await userEvent.keyboard('{Control>}z{/Control}');
  await expect.element(field).toHaveValue('木桌上');
  // The first round brings back the text of the template, the second the typed one. It takes one
  // more undo to reach the empty field.
  for (let step = 0; step < 2; step += 1) editing.undoCanvasChange();
  await expect.element(field).toHaveValue('木桌上');
  editing.undoCanvasChange();
  await expect.element(field).toHaveValue('');

  await userEvent.keyboard('石');
  // Leaving the field ends the step. What is typed after coming back is a new one, so the undo
  // removes only the second character.
  (document.activeElement as HTMLElement).blur();
  await field.click();
  await userEvent.keyboard('{End}台');
  editing.undoCanvasChange();
  await expect.element(field).toHaveValue('石');
});

test('each letter is in the project at once, and known to whatever is pressed next', async () => {
  const { store, findCard } = await openStage([makeNode('shot', 'productShot', { x: 100, y: 100 })]);
  const onOpenPromptGenerator = vi.fn<(request: { currentPrompt: string }) => void>();
  // The stage reads its props from the store, so the recorder can be put in after the stage was
  // drawn.
  store.set(({ props }) => ({ props: { ...props, onOpenPromptGenerator } }));
  const readPrompt = () => store.get().project.workflowNodes[0]!.prompt;
  const card = findCard('shot');
  const field = card.getByRole('textbox', { name: '提示词' });
  await field.click();
  await userEvent.keyboard('cup');
  // Read without waiting: the letters have to be in the project as soon as the keys are done.
  expect(readPrompt()).toBe('cup');
  // Back over the templates to the assistant.
  await userEvent.keyboard('{Shift>}{Tab}{Tab}{/Shift}{Enter}');
  expect(onOpenPromptGenerator).toHaveBeenLastCalledWith(expect.objectContaining({ currentPrompt: 'cup' }));

  await field.click();
  // Four new lines must make the card taller, which shows that the field grows with its text.
  const { height } = card.element().getBoundingClientRect();
  await userEvent.keyboard('{Enter}{Enter}{Enter}{Enter}');
  expect(card.element().getBoundingClientRect().height).toBeGreaterThan(height);
  // A letter that is refused doesn't pretend to be there.
  store.set({ runTransitionActive: true });
  // The project takes no change in this state, so the field must go on showing the project's text
  // without the x.
  await userEvent.keyboard('x');
  expect([readPrompt(), (field.element() as HTMLTextAreaElement).value]).toEqual(['cup\n\n\n\n', 'cup\n\n\n\n']);
});

test('the menu of a node offers to restore the output that is chosen now', async () => {
  const { editing, findCard } = await openStage([
    makeNode('shot', 'result', {
      x: 100,
      y: 100,
      resultPath: '/a.png',
      resultPaths: ['/a.png', '/b.png'],
      selectedOutputIndex: 0,
      manualOverrides: [{ outputIndex: 1, imagePath: '/retouched.png', enabled: true }] as never,
    }),
  ]);
  const openMenu = () => findCard('shot').click({ button: 'right', position: { x: 60, y: 5 } });
  const restore = page.getByRole('menuitem', { name: '恢复生成结果' });
  await openMenu();
  // Waits for another entry first. query doesn't wait, and before the menu is open it would find
  // nothing in any case.
  await expect.element(page.getByRole('menuitem', { name: '修图' })).toBeVisible();
  expect(restore.query()).toBeNull();
  await userEvent.keyboard('{Escape}');
  // Only the second output has a replaced picture, so the entry appears once that one is chosen.
  editing.patchCanvasNode('shot', { selectedOutputIndex: 1 });
  await openMenu();
  await expect.element(restore).toBeVisible();
});

test('the menu of a card is about that card alone, unless the user has chosen others with it', async () => {
  const { store, stage, templates, findCard, readPlaces } = await openStage(notes(['note', 900, 100]));
  templates.applyCanvasTemplate('quick-5', { x: 300, y: 300 });
  const { length } = readPlaces();
  const deleteCard = async (): Promise<void> => {
    await findCard('note').click({ button: 'right', position: { x: 60, y: 5 } });
    await page.getByRole('menuitem', { name: '删除' }).click();
  };
  // Applying the template has selected its nodes without the user picking them. Opening the menu
  // on one of them must narrow the selection to that node.
  const [queue] = store.get().selectedNodeIds;
  stage.openNodeContextMenu(new MouseEvent('contextmenu') as never, { id: queue! });
  expect(store.get().selectedNodeIds).toEqual([queue]);
  stage.selectNodes(['note', queue!]);
  await deleteCard();
  // This time both were selected on purpose, so deleting from the menu of the note removes the
  // queue too.
  expect(readPlaces()).toHaveLength(length - 2);
});

test('a double click on the run button runs the node once, and a dragged result leaves the keys to the canvas', async () => {
  const node = makeNode('shot', 'productShot', { x: 100, y: 100, resultPath: '/a.png' });
  const { runs, editing, findCard, readPlaces } = await openStage([node]);
  const run = vi.spyOn(runs, 'runCanvasNode').mockResolvedValue();
  // A double click presses the button twice, and one run has to come of it.
  await findCard('shot').getByRole('button', { name: '运行' }).dblClick();
  expect(run).toHaveBeenCalledOnce();

  // Gives the canvas a step that the undo below can take back.
  editing.patchCanvasNode('shot', { x: 300 });
  const preview = findCard('shot').getByTitle('预览第 1 张').element() as HTMLElement;
  preview.focus();
  // Sent from inside the focused preview. If the preview kept the keys after the drag, the undo
  // wouldn't reach the canvas and the card would stay at 300.
  preview.firstElementChild!.dispatchEvent(new DragEvent('dragend', { bubbles: true }));
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(readPlaces()).toEqual(['shot 100,100']);
});

test('the run button names the photo that it works on while the canvas shows another product', async () => {
  const { store, findCard } = await openStage(
    [
      makeNode('queue', 'imageQueue', {
        queueImagePaths: ['/queue/cup.png', '/queue/jug.png'],
        selectedQueueImagePaths: ['/queue/jug.png'],
      }),
      makeNode('shot', 'imageToImage', { x: 400 }),
    ],
    [makeEdge('queue.image > shot.sourceImage')],
  );
  // The queue items have to carry the id of the open project.
  const { id } = store.get().project;
  const queueItems = ['cup', 'jug'].map((name) =>
    createQueueItem(id, name, { activeRunId: name, displayName: `My ${name}.png` }),
  );
  const button = findCard('shot').getByRole('button', { name: '运行' });
  store.set({ queueItems, selectedQueueItemId: 'cup', isLeftOutShown: true });
  // The queue node has only the jug selected while the canvas shows the cup, so the button adds
  // the display name of the jug.
  await expect.element(button).toHaveTextContent(/^运行只做 My jug\.png$/);
  // Now the shown product is the one the node works on, and the button needs no name.
  store.set({ selectedQueueItemId: 'jug' });
  await expect.element(button).toHaveTextContent(/^运行$/);
});
