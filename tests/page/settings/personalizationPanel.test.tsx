/*
 * Plays through a race in the personalization panel, where a slow picture must not replace a
 * background chosen after it. One upload first runs to its end, then a second is held at reading
 * its bytes while another background is clicked.
 */
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { defaultPersonalizationPreferences } from '../../../renderer/settings/personalization/PersonalizationPreferences.ts';
import {
  PersonalizationPanel,
  type PersonalizationPanelProps,
} from '../../../renderer/settings/personalization/PersonalizationPanel.tsx';

async function createPicture(): Promise<File> {
  const canvas = new OffscreenCanvas(300, 200);
  canvas.getContext('2d')?.fillRect(0, 0, 1, 1);
  return new File([await canvas.convertToBlob()], 'a.png', { type: 'image/png' });
}

test('a background that is chosen meanwhile drops the picture that is still being prepared', async () => {
  const onChange = vi.fn<PersonalizationPanelProps['onChange']>();
  const screen = await render(
    <PersonalizationPanel
      preferences={defaultPersonalizationPreferences}
      error=""
      onChange={onChange}
      onReset={() => undefined}
    />,
  );
  const picture = await createPicture();
  const chooser = screen.getByLabelText('选择背景图片');
  await chooser.upload(picture);
  await vi.waitUntil(() => onChange.mock.lastCall?.[0].background === 'custom');
  // The first upload proved that pictures do reach onChange; its calls must not count below.
  onChange.mockClear();

  // The file's bytes arrive when the test lets them.
  const bytes = Promise.withResolvers<ArrayBuffer>();
  const encode = vi.spyOn(HTMLCanvasElement.prototype, 'toDataURL');
  const read = vi.spyOn(File.prototype, 'arrayBuffer').mockReturnValueOnce(bytes.promise);
  await chooser.upload(picture);
  await screen.getByRole('button', { name: /极光/ }).click();
  // A slice is a plain Blob, so this read bypasses the spy on File.prototype.
  bytes.resolve(await picture.slice().arrayBuffer());
  // The picture is dropped only after encoding, so checking earlier would prove nothing.
  await expect.poll(() => encode.mock.results.length).toBe(1);
  read.mockRestore();
  encode.mockRestore();
  expect(onChange.mock.calls).toEqual([[{ background: 'aurora' }]]);
});
