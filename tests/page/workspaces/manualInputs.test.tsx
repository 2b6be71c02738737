/*
 * Drives the free fields beside the option grids as a user would and checks which value reaches
 * the commit callback. The count tests share a small page whose popover closes as soon as a value
 * is chosen, so a value can be committed by Enter, by a press elsewhere or by an option, while the
 * field itself disappears. Their assertions compare the whole list of calls, so a second commit
 * fails as surely as a wrong one. The ratio and duration tests render their controls alone and
 * look at how typed text is normalised, refused or moved to an allowed value.
 */
import { Copy } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { ConfigSetting } from '../../../renderer/workspaces/configuration/ConfigSettings.tsx';
import {
  ManualCountInput,
  ManualRatioInput,
  VideoDurationControl,
} from '../../../renderer/workspaces/configuration/manualInputs.tsx';
import { OutputCountGrid } from '../../../renderer/workspaces/configuration/optionGrids.tsx';

/** A setting whose popover closes as soon as a value is chosen, as on the generation pages. */
function SettingPage({ children }: { children: (close: () => void) => ReactNode }) {
  // Whether the popover is open lives here and not in the setting, so the trigger, an outside
  // press and a chosen value all end in this one state.
  const [isOpen, setIsOpen] = useState(false);
  const close = () => setIsOpen(false);
  return (
    <div data-popover-page="" style={{ height: 500 }}>
      <p>页面</p>
      <ConfigSetting
        id="count"
        panel="count"
        openPanel={isOpen ? 'count' : null}
        icon={Copy}
        caption="设置"
        value=""
        size="compact"
        onToggle={() => setIsOpen(!isOpen)}
        onClose={close}
      >
        {children(close)}
      </ConfigSetting>
      <div data-popover-host="" />
    </div>
  );
}

/**
 * Opens the popover and puts the focus in the free field, which still shows 1. The tests go on
 * from there, so what they press next also takes the focus away from that field.
 */
async function openCount() {
  const onCommit = vi.fn<(count: number) => void>();
  const screen = await render(
    <SettingPage>
      {(close) => {
        // The grid and the field share this callback. It records the value first and then closes,
        // which removes both controls, so a field that commits again while it goes away would show
        // up as a second call.
        const choose = (count: number) => {
          onCommit(count);
          close();
        };
        return (
          <>
            <OutputCountGrid options={[1, 2, 3, 4, 5]} value={1} onSelect={choose} />
            <ManualCountInput value={1} min={1} max={5} onCommit={choose} />
          </>
        );
      }}
    </SettingPage>,
  );
  await screen.getByRole('button', { name: '设置', exact: true }).click();
  const field = screen.getByLabelText('手动张数');
  await field.click();
  return { screen, field, onCommit };
}

test.for(['页面', '设置', '关闭设置选择'])(
  'a press on %s closes the popover and keeps what was typed',
  async (name) => {
    const { screen, field, onCommit } = await openCount();
    await field.fill('4');
    // The paragraph is plain text and has no button role, so it needs another locator than the two
    // buttons.
    const target = name === '页面' ? screen.getByText(name) : screen.getByRole('button', { name, exact: true });
    await target.click();
    await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument();
    // Leaving the field by a press elsewhere has to commit the 4, and exactly once, although the
    // same press also closes the popover.
    expect(onCommit.mock.calls).toEqual([[4]]);
  },
);

test('an option that is pressed from the free field is the one that counts', async () => {
  const { screen, onCommit } = await openCount();
  await screen.getByRole('option', { name: '5张' }).click();
  // The press moves the focus out of the field, which still holds 1. That untouched 1 must not be
  // committed before or after the 5.
  expect(onCommit.mock.calls).toEqual([[5]]);
});

// 9 lies above the maximum of 5 and is cut to 5. An empty field yields 1, which here is both the
// minimum and the current value.
test.for([
  ['9', 5],
  ['', 1],
] as const)('Enter commits "%s" once, as %i', async ([typed, count]) => {
  const { field, onCommit } = await openCount();
  await field.fill(typed);
  await userEvent.keyboard('{Enter}');
  // Enter closes the popover and takes the focused field with it, so this also shows that losing
  // the field adds no second commit.
  expect(onCommit.mock.calls).toEqual([[count]]);
});

// Spaces and the full-width colon are accepted, so "16 ：9" is committed as 16:9. 7:3 is well
// formed but not among the allowed options, and the message lists those. 16/9 fails earlier, on
// its form, and gets the other message.
test.for([
  ['跟随首帧', '跟随首帧', undefined],
  ['16 ：9', '16:9', undefined],
  ['7:3', undefined, '当前模型仅支持：跟随首帧、16:9'],
  ['16/9', undefined, '比例格式不正确，请输入类似 1:1、4:5、16:9 的宽高比。'],
] as const)('the typed ratio "%s" becomes %s', async ([typed, ratio, problem]) => {
  const onCommit = vi.fn<(ratio: string) => void>();
  const onInvalid = vi.fn<(message: string) => void>();
  const options = ['跟随首帧', '16:9'];
  const screen = await render(
    <ManualRatioInput value="跟随首帧" allowedOptions={options} onCommit={onCommit} onInvalid={onInvalid} />,
  );
  const field = screen.getByLabelText('手动比例');
  await field.fill(typed);
  await userEvent.keyboard('{Enter}');
  // One of the two callbacks is called once and the other not at all, so a refused ratio can never
  // be committed as well.
  expect(onCommit.mock.calls).toEqual(ratio ? [[ratio]] : []);
  expect(onInvalid.mock.calls).toEqual(problem ? [[problem]] : []);
  // A refused text gives way to the current value. After a commit the field keeps what was typed,
  // here even "16 ：9", since this test never passes a new value back in.
  await expect.element(field).toHaveValue(problem ? '跟随首帧' : typed);
});

// A number between two options goes to the nearer one: 7 is 2 away from 5 and 3 away from 10, so
// it becomes 5, while 8 becomes 10. 5 is equally far from 4 and 6, and the lower one wins. The row
// with 12 needs both digits to arrive before anything is adjusted, because 1 alone is not an
// option.
test.for([
  { options: [4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15], typed: '12', seconds: 12 },
  { options: [5, 10], typed: '7', seconds: 5 },
  { options: [5, 10], typed: '8', seconds: 10 },
  { options: [4, 6], typed: '5', seconds: 4 },
])('a typed duration of $typed s makes a video of $seconds s', async ({ options, typed, seconds }) => {
  const onCommit = vi.fn<(seconds: number) => void>();
  // The commit callback takes no argument and reports the value of the render it was made in. The
  // test therefore passes only if the new value has been rendered before the commit is called.
  function Duration() {
    const [value, setValue] = useState(options.at(-1)!);
    return (
      <VideoDurationControl value={value} options={options} onChange={setValue} onCommit={() => onCommit(value)} />
    );
  }
  const screen = await render(<Duration />);
  const field = screen.getByLabelText('手动时长');
  await field.click();
  // Selecting everything first makes the typed digits replace the old number. They arrive as
  // single key presses, unlike with fill, so the control sees each state in between.
  await userEvent.keyboard(`{Control>}a{/Control}${typed}{Enter}`);
  await expect.element(field).toHaveValue(seconds);
  expect(onCommit.mock.calls).toEqual([[seconds]]);
});
