/*
 * Mounts the app's dialogs, menu and settings popover in a real browser and checks who has the
 * focus, what Escape closes and which callbacks run. Small host components hold the open state,
 * because these layers only report that they want to close and the host has to take them away.
 * Real key presses go to whatever has the focus, so most tests first wait for the focus and only
 * then press a key. Promises that the tests settle themselves stand for slow or failing work.
 */
import { useRef, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AppConfirmationDialog } from '../../../renderer/app-shell/AppConfirmationDialog.tsx';
import { DeleteResultDialog } from '../../../renderer/works/DeleteResultDialog.tsx';
import type {
  AppConfirmationRequest,
  DeleteResultChoice,
  DeleteResultTarget,
} from '../../../renderer/works/dialogRequests.ts';
import { NotificationViewport } from '../../../renderer/ui/NotificationViewport.tsx';
import { AnchoredConfigPopover } from '../../../renderer/ui/AnchoredConfigPopover.tsx';
import { Dialog } from '../../../renderer/ui/Dialog.tsx';
import { Menu } from '../../../renderer/ui/Menu.tsx';

const escape = () => userEvent.keyboard('{Escape}');

/**
 * The menu is rendered inside the dialog, so two layers can be open at once, while the notice is a
 * sibling of both. Each layer has its own state, which shows exactly which one an Escape has
 * closed.
 */
function Page() {
  const [isOpen, setIsOpen] = useState(false);
  const [hasMenu, setHasMenu] = useState(false);
  return (
    <>
      <button type="button" onClick={() => setIsOpen(true)}>
        打开
      </button>
      <NotificationViewport>
        <button type="button" style={{ pointerEvents: 'auto' }}>
          关闭提示
        </button>
      </NotificationViewport>
      {isOpen && (
        <Dialog width="alert" title="标题" onClose={() => setIsOpen(false)}>
          <button type="button" data-safe onClick={() => setHasMenu(true)}>
            菜单
          </button>
          {hasMenu && (
            <Menu
              label="操作"
              anchor={{ top: 200, right: 300, bottom: 230, left: 200 }}
              entries={[{ label: '复制', onSelect: () => undefined }]}
              onClose={() => setHasMenu(false)}
            />
          )}
        </Dialog>
      )}
    </>
  );
}

test('a dialog takes the page, leaves the notices, and gives the focus back; Escape closes the topmost layer', async () => {
  const screen = await render(<Page />);
  const opener = screen.getByText('打开');
  await opener.click();
  await expect.element(screen.getByText('菜单')).toHaveFocus();
  // An inert ancestor, or the button's own attribute, keeps the opener out of reach behind the
  // dialog. The notice must have none, or it could not be dismissed while a dialog is open.
  expect(opener.element().closest('[inert]')).not.toBeNull();
  expect(screen.getByText('关闭提示').element().closest('[inert]')).toBeNull();

  await screen.getByText('菜单').click();
  await expect.element(screen.getByRole('menuitem', { name: '复制' })).toHaveFocus();
  // One Escape may close one layer only: the menu goes and the dialog stays visible. A key handled
  // by both would end the two together and fail the check for the dialog.
  await escape();
  await expect.element(screen.getByRole('menu')).not.toBeInTheDocument();
  await expect.element(screen.getByRole('dialog')).toBeVisible();
  await escape();
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument();
  await expect.element(opener).toHaveFocus();
  expect(opener.element().closest('[inert]')).toBeNull();
});

test('a dialog that opens while a text is typed is not answered by the next keys', async () => {
  const onClose = vi.fn<() => void>();
  // The dialog mounts as soon as the text is no longer empty, that is after the "a". The space,
  // the "b" and Enter then arrive with the dialog open, and on a focused decision button the space
  // or Enter would press it.
  const Typist = () => {
    const [text, setText] = useState('');
    return (
      <>
        <textarea onChange={(event) => setText(event.currentTarget.value)} />
        {text && <Dialog width="alert" title="标题" decision={{ label: '确认', onTake: onClose }} onClose={onClose} />}
      </>
    );
  };
  const screen = await render(<Typist />);
  await screen.getByRole('textbox').click();
  await userEvent.keyboard('a b{Enter}');
  await expect.element(screen.getByRole('dialog')).toHaveFocus();
  expect(onClose).not.toHaveBeenCalled();
  // The focus is on the dialog element itself, before its first control. Going backwards from
  // there would lead out to the page, so it has to stay within the dialog.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  expect(screen.getByRole('dialog').element().contains(document.activeElement)).toBe(true);
  await escape();
  // The decision and the closing share one mock, so a single call proves that Escape closed once
  // and that no earlier key had taken the decision.
  expect(onClose).toHaveBeenCalledOnce();
});

test('a dialog that would like to be higher than the window keeps its buttons in sight', async () => {
  const screen = await render(
    <>
      <style>{'.high { height: 3000px }'}</style>
      <Dialog
        width="queue"
        title="标题"
        className="high"
        buttons={<button type="button">开始</button>}
        onClose={() => undefined}
      />
    </>,
  );
  // The class asks for 3000 pixels, far more than the window has. The lower edge of the button
  // must still lie above the window's lower edge, and polling allows for a layout that settles
  // late.
  await expect.poll(() => screen.getByText('开始').element().getBoundingClientRect().bottom).toBeLessThan(innerHeight);
});

test('a confirmation that fails stays with the reason; while it works, Escape does nothing', async () => {
  // Receives the reject function of the promise that onConfirm returns, so the confirmation stays
  // at work until the test lets it fail.
  const work: { fail?: (error: Error) => void } = {};
  // Cancelling is made to fail as well. The request must be settled all the same, or the dialog
  // could not be left.
  const onCancel = vi.fn<() => Promise<void>>(() => Promise.reject(new Error()));
  const request: AppConfirmationRequest & { id: number } = {
    id: 1,
    title: '移出图库？',
    message: '窗边',
    confirmLabel: '移出图库',
    onConfirm: () => new Promise((_resolve, reject) => (work.fail = reject)),
    onCancel,
  };
  const onSettled = vi.fn<(id: number) => void>();
  const screen = await render(<AppConfirmationDialog request={request} onSettled={onSettled} />);
  await expect.element(screen.getByRole('button', { name: '取消' })).toHaveFocus();
  await screen.getByRole('button', { name: '移出图库' }).click();
  await escape();
  expect(onCancel).not.toHaveBeenCalled();
  work.fail?.(new Error('网络连接失败。'));
  await expect.element(screen.getByRole('alert')).toHaveTextContent('网络连接失败。');
  await escape();
  // The first Escape came during the work and was ignored; this one comes after the failure and
  // settles the request once, with its id 1.
  await expect.poll(() => onSettled.mock.calls).toEqual([[1]]);
});

const image: DeleteResultTarget = { mediaType: 'image', resultPath: '/a.png', title: '场景图', detail: '' };

// The tick for permanent deletion belongs to the scope it was made in. Here it is set under the
// recycle bin scope, the scope is changed and changed back, and the button again offers the
// recycle bin, with purgeFromRecycleBin false.
test('what is deleted for good is chosen anew with each scope', async () => {
  const onConfirm = vi.fn<(choice: DeleteResultChoice) => Promise<void>>(() => Promise.resolve());
  const screen = await render(
    <DeleteResultDialog target={{ ...image, jobId: 'job' }} onCancel={() => undefined} onConfirm={onConfirm} />,
  );
  await screen.getByRole('radio', { name: /移入图片回收站/ }).click();
  await screen.getByRole('checkbox').click();
  await expect.element(screen.getByRole('button', { name: '永久删除' })).toBeVisible();
  await screen.getByRole('radio', { name: /仅从当前结果移除/ }).click();
  await screen.getByRole('radio', { name: /移入图片回收站/ }).click();
  await screen.getByRole('button', { name: '移入回收站' }).click();
  expect(onConfirm).toHaveBeenCalledWith({ scope: 'history', purgeFromRecycleBin: false });
});

// The target has no jobId, so there is no history entry that could go to the recycle bin.
test('a result without a history job can only be taken off the page', async () => {
  const screen = await render(
    <DeleteResultDialog target={image} onCancel={() => undefined} onConfirm={() => Promise.resolve()} />,
  );
  await expect.element(screen.getByRole('radio', { name: /移入图片回收站/ })).toBeDisabled();
});

/**
 * The popover is anchored through the ref, and its page and host are marked by data attributes.
 * The 4:5 option is the pressed one and also opens a dialog, so the same host serves the tests on
 * focus and on stacking.
 */
function Workspace({ onClose, startsOpen = false }: { onClose: () => void; startsOpen?: boolean }) {
  const [isOpen, setIsOpen] = useState(startsOpen);
  const [isAsking, setIsAsking] = useState(false);
  const anchorRef = useRef<HTMLButtonElement>(null);
  return (
    <div data-popover-page style={{ height: 600 }}>
      <button ref={anchorRef} type="button" onClick={() => setIsOpen(!isOpen)}>
        比例
      </button>
      <input aria-label="提示词" style={{ position: 'absolute', top: 560 }} />
      {isOpen && (
        <AnchoredConfigPopover
          anchorRef={anchorRef}
          ariaLabel="生成比例"
          size="compact"
          onClose={() => {
            onClose();
            setIsOpen(false);
          }}
        >
          <button type="button">1:1</button>
          <button type="button" aria-pressed onClick={() => setIsAsking(true)}>
            4:5
          </button>
        </AnchoredConfigPopover>
      )}
      <div data-popover-host />
      {isAsking && <Dialog width="alert" title="确认" onClose={() => setIsAsking(false)} />}
    </div>
  );
}

test('a settings popover hangs from its button, begins at the chosen option and gives the focus back on Escape', async () => {
  const onClose = vi.fn<() => void>();
  const screen = await render(<Workspace onClose={onClose} />);
  const anchor = screen.getByRole('button', { name: '比例' });
  await anchor.click();
  await expect.element(screen.getByRole('button', { name: '4:5' })).toHaveFocus();
  const anchorBottom = anchor.element().getBoundingClientRect().bottom;
  // The popover begins 8 pixels below its button: with a button that ends at 30 its top is at 38.
  await expect.poll(() => screen.getByRole('dialog').element().getBoundingClientRect().top).toBe(anchorBottom + 8);
  await escape();
  await expect.element(anchor).toHaveFocus();

  await anchor.click();
  // A click outside closes the popover too, but the focus must stay in the field that was clicked
  // and not return to the button.
  await screen.getByLabelText('提示词').click();
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument();
  await expect.element(screen.getByLabelText('提示词')).toHaveFocus();
  // Opens and closes through the button's own toggle. Escape and the click into the field made the
  // two calls of onClose; a third would mean that the press on the button counted as a click
  // outside, after which the toggle could open the popover again.
  await anchor.click();
  await anchor.click();
  expect(onClose).toHaveBeenCalledTimes(2);
});

test('a settings popover that is open from the start appears with its page', async () => {
  const screen = await render(<Workspace startsOpen onClose={() => undefined} />);
  await expect.element(screen.getByRole('button', { name: '4:5' })).toHaveFocus();
  await expect.element(screen.getByRole('dialog')).toBeVisible();
});

test('a settings popover waits below the dialog that it has opened', async () => {
  const screen = await render(<Workspace startsOpen onClose={() => undefined} />);
  const option = screen.getByRole('button', { name: '4:5' });
  await option.click();
  // The focus can return to the option only if the popover is still mounted, so neither the dialog
  // nor the click in it may have closed it.
  await screen.getByRole('button', { name: '关闭' }).click();
  await expect.element(option).toHaveFocus();
});
