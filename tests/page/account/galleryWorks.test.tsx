/*
 * Renders a gallery of three works whose handlers do nothing, and lets each test put a spy in
 * place of the one it is about. One test goes through the context menu of a picture, the other
 * sends drag events by hand to see which parts of a card may start a move. The stubbed bridge must
 * be there before rendering, since it gives the pictures their address.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import type { ComponentProps } from 'react';
import { GalleryWorks } from '../../../renderer/account/gallery/GalleryWorks.tsx';
import type { GalleryItem } from '../../../shared/records/library.ts';

beforeEach(() => void vi.stubGlobal('lensmora', { toFileUrl: () => 'data:,' }));
afterEach(() => void vi.unstubAllGlobals());

const nothing = (): void => undefined;
const items = ['一', '二', '三'].map(
  (title, sortOrder) => ({ id: title, title, sortOrder, imagePath: '' }) as GalleryItem,
);

/**
 * The given props are spread last, so they win over the handlers that do nothing.
 */
const renderGallery = (props: Partial<ComponentProps<typeof GalleryWorks>>) =>
  render(
    <GalleryWorks
      items={items}
      selectedIds={[]}
      onSelectedIdsChange={nothing}
      onPreview={nothing}
      onCompare={nothing}
      onImportImages={nothing}
      onReorder={nothing}
      onRemove={nothing}
      onOpenPersonalCanvasRepair={nothing}
      {...props}
    />,
  );

test('the right button on a picture offers to retouch it', async () => {
  const onOpenPersonalCanvasRepair = vi.fn<(source: object) => void>();
  const screen = await renderGallery({ onOpenPersonalCanvasRepair });
  await screen.getByRole('img', { name: '二' }).click({ button: 'right' });
  await screen.getByText('进入个人画布修复').click();
  expect(onOpenPersonalCanvasRepair).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ title: '二' }));
  await expect.element(screen.getByText('进入个人画布修复')).not.toBeInTheDocument();
});

test('a card is moved by its title, and not by what can be pressed on it', async () => {
  const onReorder = vi.fn<(moved: readonly GalleryItem[]) => void>();
  const screen = await renderGallery({ onReorder });
  const [first, , third] = screen.getByRole('article').elements();
  /** As the browser tells it: the card is what is dragged, wherever it was pressed. */
  const dragFrom = (pressed: Element): void => {
    const dataTransfer = new DataTransfer();
    const send = (target: Element, type: string): boolean =>
      target.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer }));
    // The press is sent ahead of the drag because dragstart is aimed at the card and so doesn't
    // tell which element inside it was pressed.
    pressed.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
    // dispatchEvent returns false once a listener has cancelled the event, so a refused dragstart
    // is followed by no drop.
    if (send(first!, 'dragstart')) send(third!, 'drop');
  };
  dragFrom(first!.querySelector('input')!);
  dragFrom(first!.querySelector('img')!);
  expect(onReorder).not.toHaveBeenCalled();
  dragFrom(first!.querySelector('strong')!);
  // 一 dropped on 三 takes its place and the others move up: 一二三 becomes 二三一.
  expect(onReorder.mock.calls[0]?.[0].map(({ id }) => id)).toEqual(['二', '三', '一']);
});
