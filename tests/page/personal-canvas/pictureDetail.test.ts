/*
 * Checks, in the page, the canvas that shows an enlarged picture at its own resolution in place of
 * the smaller proxy. openEnlarged lays out the viewport and the root, sets the zoom and starts the
 * detail view; the tests then read pixels back from the canvas that appears under the root.
 * Pointer positions are in proxy pixels, while readRow takes pixels of the full picture. Drawing
 * follows a change with some delay, so the tests poll or count frames.
 */
import { expect, onTestFinished, test } from 'vitest';
import { openTestEditor } from '../../doubles/openTestEditor.ts';

const size = { width: 2000, height: 1500 };
const zoom = 2;

/** A grey picture with a dark spot in its middle, enlarged, with its upper left part in view. */
async function openEnlarged() {
  const { editor, drag, close } = await openTestEditor({}, size);
  const { proxyWidth, proxyHeight } = editor.store.get().document;
  const place = (width: number, height: number): HTMLElement => {
    const element = document.createElement('div');
    element.style.cssText = `position: fixed; left: 0; top: 0; width: ${width}px; height: ${height}px`;
    return document.body.appendChild(element);
  };
  const area = place(1700, 1300);
  const root = place(proxyWidth * zoom, proxyHeight * zoom);
  editor.elements.canvasArea = area;
  editor.elements.artboard = document.createElement('canvas');
  editor.dispatch({ type: 'view/set-zoom', zoom });
  const hide = editor.artboard.showDetail(root, false);
  onTestFinished(() => {
    hide();
    close();
    for (const element of [area, root]) element.remove();
  });

  /** The brightness of the pixels in a row of the picture, as they are shown; none while only the proxy is. */
  const readRow = (x: number, y: number, length: number): number[] => {
    const pixels = root.querySelector('canvas')?.getContext('2d')?.getImageData(x, y, length, 1).data ?? [];
    return [...pixels].filter((_, index) => index % 4 === 0);
  };
  return { ...editor, drag, readRow };
}

test('an enlarged photo shows its own pixels', async () => {
  const { dispatch, readRow } = await openEnlarged();
  const across = (): number[] => [...new Set(readRow(950, 750, 100))];
  // The values stand in the order in which they are met from the left: first grey, then the spot.
  // An enlarged proxy would blend the two at the edge and add values in between.
  await expect.poll(across).toEqual([176, 32]);
  dispatch({ type: 'view/set-zoom', zoom: 0.5 });
  await expect.poll(across).toEqual([]);
});

test('a stroke is seen on an enlarged photo as soon as it ends, and an adjustment once it rests', async () => {
  const { adjustments, store, tools, drag, readRow } = await openEnlarged();
  const read = (): number | undefined => readRow(130, 130, 1)[0];
  await expect.poll(read).toBe(176);
  tools.selectEditorTool('clone');
  store.set({ cloneSampleAnchor: { x: 768, y: 576 } });
  drag([[100, 100]]);
  const seen: (number | undefined)[] = [];
  for (let frame = 0; frame < 3; frame += 1) {
    await new Promise(requestAnimationFrame);
    seen.push(read());
  }
  expect(seen.at(-1)).toBe(32);
  // An undefined would mean that the detail canvas was gone for a frame, which shows as a flicker
  // back to the proxy.
  expect(seen).not.toContain(undefined);
  adjustments.setAdjustmentValue('brightness', 50);
  await expect.poll(() => read()! > 32).toBe(true);
});
