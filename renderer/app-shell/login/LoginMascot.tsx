/*
 * Shows a still poster of the robot and, above it, a canvas on which a MascotAnimator draws the
 * turning head. One effect creates the animator at mount, loads its sprite sheet and passes the
 * pointer's moves on to it; a second one tells it of each new state. The state also becomes a
 * class name, which leaves the rest of the look to the styles.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import posterUrl from '../../assets/login-mascot-poster.webp';
import sheetUrl from '../../assets/login-mascot-sprites.webp';
import { classNames } from '../../ui/classNames.ts';
import styles from './LoginMascot.module.css';
import { MascotAnimator } from './MascotAnimator.ts';

export type MascotState = 'idle' | 'typing' | 'focusUsername' | 'focusPassword' | 'loading' | 'success' | 'error';

/** The robot beside the sign-in form. Until its motions have loaded, and without them, it stands still. */
export function LoginMascot({ state }: { state: MascotState }) {
  const elementRef = useRef<HTMLDivElement>(null);
  const canvasRef = useRef<HTMLCanvasElement>(null);
  const animatorRef = useRef<MascotAnimator>(null);
  const [isReady, setIsReady] = useState(false);

  // The listener is added once at mount, yet this sees the current state. During success the
  // pointer is ignored and the head faces forward.
  const followPointer = useEffectEvent((event: PointerEvent) => {
    if (state === 'success') animatorRef.current?.reset();
    else animatorRef.current?.follow(event);
  });

  useEffect(() => {
    if (!elementRef.current || !canvasRef.current) return;
    const animator = new MascotAnimator(elementRef.current, canvasRef.current);
    animatorRef.current = animator;
    // One abort removes all three listeners and also tells showMotions that the component has
    // gone.
    const listening = new AbortController();
    const { signal } = listening;
    const sheet = new Image();
    sheet.src = sheetUrl;
    const showMotions = () => {
      if (signal.aborted) return;
      animator.setSheet(sheet);
      setIsReady(true);
    };
    // If the sheet cannot be decoded, isReady stays false and the poster remains.
    sheet.decode().then(showMotions, () => undefined);

    window.addEventListener('pointermove', (event) => followPointer(event), { signal });
    window.addEventListener('blur', () => animator.reset(), { signal });
    document.documentElement.addEventListener('pointerleave', () => animator.reset(), { signal });
    return () => {
      listening.abort();
      animator.stop();
    };
  }, []);

  useEffect(() => {
    // A new state counts as a sign of life just as a pointer move does. At mount this runs after
    // the effect above, so the animator already exists.
    animatorRef.current?.stir();
    if (state === 'success') animatorRef.current?.reset();
  }, [state]);

  return (
    <div
      ref={elementRef}
      className={classNames(styles.mascot, `is-${state}`, isReady && 'is-sprite-ready')}
      aria-hidden
    >
      <div className={styles.body}>
        <img src={posterUrl} alt="" className={styles.poster} />
        <canvas ref={canvasRef} width={240} height={240} className={styles.motions} />
        <div className={styles.eyes} />
      </div>
    </div>
  );
}
