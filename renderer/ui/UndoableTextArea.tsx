import { type ComponentProps, type Ref, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react';

interface UndoableTextAreaProps extends Omit<ComponentProps<'textarea'>, 'defaultValue'> {
  value: string;
  ref?: Ref<HTMLTextAreaElement> | undefined;
}

/**
 * A text field whose words the app may replace: the new text goes in as if it were typed, so that undo brings the
 * user's own back. The browser forgets them when a script sets the value, as React does for a controlled field.
 */
export function UndoableTextArea({ value, ref, onChange, ...props }: UndoableTextAreaProps) {
  const fieldRef = useRef<HTMLTextAreaElement>(null);
  const [firstValue] = useState(value);
  const isFilling = useRef(false);
  useImperativeHandle(ref, () => fieldRef.current!);
  useLayoutEffect(() => {
    const field = fieldRef.current;
    if (!field || field.value === value) return;
    isFilling.current = true;
    if (field.value) typeOver(field, value);
    if (field.value !== value) field.value = value;
    isFilling.current = false;
  }, [value]);
  return (
    <textarea
      {...props}
      ref={fieldRef}
      defaultValue={firstValue}
      onChange={(event) => {
        if (!isFilling.current) onChange?.(event);
      }}
    />
  );
}

/** Only the field with the focus can be typed into; it goes back to where the user had it. */
function typeOver(field: HTMLTextAreaElement, text: string): void {
  const { activeElement } = document;
  field.focus({ preventScroll: true });
  field.select();
  if (text) document.execCommand('insertText', false, text);
  else document.execCommand('delete');
  field.scrollTop = 0;
  if (activeElement === document.body) field.blur();
  else if (activeElement instanceof HTMLElement) activeElement.focus({ preventScroll: true });
}
