/*
 * Checks where the focus goes when the element that has it is removed, disabled or replaced. The
 * focus keeper is started before each test and ended after it, and the host components change the
 * page under the focused element. The tests then read the focus: it should be on a matching
 * control nearby, on the next control, or on the main region, and it should stay untouched where
 * the user has already moved on. Some changes are made directly on the DOM, to reach states that a
 * click alone would not produce.
 */
import { useState } from 'react';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Dialog } from '../../../renderer/ui/Dialog.tsx';
import { keepFocus } from '../../../renderer/ui/keepFocus.ts';

let end: () => void;
beforeEach(() => void (end = keepFocus()));
afterEach(() => end());

/**
 * The removed entry takes its input and its button along. The input comes first in each article,
 * so the focus reaches the neighbour's button only if the same kind of control is looked for, not
 * just the nearest one.
 */
function Entries() {
  const [names, setNames] = useState(['甲', '乙', '丙']);
  return (
    <section>
      {names.length === 0 && <p>还没有条目</p>}
      {names.map((name) => (
        <article key={name}>
          <input aria-label={name} />
          <button type="button" onClick={() => setNames(names.filter((other) => other !== name))}>
            移除{name}
          </button>
        </article>
      ))}
    </section>
  );
}

// Starting from 甲, 乙, 丙, removing 乙 leads to the button of 丙. Removing 丙 leaves nothing after it,
// so the focus goes back to 甲, and with 甲 gone it goes to the paragraph, which is no control at
// all.
test('what is removed leaves the focus to the same control beside it, and the last one to its place', async () => {
  const screen = await render(<Entries />);
  await screen.getByText('移除乙').click();
  await expect.element(screen.getByText('移除丙')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByText('移除甲')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByText('还没有条目')).toHaveFocus();
});

test('what had lost the focus before leaves it where it is', async () => {
  const screen = await render(<Entries />);
  const remove = screen.getByText('移除乙').element() as HTMLElement;
  remove.focus();
  remove.blur();
  // A click from script does not move the focus, so the button is removed while the body is the
  // active element. Nothing was lost, and nothing may be given.
  remove.click();
  await expect.element(screen.getByText('移除乙')).not.toBeInTheDocument();
  expect(document.activeElement).toBe(document.body);
});

test('a dialog that came in the place of its button leaves the focus to the page, not to a notice', async () => {
  // The save button is gone by the time the dialog closes, so there is no opener to return to. The
  // button beside main is the nearest control left, but it belongs to a notice, and main has to be
  // chosen instead.
  function Page() {
    const [step, setStep] = useState('before');
    return (
      <>
        <div>
          <main>{step === 'before' && <button onClick={() => setStep('open')}>保存</button>}</main>
          <button>关闭提示</button>
        </div>
        {step === 'open' && <Dialog width="alert" title="已保存" onClose={() => setStep('after')} />}
      </>
    );
  }
  const screen = await render(<Page />);
  await screen.getByText('保存').click();
  await userEvent.keyboard('{Escape}');
  await expect.element(screen.getByRole('main')).toHaveFocus();
});

function Popover() {
  const [isOpen, setIsOpen] = useState(false);
  // React's blur event bubbles, so the wrapper hears of every move. Only a move to the inner
  // button keeps the popover open; with any other target, or none, it closes.
  return (
    <>
      <div onFocus={() => setIsOpen(true)} onBlur={({ relatedTarget }) => setIsOpen(relatedTarget?.id === 'inside')}>
        <button type="button">导出</button>
        {isOpen && (
          <button type="button" id="inside">
            导出文件
          </button>
        )}
      </div>
      <button type="button">工具</button>
    </>
  );
}

test('the Tab key leads out of a popover that closes behind it', async () => {
  const screen = await render(<Popover />);
  await userEvent.keyboard('{Tab}{Tab}');
  await expect.element(screen.getByText('导出文件')).toHaveFocus();
  // This Tab removes the very button it starts from. The focus has already found its next place,
  // and the removal must not draw it back to 导出.
  await userEvent.keyboard('{Tab}');
  await expect.element(screen.getByText('工具')).toHaveFocus();
});

test('what is disabled for a while has the focus again afterwards, unless the user has gone on', async () => {
  const screen = await render(
    <p>
      <button type="button">保存</button>
      <button type="button">删除</button>
    </p>,
  );
  const save = screen.getByText('保存').element() as HTMLButtonElement;
  const disable = async (isDisabled: boolean): Promise<void> => {
    save.disabled = isDisabled;
    // Leaves time for the browser and the focus keeper to react to the change before the next
    // step.
    await new Promise((next) => setTimeout(next, 100));
  };
  save.focus();
  await disable(true);
  await disable(false);
  expect(document.activeElement).toBe(save);

  // The second round differs in one key: Tab moves on to 删除 during the pause, so enabling 保存 again
  // must not take the focus back.
  await disable(true);
  await userEvent.keyboard('{Tab}');
  await disable(false);
  expect(document.activeElement).toBe(screen.getByText('删除').element());
});

test('what was disabled before it went leaves the focus to the same control beside it', async () => {
  const screen = await render(<Entries />);
  const remove = screen.getByText('移除乙').element() as HTMLButtonElement;
  remove.focus();
  remove.disabled = true;
  await new Promise((next) => setTimeout(next, 100));
  // A disabled button ignores click(), so it is enabled just before. The removal follows at once,
  // after a pause in which the button could have lost the focus.
  remove.disabled = false;
  remove.click();
  await expect.element(screen.getByText('移除丙')).toHaveFocus();
});

test('a control that stands alone leaves the focus to the next, which stays a stop of the Tab key', async () => {
  const screen = await render(
    <p>
      <button type="button">取消</button>
      <button type="button">生成</button>
    </p>,
  );
  const cancel = screen.getByText('取消').element() as HTMLElement;
  cancel.focus();
  cancel.remove();
  await expect.element(screen.getByText('生成')).toHaveFocus();
  // With a tabIndex of -1 the button could still hold the focus given by script, but the Tab key
  // would pass it by later.
  expect((screen.getByText('生成').element() as HTMLElement).tabIndex).toBe(0);
});

test('a screen that takes the place of another leaves no focus to its backdrop', async () => {
  function App() {
    const [isSignedIn, setIsSignedIn] = useState(false);
    if (!isSignedIn) return <button onClick={() => setIsSignedIn(true)}>登录</button>;
    // The backdrop comes first in the document, so taking the first element would put the focus on
    // something hidden from assistive technology.
    return (
      <>
        <div aria-hidden>背景</div>
        <main>工作台</main>
      </>
    );
  }
  const screen = await render(<App />);
  await screen.getByText('登录').click();
  await expect.element(screen.getByRole('main')).toHaveFocus();
});

// Both ways end with a text field in place of the pressed button, once directly and once through a
// dialog. The focus has to go to main, since in the field the "q" would become text.
test.for(['打开', '询问'])(
  'a text field is not written into by keys that were meant for the page, after %s',
  async (way) => {
    function Page() {
      const [step, setStep] = useState('start');
      return (
        <>
          <main>
            {step === 'open' ? (
              <textarea aria-label="要求" />
            ) : (
              <p>
                <button onClick={() => setStep('open')}>打开</button>
                <button onClick={() => setStep('asked')}>询问</button>
              </p>
            )}
          </main>
          {step === 'asked' && (
            <Dialog width="alert" title="打开照片？" onClose={() => setStep('start')}>
              <button onClick={() => setStep('open')}>确定</button>
            </Dialog>
          )}
        </>
      );
    }
    const screen = await render(<Page />);
    await screen.getByText(way).click();
    if (way === '询问') await screen.getByText('确定').click();
    await expect.element(screen.getByRole('main')).toHaveFocus();
    await userEvent.keyboard('q');
    await expect.element(screen.getByRole('textbox')).toHaveValue('');
  },
);
