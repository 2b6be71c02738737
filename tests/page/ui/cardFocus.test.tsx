import { useRef, useState } from 'react';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { useCardFocus } from '../../../renderer/ui/useCardFocus.ts';

function Cards() {
  const [names, setNames] = useState(['甲', '乙', '丙', '丁', '戊']);
  const listRef = useRef<HTMLUListElement>(null);
  useCardFocus(listRef);
  return (
    <>
      <ul ref={listRef} style={{ display: 'grid', gridTemplateColumns: 'repeat(2, 100px)' }}>
        {names.map((name) => (
          <li key={name}>
            <button type="button">{name}</button>
            <button type="button" onClick={() => setNames(names.filter((other) => other !== name))}>
              删除{name}
            </button>
          </li>
        ))}
      </ul>
      <button type="button">之后</button>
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
  await press('ArrowDown', '丙');
  await press('ArrowRight', '丁');
  await press('Tab', '删除丁');
  await press('Enter', '戊');
  await press('Home', '甲');
  await press('End', '戊');
  await press('Tab', '删除戊');
  await press('Tab', '之后');
});
