/*
 * Fills the window with a modal dialog around one work and lets the user step to its neighbours.
 * The two steps are worked out on each render and are null where there is nowhere to go; the
 * header buttons, the side buttons and the arrow keys all use these same two, so they agree on
 * what is possible. The frame keeps no place of its own: a step calls onMove, and the owner hands
 * in the new index. Escape closes the frame, unless a focused control has to give the keys back
 * first.
 */
import { ChevronLeft, ChevronRight, X } from 'lucide-react';
import { type ReactNode, useEffect, useEffectEvent, useRef } from 'react';
import { classNames } from '../../ui/classNames.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { IconButton } from '../../ui/IconButton.tsx';
import { useEscape } from '../../ui/useEscape.ts';
import { useModal } from '../../ui/useModal.ts';
import styles from './PreviewFrame.module.css';

/** The way through the list that the shown work belongs to. */
interface PreviewNavigation {
  label: string;
  /** What one step is called, such as "张图片". */
  unit: string;
  /** -1 when the shown work is not in the list. */
  index: number;
  /**
   * The counter in the header reads index + 1, so index 0 of 3 shows "1 / 3".
   */
  count: number;
  /** Moves to the work at this place of the list. */
  onMove: (index: number) => void;
}

interface PreviewFrameProps {
  title: string;
  /**
   * Null leaves out the buttons and the counter, and makes the arrow keys do nothing.
   */
  navigation: PreviewNavigation | null;
  tools: ReactNode;
  /** What is looked at. */
  children: ReactNode;
  facts: ReactNode;
  /** The line below the stage. */
  footer: string;
  /** The focused control keeps its keys. */
  yieldsKeysToControls?: boolean;
  onClose: () => void;
}

/**
 * Elements that may have their own use for the arrow keys. They are matched with closest, so focus
 * on something inside one of them counts too.
 */
const controls = 'input, textarea, select, button, summary, [contenteditable]';

/** A pressed button does its work without taking the keys away from the preview. */
function keepFocusFromButtons(event: MouseEvent): void {
  // Cancelling mousedown stops the browser from moving the focus, while the click still follows.
  // closest also finds the button when the icon inside it was hit.
  if (event.target instanceof Element && event.target.closest('button')) event.preventDefault();
}

/** Fills the window with one work: it, what can be done with it, and how it was made. */
export function PreviewFrame({
  title,
  navigation,
  tools,
  children,
  facts,
  footer,
  yieldsKeysToControls,
  onClose,
}: PreviewFrameProps) {
  const frameRef = useRef<HTMLDivElement>(null);
  // Index 0 has nothing before it, and -1 has no place to step from, so both give null.
  const previous = navigation && navigation.index > 0 ? () => navigation.onMove(navigation.index - 1) : null;
  // The test for index >= 0 is needed because -1 would pass the other one and lead to place 0.
  // With a count of 3, index 1 moves to 2, and index 2 gives null.
  const next =
    navigation && navigation.index >= 0 && navigation.index < navigation.count - 1
      ? () => navigation.onMove(navigation.index + 1)
      : null;

  // A function rather than a value, because the focus can move without a new render; it has to be
  // asked when the key is pressed.
  const isKeyOfControl = (): boolean => Boolean(yieldsKeysToControls && document.activeElement?.closest(controls));
  useModal(frameRef);
  // Leaving a control takes one Escape and closing takes another. The frame can receive the focus
  // from code because of its tabIndex of -1.
  useEscape(() => {
    if (isKeyOfControl()) frameRef.current?.focus(); // has the keys again
    else onClose();
  });
  // An effect event sees the newest steps, although the window listener that calls it is added
  // only once.
  const browse = useEffectEvent((event: KeyboardEvent) => {
    // Any key but these two finds no step here and is left to the browser.
    const move = { ArrowLeft: previous, ArrowRight: next }[event.key];
    const frame = frameRef.current;
    // The keys belong to something else when the frame lies in an inert part of the page or when
    // another modal is open inside it. querySelector looks at descendants only, so the frame's own
    // aria-modal doesn't count.
    const isCovered = frame?.closest('[inert]') || frame?.querySelector('[aria-modal]');
    if (!move || isCovered || isKeyOfControl()) return;
    event.preventDefault();
    move();
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent): void => browse(event);
    window.addEventListener('keydown', listener);
    // Mousedown bubbles, so this one listener also covers the buttons that come in through tools,
    // children and facts.
    frameRef.current?.addEventListener('mousedown', keepFocusFromButtons);
    return () => window.removeEventListener('keydown', listener);
  }, []);

  return (
    <div ref={frameRef} role="dialog" aria-modal aria-label={title} tabIndex={-1} className={styles.frame}>
      <header className={styles.header}>
        <h2>{title}</h2>
        {navigation && (
          <div role="group" aria-label={navigation.label} className={styles.navigation}>
            <IconButton
              icon={ChevronLeft}
              title={`上一${navigation.unit}（←）`}
              label={`上一${navigation.unit}`}
              size="small"
              iconSize={16}
              disabled={!previous}
              onClick={() => previous?.()}
            />
            <span>
              {navigation.index + 1} / {navigation.count}
            </span>
            <IconButton
              icon={ChevronRight}
              title={`下一${navigation.unit}（→）`}
              label={`下一${navigation.unit}`}
              size="small"
              iconSize={16}
              disabled={!next}
              onClick={() => next?.()}
            />
          </div>
        )}
        <div className={styles.tools}>{tools}</div>
        <IconButton icon={X} label={uiTexts.close} onClick={onClose} />
      </header>
      <div className={styles.stage}>
        {children}
        {navigation && (
          <>
            <button
              type="button"
              aria-label={`上一${navigation.unit}`}
              disabled={!previous}
              className={styles.side}
              onClick={() => previous?.()}
            >
              <ChevronLeft size={18} aria-hidden />
            </button>
            <button
              type="button"
              aria-label={`下一${navigation.unit}`}
              disabled={!next}
              className={styles.side}
              onClick={() => next?.()}
            >
              <ChevronRight size={18} aria-hidden />
            </button>
          </>
        )}
      </div>
      {facts}
      <footer className={classNames('quiet one-line', styles.footer)} role="status">
        {footer}
      </footer>
    </div>
  );
}
