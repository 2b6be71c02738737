/*
 * Measures the result grid in a real browser layout, since scrolling, row positions and visibility
 * depend on actual sizes. The boxes are given fixed widths and heights from which the expected
 * rows can be worked out. Wheel events are dispatched by hand, and the tests then read positions
 * or whether the event was cancelled. Later tests add a stack of failures, which scrolls inside
 * the grid, and a long list of which only a part is drawn.
 */
import type { CSSProperties } from 'react';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { FailureStack } from '../../../renderer/workspaces/results/FailureStack.tsx';
import { ResultFailureCard } from '../../../renderer/workspaces/results/ResultFailureCard.tsx';
import { ResultGrid } from '../../../renderer/workspaces/results/ResultGrid.tsx';
import { ResultTile } from '../../../renderer/workspaces/results/ResultTile.tsx';

test.for([33, 100, 240])('a notch of the wheel that scrolls %i pixels moves the results by one row', async (notch) => {
  const screen = await render(
    <div style={{ display: 'flex', width: 500, height: 240 }}>
      <ResultGrid signature="">
        {Array.from({ length: 12 }, (_, index) => (
          <article key={index} style={{ width: 200, height: 190 }} />
        ))}
      </ResultGrid>
    </div>,
  );
  const cards = screen.getByRole('article').elements();
  const list = cards[0]!.parentElement!;
  // The distance of the first card from the top edge of the list. It is 4 at rest and becomes
  // negative as the list scrolls down.
  const topRow = () => Math.round(cards[0]!.getBoundingClientRect().top - list.getBoundingClientRect().top);
  const turn = async (deltaY: number): Promise<number> => {
    list.dispatchEvent(new WheelEvent('wheel', { deltaY, bubbles: true, cancelable: true }));
    // Gives the movement time to finish before it is measured, and keeps the next notch apart from
    // this one.
    await new Promise((next) => setTimeout(next, 200));
    return topRow();
  };
  // A row is the card's height of 190 plus a gap of 16, so 206. From 4 the first notch leads to
  // -202, the second to -408 and the one back to -202, whatever the wheel itself reports.
  const row = 190 + 16;
  expect(await turn(notch)).toBe(4 - row);
  expect(await turn(notch)).toBe(4 - 2 * row);
  expect(await turn(-notch)).toBe(4 - row);
});

test('new results stay in sight, also after one was used that they push into the next row', async () => {
  const showResults = (count: number) => (
    <div style={{ display: 'flex', width: 500, height: 240 }}>
      <ResultGrid signature={String(count)}>
        <p style={{ width: 120, margin: 0 }} />
        {Array.from({ length: count }, (_, index) => (
          <article key={count - index} style={{ width: 120, height: 190 }}>
            <button type="button">{count - index}</button>
          </article>
        ))}
      </ResultGrid>
    </div>
  );
  const screen = await render(showResults(8));
  const used = screen.getByRole('button', { name: '7' }).element() as HTMLElement;
  used.focus();
  await new Promise((next) => setTimeout(next, 100));
  await screen.rerender(showResults(10));
  await new Promise((next) => setTimeout(next, 100));
  // The browser might scroll along with the focused button to hold it in place, which would hide
  // the new results above. The list has to stay at its top.
  expect(used.closest('article')!.parentElement!.scrollTop).toBe(0);
});

test('many failures push no result out of sight, and scroll before the results do', async () => {
  const error = { providerId: 'tovira-cloud', code: 'TIMEOUT', message: '供应商超时', retryable: true };
  const ignore = () => undefined;
  const screen = await render(
    <div style={{ display: 'flex', width: 500, height: 240, '--result-height': '260px' } as CSSProperties}>
      <ResultGrid signature="">
        <FailureStack>
          {Array.from({ length: 9 }, (_, index) => (
            <ResultFailureCard key={index} error={error} canRetry onRetry={ignore} onDismiss={ignore} />
          ))}
        </FailureStack>
        {Array.from({ length: 4 }, (_, index) => (
          <button key={index} type="button" aria-label="预览" style={{ width: 180, height: 172 }} />
        ))}
      </ResultGrid>
    </div>,
  );
  const stack = screen.getByRole('article').first().element().parentElement!;
  const result = stack.nextElementSibling as HTMLElement;
  // The stack takes a single place in the grid, however many failures it holds, so the first
  // result still stands beside it in the same row.
  expect(result.offsetTop).toBe(stack.offsetTop);
  // dispatchEvent returns false once a listener has cancelled the event. True therefore means that
  // the wheel is left to the stack, and false that the grid has taken it to move its rows.
  const turn = (): boolean =>
    stack.dispatchEvent(new WheelEvent('wheel', { deltaY: 100, bubbles: true, cancelable: true }));
  expect(turn()).toBe(true);
  // At its lower end the stack has nothing left to scroll, so the same turn now belongs to the
  // results.
  stack.scrollTop = stack.scrollHeight;
  expect(turn()).toBe(false);
});

test('one failure tells its whole reason, and what it costs', async () => {
  const message = '无法把商品从这张照片的背景中干净地分离出来，本次不会扣费。请换一张背景简单、商品完整的照片。';
  const error = { providerId: 'tovira-cloud', code: 'provider_error', message, retryable: true } as const;
  const ignore = () => undefined;
  const screen = await render(
    <div style={{ display: 'flex', width: 500, height: 240, '--result-height': '260px' } as CSSProperties}>
      <ResultGrid signature="">
        <FailureStack>
          <ResultFailureCard error={error} photoName="蓝色保温杯.jpg" canRetry onRetry={ignore} onDismiss={ignore} />
        </FailureStack>
      </ResultGrid>
    </div>,
  );
  const stack = screen.getByRole('article').element().parentElement!;
  // Equal heights mean that nothing of the single card is hidden behind a scroll. The long message
  // ends with advice and also says that nothing is charged, so it must be readable as a whole.
  expect(stack.scrollHeight).toBe(stack.clientHeight);
  await expect.element(screen.getByText(message)).toBeVisible();
});

test('of many results only those near the view are drawn, and one that is in use', async () => {
  const showResults = (count: number) => (
    <div style={{ display: 'flex', width: 800, height: 240 }}>
      <ResultGrid signature={String(count)}>
        {Array.from({ length: count }, (_, index) => (
          <ResultTile key={count - index} ratio={1}>
            <button type="button">{count - index}</button>
          </ResultTile>
        ))}
      </ResultGrid>
    </div>
  );
  const screen = await render(showResults(300));
  // Only buttons count as drawn content. A tile's article can be there without its button, which
  // is what keeps its place.
  const listDrawn = () =>
    screen
      .getByRole('button')
      .elements()
      .map((button) => Number(button.textContent));
  const list = screen.getByRole('article').first().element().parentElement!;
  // The newest four are at the top of the view. 1 is the last tile and is drawn although it is far
  // away.
  expect(listDrawn()).toEqual(expect.arrayContaining([300, 299, 298, 297, 1]));
  expect(listDrawn().length).toBeLessThan(20);

  await screen.rerender(showResults(301));
  // Read without waiting: a new result must be drawn in the same render that adds it, not only
  // after a later measurement.
  expect(listDrawn()[0]).toBe(301);
  await expect.element(screen.getByRole('button', { name: '301' })).toHaveProperty('tabIndex', 0);
  const height = list.scrollHeight;
  // The focus makes 299 the one in use. If its button were removed while it is out of view, the
  // focus would be lost.
  screen.getByRole('button', { name: '299' }).element().focus();
  list.scrollTop = height / 2;
  // Polled because drawing follows the scroll with a delay. 150 is about the middle of 301 tiles,
  // which is where half of the height leads.
  await expect.poll(listDrawn).toContain(150);
  expect(listDrawn()).toContain(299);
  expect(listDrawn().length).toBeLessThan(30);
  // Undrawn tiles keep their space. If the height changed with what is drawn, the scroll position
  // would point to other results.
  expect(list.scrollHeight).toBe(height);
});
