import type { KeyboardEvent } from 'react';

const steps: Record<string, 'previous' | 'next' | 'first' | 'last'> = {
  ArrowUp: 'previous',
  ArrowLeft: 'previous',
  ArrowDown: 'next',
  ArrowRight: 'next',
  Home: 'first',
  End: 'last',
};

/**
 * Lets the arrows, Home and End walk through the enabled `items` (a selector) inside the element that hears the key.
 * It only moves the focus: choosing stays with Enter, the blank and the pointer.
 */
export function moveFocus(event: KeyboardEvent<HTMLElement>, items: string, axis: 'horizontal' | 'vertical'): void {
  const step = steps[event.key];
  const isAcross =
    event.key === (axis === 'vertical' ? 'ArrowLeft' : 'ArrowUp') ||
    event.key === (axis === 'vertical' ? 'ArrowRight' : 'ArrowDown');
  if (!step || isAcross) return;
  const enabled = [...event.currentTarget.querySelectorAll<HTMLElement>(items)].filter(
    (item) => !item.matches(':disabled'),
  );
  const last = enabled.length - 1;
  if (last < 0) return;
  event.preventDefault();
  const index = enabled.findIndex((item) => item === document.activeElement);
  const target = {
    first: 0,
    last,
    next: Math.min(last, index + 1),
    previous: index < 0 ? last : Math.max(0, index - 1),
  }[step];
  enabled[target]?.focus();
}
