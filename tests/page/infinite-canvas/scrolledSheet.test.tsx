/*
 * Checks that a sheet whose x changes while its parent is hidden is drawn at the new place once it
 * is visible, and reports no stray place meanwhile.
 */
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import type { CanvasPoint } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import { ScrolledSheet } from '../../../renderer/infinite-canvas/stage/ScrolledSheet.tsx';

test('a sheet that was moved while it was hidden lies at its place when it is shown', async () => {
  const onMove = vi.fn<(place: CanvasPoint) => void>();
  const draw = (x: number, hidden: boolean) => (
    <div hidden={hidden} style={{ position: 'fixed', inset: '0 auto auto 0', width: 300, height: 200 }}>
      <ScrolledSheet x={x} y={20} onMove={onMove}>
        <span>卡片</span>
      </ScrolledSheet>
    </div>
  );
  const screen = await render(draw(10, false));
  await screen.rerender(draw(40, false));
  await screen.rerender(draw(70, true));
  // Two frames give the browser time to lay out the hidden state and send events that follow from
  // it.
  await new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
  await screen.rerender(draw(70, false));
  // The parent lies at the window's corner, so x on the screen equals x of the sheet.
  await expect.poll(() => screen.getByText('卡片').element().getBoundingClientRect().x).toBe(70);
  expect(onMove.mock.calls.filter(([{ x }]) => x > 100)).toEqual([]);
});
