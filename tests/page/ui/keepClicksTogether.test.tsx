import { useState } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Dialog } from '../../../renderer/ui/Dialog.tsx';
import { keepClicksTogether } from '../../../renderer/ui/keepClicksTogether.ts';

let end: () => void;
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
  expect(onPress).toHaveBeenCalledOnce();

  // Elsewhere: at the same place and so soon it would be the third and fourth click.
  await screen.getByText('确认').dblClick({ position: { x: 20, y: 20 } });
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument();
  expect(onPress).toHaveBeenCalledOnce();

  await userEvent.click(screen.getByText('图片'));
  await expect.element(screen.getByRole('dialog')).toBeVisible();
});
