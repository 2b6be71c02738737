import { prefersReducedMotion } from './prefersReducedMotion.ts';

export const easeOut = {
  quadratic: 'cubic-bezier(0.5, 1, 0.89, 1)',
  cubic: 'cubic-bezier(0.33, 1, 0.68, 1)',
  quartic: 'cubic-bezier(0.25, 1, 0.5, 1)',
};

/**
 * Makes a `ref` that plays an entrance when its element appears and stops it when the element goes.
 * Make it once, outside the component; give the element a `key` to play it again.
 * With reduced motion `still` plays in its place, or nothing.
 */
export function entrance(from: Keyframe, options: KeyframeAnimationOptions, still?: KeyframeAnimationOptions) {
  return (element: HTMLElement | null) => {
    if (!element) return;
    const animation = prefersReducedMotion()
      ? still && element.animate([{ opacity: 0 }, {}], still)
      : element.animate([from, {}], { fill: 'backwards', ...options });
    return (): void => animation?.cancel();
  };
}
