import type { KeyboardEvent } from 'react';

/** For rows and points of a chart, which act like buttons. */
export function activateOnEnterOrSpace(event: KeyboardEvent, action: () => void): void {
  if (event.key !== 'Enter' && event.key !== ' ') return;
  event.preventDefault();
  action();
}
