/*
 * Plays sessions of random edits on a stored project and compares full renderings of it. After
 * each step the rendering is kept under the length of the undo stack. Now and then, and once at
 * the end, the project is saved and opened anew, and its picture has to match the one kept for
 * that length. Finally the history is walked back to the start and forward again, with the same
 * comparison at each stop. The random numbers come from a seed, so a session that fails can be
 * repeated.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { Editor } from '../../../renderer/personal-canvas/editor/createEditor.ts';
import { encodeRasterAs } from '../../../renderer/personal-canvas/editor/canvasPictures.ts';
import { canDelete } from '../../../renderer/personal-canvas/editor/createLayerCommands.ts';
import { layOnPage } from '../../doubles/openTestEditor.ts';
import { createPicture, createRandom } from '../../unit/renderer/personal-canvas/createPicture.ts';
import { closeStoredProjects, openStoredProject, storeProject } from './openStoredProject.ts';

afterEach(closeStoredProjects);

/** Larger than what the editor draws. */
const size = { width: 1800, height: 1200 };

const render = ({ store }: Editor): Uint8ClampedArray =>
  store.get().rasterEngine!.renderFullResolution(store.get().document).data;

/** A PNG rounds the colours of pixels that can hardly be seen. */
function expectSame(picture: Uint8ClampedArray, expected: Uint8ClampedArray | undefined, when: string): void {
  if (!expected) return; // a state between two that the session has shown
  let same = 0; // counted in a loop: a function call for each value would take half of the test's time
  while (same < picture.length) {
    // Colours are weighted by their alpha, and alpha itself by 255. At full opacity a difference
    // of 2 passes and 3 fails, while at an alpha of 2 the colours 10 and 100 still count as equal.
    const [alpha, expectedAlpha] = (same & 3) === 3 ? [255, 255] : [picture[same | 3]!, expected[same | 3]!];
    if (Math.abs(picture[same]! * alpha - expected[same]! * expectedAlpha) > 2 * 255) break;
    same += 1;
  }
  // The loop stops at the first value that differs, so a failure names the moment and the
  // position. Pictures of different lengths fail here as well, because the count then cannot
  // match.
  expect([when, same]).toEqual([when, expected.length]);
}

async function act(editor: Editor, drag: ReturnType<typeof layOnPage>['drag'], random: () => number): Promise<void> {
  const { store, dispatch, tools, layers, imageLayers, adjustments } = editor;
  const { document } = store.get();
  const { proxyWidth, proxyHeight } = document;
  const pickPoint = () => [random() * proxyWidth, random() * proxyHeight] as const;
  const layer = document.layers[Math.floor(random() * document.layers.length)]!;
  // The numbers are drawn when an action runs, not when the list is made, so an action that is not
  // chosen uses up none.
  const actions = [
    () => {
      tools.selectEditorTool('clone', false);
      const [x, y] = pickPoint();
      store.set({ cloneSampleAnchor: { x, y } });
      drag([pickPoint(), pickPoint(), pickPoint()]);
    },
    () => {
      tools.selectEditorTool('selection-brush', false);
      drag([pickPoint(), pickPoint(), pickPoint()]);
      adjustments.setAdjustmentValue('exposure', random());
    },
    () => adjustments.setAdjustmentValue(random() < 0.5 ? 'contrast' : 'temperature', random() * 40),
    () => layers.duplicateLayer(layer),
    () => {
      tools.selectEditorTool('move', false);
      drag([pickPoint(), pickPoint(), pickPoint()]);
    },
    () => {
      dispatch({ type: 'layer/select', layerId: layer.id });
      if (layer.kind === 'image') imageLayers.updateActiveImageLayer({ rotation: random() * 360 }, 'rotation');
    },
    () => canDelete(layer) && layers.deleteEditorLayer(layer),
    () => dispatch({ type: 'layer/set-opacity', layerId: layer.id, opacity: random() }),
    () => canDelete(layer) && dispatch({ type: 'layer/toggle', layerId: layer.id }),
    () => dispatch({ type: 'crop/set', cropRect: { x: 100 * random(), y: 9, width: 900, height: 700 } }),
  ];
  // Most of what people do is painting.
  actions[Math.max(0, Math.floor(random() * (actions.length + 4)) - 4)]!();
  // The picture is rendered right after this, so a stroke must have ended by then.
  await store.get().pendingStroke;
}

const steps = 12;

test.each([1, 2])('session %i comes back to the pixel, reopened and undone', { timeout: 180_000 }, async (seed) => {
  const random = createRandom(seed);
  const photo = await encodeRasterAs(createPicture(size.width, size.height, random), 'png');
  const { id } = await storeProject(size, new Uint8Array(await photo.arrayBuffer()));
  let editor = await openStoredProject(id);
  let stage = layOnPage(editor);
  /** By the number of steps that can be undone then. */
  const pictures = new Map([[0, render(editor)]]);
  // Reads the variable at each call, so it follows the editor that was opened last.
  const count = (): number => editor.store.get().undoStack.length;
  for (let step = 0; step < steps; step += 1) {
    await act(editor, stage.drag, random);
    // A step that adds no undo entry replaces the picture at its number; one that adds several
    // leaves numbers without a picture, which expectSame skips.
    pictures.set(count(), render(editor));
    if (random() > 0.2) continue;
    expect(await editor.saving.savePersonalCanvas('auto')).toBe(true);
    // The old stage leaves the page before the next one is laid out, so the two never share it.
    stage.remove();
    editor = await openStoredProject(id);
    stage = layOnPage(editor);
    expectSame(render(editor), pictures.get(count()), `reopened after step ${step}`);
  }
  expect(await editor.saving.savePersonalCanvas('auto')).toBe(true);
  stage.remove();
  editor = await openStoredProject(id);
  const last = count();
  for (const direction of ['undo', 'redo'] as const) {
    while (count() !== (direction === 'undo' ? 0 : last)) {
      const before = count();
      editor.history[`${direction}Editor`]();
      // A step of a reopened project may take effect later than the call, so the next one waits
      // until the number has changed.
      await vi.waitUntil(() => count() !== before);
      expectSame(render(editor), pictures.get(count()), `${direction} to ${count()} of ${last}`);
    }
  }
});
