import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { Picture } from '../../../renderer/ui/Picture.tsx';

test('a picture that can no longer be read says which one it was, and is still known as a picture', async () => {
  const screen = await render(<Picture src="data:image/png,gone" alt="白色陶瓷杯" />);
  await expect.element(screen.getByText('白色陶瓷杯')).toBeVisible();
  await expect.element(screen.getByRole('img', { name: '白色陶瓷杯' })).toBeInTheDocument();
});
