export interface PixelOperationHooks {
  /** Gets the fraction of the work that is done. */
  onProgress?: (progress: number) => void;
  isCancelled?: () => boolean;
}

/** Recognised by its name, which also survives the way out of the pixel worker. */
export class PersonalCanvasOperationCancelledError extends Error {
  override name = 'PersonalCanvasOperationCancelledError';

  constructor() {
    super('The personal-canvas operation was cancelled.');
  }
}

export function stopIfCancelled({ isCancelled }: PixelOperationHooks): void {
  if (isCancelled?.()) throw new PersonalCanvasOperationCancelledError();
}
