/*
 * Opens the template menu inside a clickable card and closes it in three ways: by Escape, by a
 * press outside and by taking a template. Only the last may hand over a prompt, and none of the
 * clicks in the menu may reach the card.
 */
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { PromptTemplateMenu } from '../../../renderer/workspaces/templates/PromptTemplateMenu.tsx';

test('a template is taken from the menu without the card around it noticing', async () => {
  const onUse = vi.fn<(prompt: string) => void>();
  const onCardClick = vi.fn<() => void>();
  const screen = await render(
    <div>
      <p>页面</p>
      {/* oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- a node card */}
      <div style={{ marginLeft: 400 }} onClick={onCardClick}>
        <PromptTemplateMenu mediaType="image" onUse={onUse} />
      </div>
    </div>,
  );
  const menu = screen.getByText('模板', { exact: true });
  const template = screen.getByRole('button', { name: /白底主图/ });
  await menu.click();
  await expect.element(template).toBeVisible();
  expect(screen.getByRole('button', { name: /自定义/ }).elements()).toEqual([]);
  await userEvent.keyboard('{Escape}');
  await expect.element(template).not.toBeInTheDocument();
  await menu.click();
  // This paragraph lies outside the card, so the press cannot itself cause the card click that is
  // ruled out at the end.
  await screen.getByText('页面').click();
  await expect.element(template).not.toBeInTheDocument();
  await menu.click();
  await template.click();
  await expect.element(template).not.toBeInTheDocument();
  // A single call for the whole sequence also proves that Escape and the outside press chose
  // nothing.
  expect(onUse.mock.calls).toEqual([[expect.stringContaining('白底主图')]]);
  expect(onCardClick).not.toHaveBeenCalled();
});
