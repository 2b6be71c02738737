/*
 * Checks that a double click or a held key acts once, even when the first press changes what lies
 * under the pointer or has the focus. The click guard is started before each test and ended after
 * it, and the second test adds the focus keeper for its own duration. Both host components put a
 * new target where the old one was, so a stray second press would hit something and be counted.
 */
import { useState } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Dialog } from '../../../renderer/ui/Dialog.tsx';
import { keepClicksTogether } from '../../../renderer/ui/keepClicksTogether.ts';
import { keepFocus } from '../../../renderer/ui/keepFocus.ts';

let end: () => void;
// Vitest runs a function returned from beforeEach as a clean-up of its own; void keeps the end
// function from being returned, so afterEach alone calls it.
beforeEach(() => void (end = keepClicksTogether()));
afterEach(() => end());

/** Everything lies at one place: the question over the picture. */
function Page({ onPress }: { onPress: () => void }) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <style>{'.over { position: fixed; inset: 0; width: 100vw; height: 100vh; }'}</style>
      <button
        type="button"
        className="over"
        onPointerDown={onPress}
        onDoubleClick={onPress}
        onClick={() => setIsOpen(true)}
      >
        图片
      </button>
      {isOpen && (
        <Dialog width="alert" title="移入回收站？" onClose={() => undefined}>
          <button type="button" className="over" onClick={() => setIsOpen(false)}>
            确认
          </button>
        </Dialog>
      )}
    </>
  );
}

test('a double click opens a dialog or ends it, and never both', async () => {
  const onPress = vi.fn<() => void>();
  const screen = await render(<Page onPress={onPress} />);
  await screen.getByText('图片').dblClick();
  await expect.element(screen.getByRole('dialog')).toBeVisible();
  // Pointer down and double click are both counted. Unguarded, a double click could report three
  // calls, two presses and one double click; only the first press may arrive.
  expect(onPress).toHaveBeenCalledOnce();

  // Elsewhere: at the same place and so soon it would be the third and fourth click.
  await screen.getByText('确认').dblClick({ position: { x: 20, y: 20 } });
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument();
  expect(onPress).toHaveBeenCalledOnce();

  await userEvent.click(screen.getByText('图片'));
  await expect.element(screen.getByRole('dialog')).toBeVisible();
});

/** Each order takes its button away, and the next one moves into its place. */
function Orders({ onOrder }: { onOrder: (name: string) => void }) {
  const [names, setNames] = useState(['一', '二', '三', '四']);
  const order = (name: string): void => {
    onOrder(name);
    setNames(names.filter((other) => other !== name));
  };
  return names.map((name) => (
    <div key={name}>
      <button type="button" onClick={() => order(name)}>
        重试{name}
      </button>
    </div>
  ));
}

test('a double click and a held key order once, though the next order moves into the place', async () => {
  const onOrder = vi.fn<(name: string) => void>();
  const endFocus = keepFocus();
  const screen = await render(<Orders onOrder={onOrder} />);
  await screen.getByText('重试一').dblClick();
  expect(onOrder.mock.calls).toEqual([['一']]);

  // Focused by script, without a pointer, so that the key test starts from a known button.
  screen.getByText('重试二').element().focus();
  // Enter goes down four times before it is released. The first removes 二 and the focus moves on
  // to 重试三, where the repeats must not order anything.
  await userEvent.keyboard('{Enter>4/}');
  endFocus();
  expect(onOrder.mock.calls).toEqual([['一'], ['二']]);
  expect(document.activeElement).toHaveTextContent('重试三');
});
