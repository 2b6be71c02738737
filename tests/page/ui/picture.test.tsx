/*
 * Checks what a picture shows when its source can't be read, which copy it loads for its size, and
 * that it becomes visible even if it had loaded in a hidden tab. The results are polled, because
 * the browser chooses and loads the source in its own time.
 */
import { Activity } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { Picture } from '../../../renderer/ui/Picture.tsx';

test('a picture that can no longer be read says which one it was, and is still known as a picture', async () => {
  // The data URL holds no image, so loading fails and the alternative text has to take its place.
  const screen = await render(<Picture src="data:image/png,gone" alt="白色陶瓷杯" />);
  await expect.element(screen.getByText('白色陶瓷杯')).toBeVisible();
  await expect.element(screen.getByRole('img', { name: '白色陶瓷杯' })).toBeInTheDocument();
});

test('a picture takes the copy that is sharp at its size, and its own pixels where they are looked at', async () => {
  const src = 'vantelo-media://file/cup.png';
  // The box around the picture sets its width: 138 pixels lead to the 320 copy and 700 to the 1280
  // one, while isWhole asks for the plain address without a width.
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

/** So long that the browser has a turn before the tab with it stands. */
function SlowNeighbour() {
  // Blocks for 20 ms, so the ten in the tab add up to at least 200 ms of rendering.
  for (const end = performance.now() + 20; performance.now() < end;);
  return null;
}

test('a picture that came before its tab was opened shows at once', async () => {
  const draw = (mode: 'hidden' | 'visible') => (
    <Activity mode={mode}>
      <Picture src="data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' width='4' height='4'/>" alt="杯子" />
      {Array.from({ length: 10 }, (_, index) => (
        <SlowNeighbour key={index} />
      ))}
    </Activity>
  );
  const field = document.body.appendChild(document.createElement('div'));
  const root = createRoot(field); // as in the app: the test library's own gives the browser no turn
  onTestFinished(() => {
    root.unmount();
    field.remove();
  });
  root.render(draw('hidden'));
  const picture = () => document.querySelector<HTMLImageElement>('img[alt="杯子"]');
  // The load is over while the tab is still hidden. Activity runs no effects for hidden children,
  // so the picture can't count on an effect having seen the load event.
  await expect.poll(() => picture()?.complete).toBe(true);
  root.render(draw('visible'));
  await expect.poll(() => getComputedStyle(picture()!).opacity).toBe('1');
});
