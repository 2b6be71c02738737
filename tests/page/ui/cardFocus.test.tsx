/*
 * Checks where the keyboard focus goes in a grid of cards, above all when the card that holds it
 * is removed. useCardFocus handles the keys within the list, while keepFocus runs for the whole
 * page and is started and ended around each test. Cards removes a card either directly or through
 * a dialog, which takes the focus out of the list first.
 */
import { useRef, useState } from 'react';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Dialog } from '../../../renderer/ui/Dialog.tsx';
import { keepFocus } from '../../../renderer/ui/keepFocus.ts';
import { useCardFocus } from '../../../renderer/ui/useCardFocus.ts';

let end: () => void;
// Vitest runs a function returned from beforeEach as a clean-up. The void holds it back, so that
// only afterEach ends the watch.
beforeEach(() => void (end = keepFocus()));
afterEach(() => end());

/** With a question, a card goes while its dialog is still open, or together with it. */
function Cards({ asks = false }) {
  // An empty string means that no dialog is open.
  const [asked, setAsked] = useState('');
  const [names, setNames] = useState(['甲', '乙', '丙', '丁', '戊']);
  const listRef = useRef<HTMLUListElement>(null);
  useCardFocus(listRef);
  const remove = (name: string): void => setNames(names.filter((other) => other !== name));
  return (
    <>
      <ul ref={listRef} style={{ display: 'grid', gridTemplateColumns: 'repeat(2, 100px)' }}>
        {names.map((name) => (
          <li key={name}>
            <button type="button">{name}</button>
            <button type="button" onClick={() => (asks ? setAsked(name) : remove(name))}>
              删除{name}
            </button>
          </li>
        ))}
      </ul>
      <button type="button">之后</button>
      <div>
        {asked && (
          <Dialog width="alert" title="删除" onClose={() => setAsked('')}>
            <button type="button" data-safe onClick={() => remove(asked)}>
              确定
            </button>
            <button
              type="button"
              onClick={() => {
                // React batches both updates into one render, so the card and the dialog disappear
                // together.
                remove(asked);
                setAsked('');
              }}
            >
              确定并关闭
            </button>
          </Dialog>
        )}
      </div>
    </>
  );
}

test('cards are one stop, the arrows walk through them, and a removed one leaves the focus to its neighbour', async () => {
  const screen = await render(<Cards />);
  const press = async (key: string, name: string): Promise<void> => {
    await userEvent.keyboard(`{${key}}`);
    await expect.element(screen.getByRole('button', { name, exact: true })).toHaveFocus();
  };
  await press('Tab', '甲');
  // Two columns put 甲 and 乙 in the first row, 丙 and 丁 in the second and 戊 in the third, so down
  // from 甲 is 丙.
  await press('ArrowDown', '丙');
  await press('ArrowRight', '丁');
  // F2 goes into the card to its delete button, and Escape comes back out to the card.
  await press('F2', '删除丁');
  await press('Escape', '丁');
  await press('F2', '删除丁');
  // Enter deletes 丁, and 戊, the next card, takes the focus.
  await press('Enter', '戊');
  await press('Home', '甲');
  // The list is a single tab stop: from the first card, Tab skips the others.
  await press('Tab', '之后');
});

test.for(['确定', '确定并关闭'])(
  'a card that its dialog removes with %s leaves the focus to its neighbour too',
  async (answer) => {
    const screen = await render(<Cards asks />);
    await screen.getByRole('button', { name: '删除丙' }).click();
    await screen.getByRole('button', { name: answer, exact: true }).click();
    await expect.element(screen.getByText('删除丙')).not.toBeInTheDocument();
    // After 确定 the dialog is still open and this closes it; after 确定并关闭 it is already gone, and
    // the key must not move the focus.
    await userEvent.keyboard('{Escape}');
    await expect.element(screen.getByRole('button', { name: '丁', exact: true })).toHaveFocus();
  },
);
