/*
 * Takes a lazily loaded screen through one failed and one successful load: first the alert with
 * its retry button, then the loading status, and at last the loaded component with the props it
 * was given.
 */
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { createLazyScreen } from '../../../renderer/ui/createLazyScreen.tsx';
import { createGate } from '../../doubles/createGate.ts';

test('a screen whose code does not arrive can be asked for again', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const gate = createGate();
  const load = vi
    .fn<() => Promise<{ default: (props: { name: string }) => string }>>()
    .mockRejectedValueOnce(new Error('offline'))
    .mockImplementation(async () => {
      // The second load hangs at the gate, so the loading status is still on the page when it is
      // looked for.
      await gate.opened;
      return { default: ({ name }) => `你好，${name}` };
    });
  const Screen = createLazyScreen(load, '设置');
  const screen = await render(<Screen name="安娜" />);
  await expect.element(screen.getByRole('alert')).toHaveTextContent('暂时无法打开设置，请重试。');
  await screen.getByRole('button', { name: '重试加载' }).click();
  await expect.element(screen.getByRole('status')).toHaveTextContent('正在加载设置…');
  gate.open();
  await expect.element(screen.getByText('你好，安娜')).toBeVisible();
  expect(load).toHaveBeenCalledTimes(2);
  log.mockRestore();
});
