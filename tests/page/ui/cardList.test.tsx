/*
 * Checks that a list of 5000 cards draws only a window of them and that scrolling, keys and
 * remounting still reach the right card. The list gets its places from fillRows, which the last
 * test also calls directly to check the measures of its rows.
 */
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { fillRows } from '../../../renderer/ui/arrangeCards.ts';
import { CardList, type ListPosition } from '../../../renderer/ui/CardList.tsx';

const count = 5000;
/**
 * Every card is a square, so the layout depends on the width alone.
 */
const arrange = (width: number) => fillRows(Array<number>(count).fill(1), width);

const openList = (position?: ListPosition, onLeave?: (position: ListPosition) => void) =>
  render(
    <div style={{ display: 'flex', width: 900, height: 600 }}>
      <CardList aria-label="作品" arrange={arrange} position={position} onLeave={onLeave}>
        {(index, place) => (
          <article key={index} style={place}>
            <button type="button">{index + 1}</button>
          </article>
        )}
      </CardList>
    </div>,
  );

test('of thousands of cards only those near the view are drawn, and it comes back where it was left', async () => {
  let left: ListPosition | undefined;
  // The position is reported when the list goes away, and is handed to the second list as its
  // start.
  const screen = await openList(undefined, (position) => (left = position));
  const list = screen.getByRole('region').element();
  list.scrollTop = list.scrollHeight / 2;
  // Drawing follows the scrolling with a delay, so the cards are counted only once the middle ones
  // are there.
  await expect.element(screen.getByRole('button', { name: '2510', exact: true })).toBeInViewport();
  expect(screen.getByRole('article').elements().length).toBeLessThan(60);
  await screen.unmount();
  const again = await openList(left);
  await expect.element(again.getByRole('button', { name: '2510', exact: true })).toBeInViewport();
});

test('the keys lead from one end to the other', async () => {
  const screen = await openList();
  const press = async (key: string, name: string): Promise<void> => {
    await userEvent.keyboard(`{${key}}`);
    await expect.element(screen.getByRole('button', { name, exact: true })).toHaveFocus();
  };
  await press('Tab', '1');
  // Card 5000 is far outside the drawn window, so the list has to draw it before it can take the
  // focus.
  await press('End', '5000');
  // The arrow can only reach a neighbour that is drawn, so this waits for 4999.
  await expect.element(screen.getByRole('button', { name: '4999', exact: true })).toBeInTheDocument();
  await press('ArrowLeft', '4999');
  await press('Home', '1');
  await expect.element(screen.getByRole('button', { name: '2', exact: true })).toBeInTheDocument();
  await press('ArrowRight', '2');
});

// At its full ratio, 30 in a width of 600 would be only 20 high, and 1.5 stretched to 900 would be
// 600 high. Both break the limits below, so the layout must depart from the ratio or leave the row
// unfilled.
test.for([
  { name: 'fills its rows', ratios: [1, 1, 1, 1, 1, 1, 1], width: 900 },
  { name: 'keeps a very wide picture inside', ratios: [30, 1], width: 600 },
  { name: 'keeps a few pictures at their usual size', ratios: [1.5], width: 900 },
])('the gallery $name', ({ ratios, width }) => {
  const places = fillRows(ratios, width);
  for (const place of places) {
    // The hundredth allows for rounding when fractional widths are added up.
    expect(place.left + place.width).toBeLessThanOrEqual(width + 0.01);
    expect(place.height).toBeGreaterThan(100);
    expect(place.height).toBeLessThan(320);
  }
});
