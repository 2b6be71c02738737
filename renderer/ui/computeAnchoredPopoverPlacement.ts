/** In viewport pixels. */
export interface Rectangle {
  top: number;
  right: number;
  bottom: number;
  left: number;
}

export interface PopoverPlacement {
  top: number;
  left: number;
  width: number;
  maxHeight: number;
  /** `bottom` hangs below the anchor, `top` stands above it. */
  placement: 'bottom' | 'top';
}

interface PlacementInput {
  anchor: Rectangle;
  panelWidth: number;
  /** The height that the content would take by itself. */
  panelHeight: number;
  preferredMaxHeight: number;
  /** What the popover must not leave. */
  boundary: Rectangle;
  gap?: number;
}

/** Below the anchor when it fits there or has the more room there, else above; never outside the boundary. */
export function computeAnchoredPopoverPlacement({
  anchor,
  panelWidth,
  panelHeight,
  preferredMaxHeight,
  boundary,
  gap = 8,
}: PlacementInput): PopoverPlacement {
  const width = Math.min(panelWidth, Math.max(0, boundary.right - boundary.left));
  const spaceBelow = Math.max(0, boundary.bottom - anchor.bottom - gap);
  const spaceAbove = Math.max(0, anchor.top - boundary.top - gap);
  const hangs = Math.min(panelHeight, preferredMaxHeight) <= spaceBelow || spaceBelow >= spaceAbove;
  const maxHeight = Math.max(0, Math.min(preferredMaxHeight, hangs ? spaceBelow : spaceAbove));
  const height = Math.min(panelHeight, maxHeight);

  const alignedLeft = anchor.left + width <= boundary.right ? anchor.left : anchor.right - width;
  const alignedTop = hangs ? anchor.bottom + gap : anchor.top - gap - height;
  return {
    top: Math.max(boundary.top, Math.min(alignedTop, Math.max(boundary.top, boundary.bottom - height))),
    left: Math.max(boundary.left, Math.min(alignedLeft, boundary.right - width)),
    width,
    maxHeight,
    placement: hangs ? 'bottom' : 'top',
  };
}
