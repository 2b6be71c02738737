/*
 * Gives a picture a one-entry menu at the pointer: openMenu handles the mouse event and stores the
 * place, and the caller must also render menu, which is null while closed.
 */
import { Brush } from 'lucide-react';
import { type MouseEvent, useState } from 'react';
import type { Rectangle } from '../ui/computeAnchoredPopoverPlacement.ts';
import { Menu } from '../ui/Menu.tsx';

/** The menu of the right button on a picture. */
export function usePictureMenu(retouch: () => void) {
  const [anchor, setAnchor] = useState<Rectangle | null>(null);
  const openMenu = (event: MouseEvent): void => {
    event.preventDefault();
    const { clientX: x, clientY: y } = event;
    // A rectangle without extent makes the pointer itself the anchor.
    setAnchor({ top: y, right: x, bottom: y, left: x });
  };
  const menu = anchor && (
    <Menu
      label="图片"
      anchor={anchor}
      entries={[{ label: '进入个人画布修复', icon: Brush, onSelect: retouch }]}
      onClose={() => setAnchor(null)}
    />
  );
  return { openMenu, menu };
}
