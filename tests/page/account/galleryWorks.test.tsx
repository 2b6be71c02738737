import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { GalleryWorks } from '../../../renderer/account/gallery/GalleryWorks.tsx';
import type { GalleryItem } from '../../../shared/records/library.ts';

afterEach(() => void vi.unstubAllGlobals());

const nothing = (): void => undefined;
const items = ['一', '二', '三'].map(
  (title, sortOrder) => ({ id: title, title, sortOrder, imagePath: '' }) as GalleryItem,
);

test('a card is moved by its title, and not by what can be pressed on it', async () => {
  vi.stubGlobal('lensmora', { toFileUrl: () => 'data:,' });
  const onReorder = vi.fn<(moved: readonly GalleryItem[]) => void>();
  const screen = await render(
    <GalleryWorks
      items={items}
      selectedIds={new Set()}
      onSelectedIdsChange={nothing}
      onPreview={nothing}
      onCompare={nothing}
      onImportImages={nothing}
      onReorder={onReorder}
      onRemove={nothing}
      onOpenPersonalCanvasRepair={nothing}
    />,
  );
  const [first, , third] = screen.getByRole('article').elements();
  /** As the browser tells it: the card is what is dragged, wherever it was pressed. */
  const dragFrom = (pressed: Element): void => {
    const dataTransfer = new DataTransfer();
    const send = (target: Element, type: string): boolean =>
      target.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer }));
    pressed.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
    if (send(first!, 'dragstart')) send(third!, 'drop');
  };
  dragFrom(first!.querySelector('input')!);
  dragFrom(first!.querySelector('img')!);
  expect(onReorder).not.toHaveBeenCalled();
  dragFrom(first!.querySelector('strong')!);
  expect(onReorder.mock.calls[0]?.[0].map(({ id }) => id)).toEqual(['二', '三', '一']);
});
