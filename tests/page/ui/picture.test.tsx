import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { Picture } from '../../../renderer/ui/Picture.tsx';

test('a picture that can no longer be read says which one it was, and is still known as a picture', async () => {
  const screen = await render(<Picture src="data:image/png,gone" alt="白色陶瓷杯" />);
  await expect.element(screen.getByText('白色陶瓷杯')).toBeVisible();
  await expect.element(screen.getByRole('img', { name: '白色陶瓷杯' })).toBeInTheDocument();
});

test('a picture takes the copy that is sharp at its size, and its own pixels where they are looked at', async () => {
  const src = 'vantelo-media://file/cup.png';
  const draw = (width: number, isWhole: boolean) => (
    <div style={{ width }}>
      <Picture src={src} alt="杯子" isWhole={isWhole} />
    </div>
  );
  const screen = await render(draw(138, false));
  const picture = screen.getByRole('img').element() as HTMLImageElement;
  await expect.poll(() => picture.currentSrc).toBe(`${src}?width=320`);
  await screen.rerender(draw(700, false));
  await expect.poll(() => picture.currentSrc).toBe(`${src}?width=1280`);
  await screen.rerender(draw(700, true));
  await expect.poll(() => picture.currentSrc).toBe(src);
});
