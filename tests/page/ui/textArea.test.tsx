/*
 * Types into a field, lets a button replace the text from outside, and steps back and forth with
 * undo and redo. Each value must come through the parent's state, as the field is controlled.
 */
import { useState } from 'react';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { TextArea } from '../../../renderer/ui/TextArea.tsx';

test('undo brings the own words back after the app has filled the field', async () => {
  const typed: string[] = [];
  function Prompt() {
    const [text, setText] = useState('');
    // Only edits reported by the field pass through here. The template button sets the state
    // directly, so its text can never be recorded by that click.
    const change = (value: string): void => {
      typed.push(value);
      setText(value);
    };
    return (
      <>
        <TextArea
          aria-label="提示词"
          isFilledByApp
          value={text}
          maxLength={20}
          onChange={(event) => change(event.target.value)}
        />
        <button type="button" onClick={() => setText('白底主图\n居中')}>
          模板
        </button>
      </>
    );
  }
  const screen = await render(<Prompt />);
  const field = screen.getByRole('textbox');
  await field.click();
  await userEvent.keyboard('mine');
  await screen.getByRole('button').click();
  await expect.element(field).toHaveValue('白底主图\n居中');
  await expect.element(screen.getByRole('button')).toHaveFocus();
  expect(typed.at(-1)).toBe('mine'); // the app's own text is no edit of the user's

  await userEvent.keyboard('{Control>}z{/Control}');
  await expect.element(field).toHaveValue('mine');
  // The counter follows the restored text: "mine" has 4 of the 20 characters allowed.
  await expect.element(screen.getByText('4 / 20')).toBeVisible();
  await userEvent.keyboard('{Control>}y{/Control}');
  await expect.element(field).toHaveValue('白底主图\n居中');
});
