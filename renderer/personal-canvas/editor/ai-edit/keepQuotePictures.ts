/*
 * Keeps an object URL of the picture in the pending quote, and thumbnails for its notes, in step
 * with the store. A change of the quote runs renew, which revokes the previous URL before it makes
 * the next.
 */
import type { EditorContext } from '../EditorContext.ts';
import { cutAnnotationThumbnails } from './cutAnnotationThumbnails.ts';

/** While a price waits for its answer, the page can show what would be sent. */
export function keepQuotePictures({ store }: EditorContext): () => void {
  function renew(): void {
    const { pendingAiQuote: pending, pendingQuotePreviewUrl: oldUrl } = store.get();
    if (oldUrl) URL.revokeObjectURL(oldUrl);
    const pendingQuotePreviewUrl = pending ? URL.createObjectURL(pending.sourceBlob) : '';
    store.set({ pendingQuotePreviewUrl, annotationThumbnails: [] });
    const { annotations = [], crop } = pending?.attachment ?? {};
    if (!crop || annotations.length === 0) return;
    cutAnnotationThumbnails(pendingQuotePreviewUrl, annotations, crop.width, crop.height).then(
      (annotationThumbnails) => {
        // Cutting takes time, and another quote may have come meanwhile; its notes must not get
        // these thumbnails.
        if (store.get().pendingAiQuote === pending) store.set({ annotationThumbnails });
        return null;
      },
      () => undefined, // The notes are shown without pictures.
    );
  }

  const stopWatching = store.watch(({ pendingAiQuote }) => [pendingAiQuote], renew);
  return () => {
    stopWatching();
    // The watcher is already off, so renew is called by hand to revoke the last URL.
    store.set({ pendingAiQuote: null });
    renew();
  };
}
