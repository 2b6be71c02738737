// What 500 nodes cost on the infinite canvas, beside an empty one.
import type { CDPSession, Page } from 'playwright';
import { createInfiniteCanvasTemplate } from '../../shared/infiniteCanvas/createInfiniteCanvasTemplate.ts';
import type { CanvasProjectSaveRequest } from '../../shared/records/canvas.ts';
import { signUp } from '../../tests/doubles/studioSteps.ts';
import type { Measurement } from './compareTimes.ts';
import { inStudio } from './inStudio.ts';

/**
 * Three sweeps of 30 steps in `measurePan` and `measureDrag`, and nine grips of ten in
 * `measureJourney`.
 */
const steps = 90;

interface Hand {
  page: Page;
  /**
   * A session with the browser itself rather than the page, as process times are asked of the
   * browser.
   */
  browser: CDPSession;
}

/**
 * The order matters. Panning the empty project gives the reference for each `compare`, the 7-node
 * save gives the one for the large save, and undoing needs the drag right before it. Zooming goes
 * inwards from many cards to 60 and later to 20.
 */
export const measure = (): Promise<Measurement[]> =>
  inStudio(async ({ start }) => {
    const { page } = await start();
    await signUp(page);
    await page.getByRole('button', { name: '无限画布', exact: true }).waitFor();
    // The last argument is the number of copies: none, one small template with 7 nodes, and 38 of
    // 13 nodes, which makes 494. `openProject` waits for just these counts.
    await page.evaluate(saveProjects, [createProject('空', 0), createProject('小', 1), createProject('大', 38)]);
    await page.getByRole('button', { name: '无限画布', exact: true }).click();
    await page.getByRole('tab', { name: '无限画布', exact: true }).click();
    const hand = { page, browser: await page.context().browser()!.newBrowserCDPSession() };

    await openProject(page, '空', 0);
    const empty = await measurePan(hand);
    const compare = (name: string, taken: number): Measurement => ({
      name,
      ratio: taken / empty,
      note: `${taken.toFixed(1)} ms of processor time a frame against ${empty.toFixed(1)} ms for panning an empty canvas`,
    });

    await openProject(page, '小', 7);
    const smallSave = await measureSave(page);

    await openProject(page, '大', 494);
    const results = [compare('Panning with 500 nodes in view', await measurePan(hand))];
    await zoomIn(page, 60);
    results.push(compare('Panning with some 60 readable cards', await measurePan(hand)));
    const field = page.locator('article textarea').nth(20);
    await field.click();
    results.push(compare('Typing a character', await measureFrames(hand, () => page.keyboard.type('a'))));
    await page.keyboard.press('Escape');
    results.push(compare('Dragging a readable card', await measureDrag(hand, await findGrip(page))));
    results.push(compare('Dragging 150 selected nodes', await measureDrag(hand, await selectCards(page))));
    results.push(compare('Undoing that', await measureUndo(hand)));
    await zoomIn(page, 20);
    results.push(compare('Panning on, past large cards not seen before', await measureJourney(hand, 60)));
    results.push(compare('Panning back past the same cards', await measureJourney(hand, -60)));
    const largeSave = await measureSave(page);
    results.push({
      name: 'Saving 500 nodes after an edit',
      ratio: largeSave / smallSave,
      note: `${largeSave.toFixed(0)} ms against ${smallSave.toFixed(0)} ms for 7`,
    });
    return results;
  });

/** As many times the template for marketing pictures as needed, of 13 nodes each. */
function createProject(title: string, copies: number): CanvasProjectSaveRequest {
  const parts = Array.from({ length: copies }, (_, index) => {
    const { nodes, edges } = createInfiniteCanvasTemplate(copies > 1 ? 'marketing-11' : 'quick-5');
    // Lays the copies out in rows of six so that they don't cover each other. Copy 8 gets column 2
    // and row 1, a shift of 5300 to the right and 1600 down.
    const [column, row] = [index % 6, Math.floor(index / 6)];
    return { nodes: nodes.map((node) => ({ ...node, x: node.x + column * 2650, y: node.y + row * 1600 })), edges };
  });
  return {
    canvasKind: 'infinite',
    title,
    width: 1080,
    height: 1350,
    background: '#fffaf3',
    nodes: [],
    workflowNodes: parts.flatMap(({ nodes }) => nodes),
    workflowEdges: parts.flatMap(({ edges }) => edges),
  } as unknown as CanvasProjectSaveRequest;
}

async function saveProjects(projects: CanvasProjectSaveRequest[]): Promise<void> {
  // One after the other, in the order of the list.
  for (const project of projects) await window.lensmora.saveCanvasProject(project);
}

async function openProject(page: Page, title: string, nodeCount: number): Promise<void> {
  await page.getByText('项目', { exact: true }).click();
  await page
    .getByRole('button', { name: new RegExp(`^${title}`) })
    .first()
    .click();
  // The node count shows that the wanted project is open, not the one before.
  await page.getByText(`${nodeCount} 节点`).waitFor();
  await waitForRest(page);
}

/** Until nothing on the page has changed for some frames. */
const waitForRest = (page: Page): Promise<void> =>
  page.evaluate(async () => {
    // Counts frames in a row without a change; a mutation sets it back to 0, and 12 end the wait.
    // Changes within a text node alone are not observed.
    let quietFrames = 0;
    const observer = new MutationObserver(() => (quietFrames = 0));
    observer.observe(document.body, { subtree: true, childList: true, attributes: true });
    for (; quietFrames < 12; quietFrames += 1) await new Promise(requestAnimationFrame);
    observer.disconnect();
  });

async function readPageTime({ browser }: Hand): Promise<number> {
  const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
  // `cpuTime` is a running total in seconds for each process, so only the difference of two
  // readings, here in milliseconds, means anything.
  return processInfo.reduce((sum, { type, cpuTime }) => (type === 'renderer' ? sum + cpuTime * 1000 : sum), 0);
}

/**
 * Answers processor time per step, not elapsed time. Waiting for rest before the second reading
 * counts work that the steps left for later: 450 ms more after 90 steps gives 5 ms.
 */
async function measureFrames(hand: Hand, step: (index: number) => Promise<void>, count = steps): Promise<number> {
  const start = await readPageTime(hand);
  for (let index = 0; index < count; index += 1) await step(index);
  await waitForRest(hand.page);
  return ((await readPageTime(hand)) - start) / count;
}

async function measurePan(hand: Hand): Promise<number> {
  const { page } = hand;
  const { x, y } = await findGround(page);
  await page.mouse.move(x, y);
  await page.mouse.down({ button: 'middle' });
  // The pointer moves up to 232 and 116 pixels away at index 29, then jumps back to the start at
  // index 30, so the same region stays in view.
  const time = await measureFrames(hand, (index) => page.mouse.move(x + (index % 30) * 8, y + (index % 30) * 4));
  await page.mouse.move(x, y);
  await page.mouse.up({ button: 'middle' });
  return time;
}

/** On and on in one direction, the hand taking hold of the ground again and again. */
async function measureJourney(hand: Hand, stride: number): Promise<number> {
  const { page } = hand;
  const reach = 10;
  const { x, y } = await findGround(page);
  // Each grip of ten steps drags the ground 600 pixels at a stride of 60, so 90 steps cover 5400.
  // Calling this again with the opposite stride leads back over the same cards.
  const time = await measureFrames(hand, async (index) => {
    if (index % reach === 0) {
      // Releasing before the pointer returns keeps the ground from being dragged back. At index 0
      // nothing is held yet.
      await page.mouse.up({ button: 'middle' });
      await page.mouse.move(x, y);
      await page.mouse.down({ button: 'middle' });
    }
    await page.mouse.move(x - ((index % reach) + 1) * stride, y);
  });
  await page.mouse.up({ button: 'middle' });
  return time;
}

/** A point of the stage where nothing lies. */
const findGround = (page: Page): Promise<Point> =>
  page.evaluate(() => {
    for (let y = 100; y < innerHeight - 250; y += 3) {
      for (let x = 220; x < innerWidth - 500; x += 3) {
        const element = document.elementFromPoint(x, y);
        // Accepts an element that contains cards without being part of one, and that lies in no
        // stage part or button. An empty canvas has no card, so the scan finds nothing there and
        // the fixed point below is answered.
        if (element?.querySelector('article') && !element.closest('[data-stage-part], button')) return { x, y };
      }
    }
    return { x: 600, y: 400 };
  });

/** Until the cards in view can be read. */
async function zoomIn(page: Page, mostCards: number): Promise<void> {
  const { x, y } = await findGround(page);
  await page.mouse.move(x, y);
  // Relies on cards leaving the document as they leave the view; the count is read only after the
  // page has come to rest, or the zoom would overshoot.
  while ((await page.locator('article').count()) > mostCards) {
    await page.mouse.wheel(0, -50);
    await waitForRest(page);
  }
}

interface Point {
  x: number;
  y: number;
}

/** Where a card can be taken hold of: its upper edge holds no control. */
const findGrip = (page: Page): Promise<Point> =>
  page.evaluate(() => {
    for (const card of document.querySelectorAll('article')) {
      const { x, y, width } = card.getBoundingClientRect();
      const grip = { x: x + width / 2, y: y + 2 };
      // The topmost element must be the card itself, so a grip covered by something else or lying
      // on a child is passed over. The limits on x and y leave out cards near the left and upper
      // edges.
      if (x > 300 && y > 150 && document.elementFromPoint(grip.x, grip.y) === card) return grip;
    }
    throw new Error('No card is in view.');
  });

/** Chooses 150 and answers where one of them lies. */
async function selectCards(page: Page): Promise<Point> {
  await page.getByRole('button', { name: '适应' }).click();
  await waitForRest(page);
  const cards = await page.locator('article').evaluateAll((elements) =>
    elements.map((element) => {
      const { x, y, width, height } = element.getBoundingClientRect();
      return { x: x + width / 2, y: y + height / 2 };
    }),
  );
  const corner = await findGround(page);
  // Held down from before the press until after the release, so the whole gesture is a Control
  // drag.
  await page.keyboard.down('Control');
  await page.mouse.move(corner.x, corner.y);
  await page.mouse.down();
  // Ends 5 pixels below the centre of the 150th card from the top, index 149. The intermediate
  // steps give the page moves to follow, not a single jump.
  await page.mouse.move(1500, cards.toSorted((a, b) => a.y - b.y)[149]!.y + 5, { steps: 3 });
  await page.mouse.up();
  await page.keyboard.up('Control');
  // Number 101 from the top, which is above the lower edge of the selection.
  return cards.toSorted((a, b) => a.y - b.y)[100]!;
}

async function measureDrag(hand: Hand, { x, y }: Point): Promise<number> {
  const { page } = hand;
  await page.mouse.move(x, y);
  await page.mouse.down();
  // The last index, 89, leaves the pointer 116 and 58 pixels from where it began, so the release
  // ends a real move that `measureUndo` can take back.
  const time = await measureFrames(hand, (index) => page.mouse.move(x + (index % 30) * 4, y + (index % 30) * 2));
  await page.mouse.up();
  return time;
}

const measureUndo = (hand: Hand): Promise<number> =>
  measureFrames(
    hand,
    async (index) => {
      // Even steps undo and odd ones redo, so the 20 steps need just one entry in the history and
      // end with the move in place.
      await hand.page.keyboard.press(index % 2 ? 'Control+Shift+z' : 'Control+z');
      // Or the next step would take it back before it is drawn.
      await hand.page.evaluate(() => new Promise(requestAnimationFrame));
    },
    20,
  );

/** Each time after an edit, which moves a node by a step. */
async function measureSave(page: Page): Promise<number> {
  await page.getByRole('button', { name: '适应' }).click();
  await waitForRest(page);
  const box = (await page.locator('article').first().boundingBox())!;
  // Close to the upper left corner of the card, scaled with its size because the zoom after
  // fitting differs between 7 and 494 nodes.
  await page.mouse.click(box.x + 0.08 * box.width, box.y + 0.03 * box.height);
  const times: number[] = [];
  for (let run = 0; run < 7; run += 1) {
    await page.keyboard.press('ArrowRight');
    const save = page.getByRole('button', { name: '保存更改' });
    // The button with this name must appear before the clock starts, or there would be nothing to
    // save.
    await save.waitFor();
    times.push(
      await page.evaluate(async () => {
        const start = performance.now();
        document.querySelector<HTMLElement>('[aria-label="保存更改"]')!.click();
        // Polls inside the page until the enabled button bears its resting label, which keeps
        // Playwright's round trips out of the time.
        while (!document.querySelector('[aria-label="保存项目"]:enabled'))
          await new Promise((resolve) => setTimeout(resolve, 1));
        return performance.now() - start;
      }),
    );
  }
  // The middle of seven sorted runs.
  return times.toSorted((a, b) => a - b)[3]!;
}
