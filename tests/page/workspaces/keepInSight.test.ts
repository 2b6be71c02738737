/*
 * Tests the scrolling of a card row with real layout and a real pointer. `chooseLast` selects the
 * last card while the pointer is inside, which must hold the row still; the tests then leave,
 * return, scroll or remove cards and read `scrollLeft`. The function returned by `keepInSight` is
 * called after each test to end its work.
 */
import { afterEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { keepInSight, leaveRoom } from '../../../renderer/workspaces/keepInSight.ts';

let stop: (() => void) | undefined;
afterEach(() => {
  stop?.();
  document.body.replaceChildren();
});

/** A row of which the last card is chosen while the pointer is in it. */
async function chooseLast() {
  document.body.innerHTML = `
    <button>elsewhere</button>
    <div style="display: flex; gap: 0; overflow: auto; width: 300px">${'<p style="flex: 0 0 100px">card</p>'.repeat(12)}</div>`;
  const [elsewhere, row] = [...document.body.children] as HTMLElement[];
  await userEvent.hover(row!);
  stop = keepInSight(row!.lastElementChild as HTMLElement);
  await new Promise((resolve) => setTimeout(resolve, 100)); // its width was read
  expect(row!.scrollLeft).toBe(0);
  return { row: row!, leave: () => userEvent.hover(elsewhere!) };
}

test('a row slides to its chosen card when the pointer has left', async () => {
  const { row, leave } = await chooseLast();
  await leave();
  await expect.poll(() => row.scrollLeft).toBe(900);
});

test('a row that the user has scrolled, or comes back to at once, stays where it is', async () => {
  const { row, leave } = await chooseLast();
  await leave();
  await userEvent.hover(row);
  row.scrollLeft = 200;
  await leave();
  // Long enough that a slide still pending would have shown.
  await new Promise((resolve) => setTimeout(resolve, 1700));
  expect(row.scrollLeft).toBe(200);
});

test('cards that are taken out of a scrolled row one after another leave the next one at the same place', async () => {
  const { row, leave } = await chooseLast();
  row.scrollLeft = 850;
  // After both removals only 1000 − 300 = 700 can be scrolled, so `leaveRoom` must come before
  // `remove`, or the browser would pull 850 back.
  for (const index of [9, 9]) {
    leaveRoom(row.children[index] as HTMLElement);
    row.children[index]!.remove();
    expect(row.scrollLeft).toBe(850);
  }
  await leave();
  await expect.poll(() => row.scrollLeft).toBe(700);
});
