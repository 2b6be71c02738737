/*
 * Runs one picture preparation at a time and reports its result unless it has been overtaken. The
 * controller in state marks the current turn; replacing or clearing it makes the effect's cleanup
 * abort the old one. A new pick, abandon, a changed choice or picture, and unmounting all end a
 * turn this way.
 */
import { useEffect, useState } from 'react';
import type { PersonalizationImageKind } from './personalizationImage.ts';
import { preparePersonalizationImage } from './preparePersonalizationImage.ts';

interface PictureImportOptions {
  kind: PersonalizationImageKind;
  /** What the picture will replace: the choice and its picture. */
  choice: string;
  image: string;
  onPrepared: (image: string) => void;
  onFailure: (error: unknown) => void;
}

export type PictureImport = ReturnType<typeof usePictureImport>;

/** Prepares a picked picture. One that is not ready before something else takes its place is dropped. */
export function usePictureImport({ kind, choice, image, onPrepared, onFailure }: PictureImportOptions) {
  const [running, setRunning] = useState<AbortController | null>(null);
  const [replaced, setReplaced] = useState({ choice, image });
  // Compared while rendering, so the busy state is already cleared when the new choice is drawn.
  if (replaced.choice !== choice || replaced.image !== image) {
    setReplaced({ choice, image });
    setRunning(null);
  }
  useEffect(() => () => running?.abort(), [running]);

  const start = async (file: File): Promise<void> => {
    const turn = new AbortController();
    const end = (act: () => void): void => {
      // Aborting doesn't stop the preparation itself; it runs on, and its result or error is
      // ignored here.
      if (turn.signal.aborted) return;
      setRunning(null);
      act();
    };
    setRunning(turn);
    await preparePersonalizationImage(file, kind).then(
      (prepared) => end(() => onPrepared(prepared)),
      (error: unknown) => end(() => onFailure(error)),
    );
  };
  return { isBusy: running !== null, abandon: () => setRunning(null), start };
}
