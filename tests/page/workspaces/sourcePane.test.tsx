/*
 * Checks in a browser that keyboard focus finds a useful place when choosing a picture fills an
 * empty source pane. `Pane` keeps the images in React state, so the pane's own callbacks move it
 * from empty to filled, while `keepFocus` runs from before the render until `end` is called.
 */
import { useState } from 'react';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { ImportedImage } from '../../../shared/records/images.ts';
import { keepFocus } from '../../../renderer/ui/keepFocus.ts';
import { SourcePane } from '../../../renderer/workspaces/SourcePane.tsx';
import { createImage } from '../../doubles/openTestPage.ts';

const texts = { picture: '商品图', count: '', emptyTitle: '', emptyNote: '', addTitle: '', addNote: '' };

/**
 * Each choice appends an image named by the current length, 0.png and then 1.png, and the newest
 * becomes active. With an empty list `at(-1)` gives undefined, so nothing is active.
 */
function Pane() {
  const [images, setImages] = useState<ImportedImage[]>([]);
  const ignore = (): void => undefined;
  return (
    <SourcePane
      images={images}
      activeImage={images.at(-1)}
      texts={{ ...texts, preview: '', list: '' }}
      isDropTarget={false}
      onDropTargetChange={ignore}
      onChoose={() => setImages([...images, createImage(`${images.length}.png`)])}
      onDrop={ignore}
      onSelect={ignore}
      onPreview={ignore}
      onRemove={ignore}
      onClear={() => setImages([])}
    />
  );
}

test('another press of the Enter key after choosing pictures keeps them', async () => {
  const end = keepFocus();
  const screen = await render(<Pane />);
  const preview = screen.getByRole('button', { name: '预览当前商品图' });
  screen.getByRole('button', { name: '添加图片' }).element().focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(preview).toHaveFocus();
  // This press goes to whatever holds the focus. Had it landed on a control that calls `onClear`,
  // the list would be empty again and the preview button gone.
  await userEvent.keyboard('{Enter}');
  await expect.element(preview).toBeVisible();
  await screen.getByRole('button', { name: '添加图片' }).click(); // which stays in its place now
  await expect.element(screen.getByRole('list')).toBeVisible();
  await expect.element(preview).toHaveFocus();
  end();
});
