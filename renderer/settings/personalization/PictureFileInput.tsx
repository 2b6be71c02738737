import type { RefObject } from 'react';

interface PictureFileInputProps {
  /** Buttons open the file chooser by clicking on it. */
  ref: RefObject<HTMLInputElement | null>;
  label: string;
  onPick: (file: File) => void;
}

export function PictureFileInput({ ref, label, onPick }: PictureFileInputProps) {
  return (
    <input
      ref={ref}
      type="file"
      hidden
      accept="image/png,image/jpeg,image/webp"
      aria-label={label}
      onChange={({ currentTarget }) => {
        const file = currentTarget.files?.[0];
        currentTarget.value = ''; // the same file can be chosen again
        if (file) onPick(file);
      }}
    />
  );
}
