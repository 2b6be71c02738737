/*
 * Shows a button that opens the system's file chooser for a PNG, JPEG or WebP picture and hands
 * the chosen file to onPick. The visible button clicks a hidden file input through a ref.
 */
import type { LucideIcon } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import { Button } from '../ui/Button.tsx';

interface PictureFileButtonProps {
  icon?: LucideIcon;
  /** Names the file chooser. */
  label: string;
  disabled: boolean;
  /**
   * The accept list is a hint to the chooser, so a file of another type can still arrive here.
   */
  onPick: (file: File) => void;
  children: ReactNode;
}

export function PictureFileButton({ icon, label, disabled, onPick, children }: PictureFileButtonProps) {
  const inputRef = useRef<HTMLInputElement>(null);
  return (
    <>
      <Button size="small" {...(icon && { icon })} disabled={disabled} onClick={() => inputRef.current?.click()}>
        {children}
      </Button>
      <input
        ref={inputRef}
        type="file"
        hidden
        accept="image/png,image/jpeg,image/webp"
        aria-label={label}
        onChange={({ currentTarget }) => {
          // Taken before the value is cleared, since clearing empties the file list too. With
          // nothing chosen this is undefined and onPick isn't called.
          const file = currentTarget.files?.[0];
          currentTarget.value = ''; // the same file can be chosen again
          if (file) onPick(file);
        }}
      />
    </>
  );
}
