/*
 * Draws a panel into a host element of the page through a portal and keeps it beside its anchor.
 * Each resize or scroll that may move either one schedules a measurement, whose result becomes the
 * panel's inline position. A second effect takes the focus in when the panel opens and gives it
 * back when it goes, unless a press outside closed it; the `returnsFocus` ref carries that
 * decision from the press to the cleanup.
 */
import {
  type ReactNode,
  type RefObject,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { createPortal } from 'react-dom';
import styles from './AnchoredConfigPopover.module.css';
import { classNames } from './classNames.ts';
import {
  computeAnchoredPopoverPlacement,
  type PopoverPlacement,
  type Rectangle,
} from './computeAnchoredPopoverPlacement.ts';
import { useEscape } from './useEscape.ts';
import { focusableSelector } from './useModal.ts';
import { useOutsidePointer } from './useOutsidePointer.ts';

export const configPopoverSizes = {
  compact: { width: 480, maxHeight: 360 },
  medium: { width: 620, maxHeight: 460 },
  wide: { width: 760, maxHeight: 520 },
};

/** Marks the page that a popover must stay inside, and the element in it that takes the popovers. */
const popoverPageSelector = '[data-popover-page]';
const popoverHostSelector = '[data-popover-host]';

interface AnchoredConfigPopoverProps {
  /** The button that opens the popover and by which it stands. */
  anchorRef: RefObject<HTMLElement | null>;
  onClose: () => void;
  size?: keyof typeof configPopoverSizes;
  id?: string;
  ariaLabel: string;
  className?: string;
  children: ReactNode;
}

const margin = 12;

/**
 * The room left for a popover is where the visible viewport and the page overlap, less the margin,
 * and below the title bar. With a viewport of 1280 by 800, a page from left 200 and top 40 to the
 * far corner, and a title bar ending at 40, the top is max(12, 48, 52) = 52, the left 212, the
 * right 1268 and the bottom 788.
 */
function measureBoundary(): Rectangle {
  const { offsetTop = 0, offsetLeft = 0, width = innerWidth, height = innerHeight } = window.visualViewport ?? {};
  const viewport = { top: offsetTop, right: offsetLeft + width, bottom: offsetTop + height, left: offsetLeft };
  const page = document.querySelector(popoverPageSelector)?.getBoundingClientRect() ?? viewport;
  const titleBarBottom = document.querySelector('[data-title-bar]')?.getBoundingClientRect().bottom ?? 0;
  return {
    top: Math.max(viewport.top + margin, titleBarBottom + 8, page.top + margin),
    right: Math.min(viewport.right, page.right) - margin,
    bottom: Math.min(viewport.bottom, page.bottom) - margin,
    left: Math.max(viewport.left, page.left) + margin,
  };
}

/**
 * With no placement yet the first comparison fails, as undefined equals no number, so the later
 * lines never read from null.
 */
function isSamePlacement(one: PopoverPlacement | null, other: PopoverPlacement): boolean {
  return (
    one?.top === other.top &&
    one.left === other.left &&
    one.width === other.width &&
    one.maxHeight === other.maxHeight &&
    one.placement === other.placement
  );
}

const findHost = (): Element | null => document.querySelector(`${popoverPageSelector} ${popoverHostSelector}`);
/**
 * Nothing announces a new host; the store hook looks again by itself when it draws and after it
 * commits. It stands outside the component to stay the same function, which spares a new
 * subscription at each drawing.
 */
const watchNothing = () => () => undefined;

/** Settings that hang from a button of a page. It is open while it is drawn; give each panel a `key` of its own. */
export function AnchoredConfigPopover(props: AnchoredConfigPopoverProps) {
  // Looked for again after the first drawing, since the page may come together with its popover.
  const host = useSyncExternalStore(watchNothing, findHost, () => null);
  return host && createPortal(<Popover {...props} />, host);
}

function Popover({
  anchorRef,
  onClose,
  size = 'medium',
  id,
  ariaLabel,
  className,
  children,
}: AnchoredConfigPopoverProps) {
  const generatedId = useId();
  const popoverRef = useRef<HTMLDivElement>(null);
  const returnsFocus = useRef(true);
  const [placement, setPlacement] = useState<PopoverPlacement | null>(null);
  const { width, maxHeight } = configPopoverSizes[size];
  // Until the first measurement it has a provisional place, without the `positioned` class. The
  // width leaves 12 at each side: `medium` in a window 500 wide gets min(620, 476) = 476.
  const { placement: side, ...position } = placement ?? {
    top: 0,
    left: 0,
    width: Math.max(0, Math.min(width, innerWidth - 24)),
    maxHeight,
    placement: 'bottom',
  };

  useLayoutEffect(() => {
    const anchor = anchorRef.current;
    const popover = popoverRef.current;
    if (!anchor || !popover) return;
    let frame = 0;
    const measure = () => {
      // `scrollHeight` tells the height of the whole content even while the maximum height cuts
      // the panel off, so it can grow again when there is room.
      const next = computeAnchoredPopoverPlacement({
        anchor: anchor.getBoundingClientRect(),
        panelWidth: configPopoverSizes[size].width,
        panelHeight: Math.max(popover.scrollHeight, popover.offsetHeight),
        preferredMaxHeight: configPopoverSizes[size].maxHeight,
        boundary: measureBoundary(),
      });
      // Keeping the old object spares a drawing. A new one for equal numbers would draw the panel
      // again after each measurement.
      setPlacement((current) => (isSamePlacement(current, next) ? current : next));
    };
    // Many events before the next frame end in one measurement, since each cancels the one that
    // was waiting.
    const schedule = () => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(measure);
    };
    // Scrolling the panel's own content doesn't move the anchor. The listener captures because
    // scroll events of inner elements don't bubble up to the document.
    const scheduleAfterScroll = (event: Event) => {
      if (!(event.target instanceof Node && popover.contains(event.target))) schedule();
    };
    schedule();
    const sizes = new ResizeObserver(schedule);
    sizes.observe(anchor);
    sizes.observe(popover);
    const listening = new AbortController();
    const { signal } = listening;
    window.addEventListener('resize', schedule, { signal });
    document.addEventListener('scroll', scheduleAfterScroll, { capture: true, signal });
    window.visualViewport?.addEventListener('resize', schedule, { signal });
    window.visualViewport?.addEventListener('scroll', schedule, { signal });
    return () => {
      cancelAnimationFrame(frame);
      sizes.disconnect();
      listening.abort();
    };
  }, [anchorRef, size]);

  useEffect(() => {
    // Remembered now, since the ref may already be empty when the cleanup runs.
    const anchor = anchorRef.current;
    returnsFocus.current = true;
    const frame = requestAnimationFrame(() => {
      const popover = popoverRef.current;
      const chosen = popover?.querySelector<HTMLElement>(
        ':is([aria-selected="true"], [aria-checked="true"], [aria-pressed="true"]):enabled',
      );
      // The chosen option comes first, then the first element that can take the focus, then the
      // panel itself, which can by its `tabIndex` of -1.
      (chosen ?? popover?.querySelector<HTMLElement>(focusableSelector) ?? popover)?.focus();
    });
    return () => {
      cancelAnimationFrame(frame);
      // Waits a frame for the panel to be gone, and leaves the focus alone if the anchor has left
      // the page too.
      if (returnsFocus.current) requestAnimationFrame(() => anchor?.isConnected && anchor.focus());
    };
  }, [anchorRef]);

  useEscape(onClose);
  useOutsidePointer(
    (target) => {
      const isBelowDialog = popoverRef.current?.closest('[inert]'); // it waits there for the dialog's end
      // The anchor counts as inside, or a press on it could close the panel here and its click
      // open it again.
      return Boolean(isBelowDialog || popoverRef.current?.contains(target) || anchorRef.current?.contains(target));
    },
    () => {
      // The focus belongs to whatever was pressed. This must be set before `onClose`, because the
      // cleanup that follows reads it.
      returnsFocus.current = false;
      // A field commits what was typed when it loses the focus, which it can't once it is gone.
      const focused = document.activeElement;
      if (focused instanceof HTMLElement && popoverRef.current?.contains(focused)) focused.blur();
      onClose();
    },
  );

  return (
    <div
      ref={popoverRef}
      id={id ?? generatedId}
      role="dialog"
      aria-label={ariaLabel}
      tabIndex={-1}
      data-placement={side}
      className={classNames('floating', styles.popover, placement && styles.positioned, className)}
      style={position}
    >
      {children}
    </div>
  );
}
