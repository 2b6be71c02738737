import { useRef, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { AnchoredConfigPopover } from '../../../renderer/ui/AnchoredConfigPopover.tsx';
import { ManualCountInput } from '../../../renderer/workspaces/manualInputs.tsx';

function CountPage({ onCommit }: { onCommit: (count: number) => void }) {
  const [isOpen, setIsOpen] = useState(false);
  const anchorRef = useRef<HTMLButtonElement>(null);
  return (
    <div data-popover-page="" style={{ height: 500 }}>
      <p>页面</p>
      <button ref={anchorRef} type="button" onClick={() => setIsOpen(true)}>
        张数
      </button>
      {isOpen && (
        <AnchoredConfigPopover anchorRef={anchorRef} ariaLabel="张数设置" onClose={() => setIsOpen(false)}>
          <ManualCountInput value={1} min={1} max={10} onCommit={onCommit} />
        </AnchoredConfigPopover>
      )}
      <div data-popover-host="" />
    </div>
  );
}

test('a press outside the popover keeps the value that was typed in it', async () => {
  const onCommit = vi.fn<(count: number) => void>();
  const screen = await render(<CountPage onCommit={onCommit} />);
  await screen.getByRole('button', { name: '张数' }).click();
  await screen.getByLabelText('手动张数').fill('4');
  await screen.getByText('页面').click();
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument();
  expect(onCommit.mock.calls).toEqual([[4]]);
});
