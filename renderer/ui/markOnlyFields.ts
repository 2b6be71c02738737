import { isTextField } from './isTextField.ts';

/** Ctrl+A outside of a field would mark the text of the whole window. Returns the way to end it. */
export function markOnlyFields(): () => void {
  const judge = (event: KeyboardEvent): void => {
    const isSelectAll = (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'a';
    if (isSelectAll && !isTextField(event.target)) event.preventDefault();
  };
  window.addEventListener('keydown', judge);
  return () => window.removeEventListener('keydown', judge);
}
