import type { MessageBoxOptions } from '../dialogContent.ts';
import { createElement, createIcon } from './createElement.ts';

/** A question with its buttons; the step that finishes something comes last. */
export function createMessageBox(options: MessageBoxOptions, answer: (button: number) => void): HTMLElement {
  const { kind = 'info', title, message, detail = '', buttons, defaultId = 0, cancelId = 0 } = options;
  const createButton = (index: number) =>
    createElement('button', {
      textContent: buttons[index] ?? '',
      className: index === cancelId && buttons.length > 1 ? '' : 'primary',
      autofocus: index === defaultId,
      onclick: () => answer(index),
    });
  const others = buttons.map((_, index) => index).filter((index) => index !== cancelId);
  return createElement(
    'section',
    { className: 'message-box' },
    createElement('header', {}, title),
    createIcon(kind),
    createElement('h1', { id: 'title' }, message),
    detail ? createElement('p', {}, detail) : null,
    createElement('footer', {}, ...[cancelId, ...others].map(createButton)),
  );
}
