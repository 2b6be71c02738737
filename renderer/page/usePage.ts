import { createContext, use } from 'react';
import type { AppState } from './AppState.ts';
// oxlint-disable-next-line no-restricted-imports -- the page's controllers come from all folders; only their type is used
import type { Page } from '../app-shell/createPage.ts';
import { useStoreValue } from '../utils/useStoreValue.ts';

export const PageReference = createContext<Page | null>(null);

/** The page's state and controllers, for every component below the root. */
export function usePage(): Page {
  const page = use(PageReference);
  if (!page) throw new Error('This component needs the page above it.');
  return page;
}

/** A part of the page's state. The component is drawn again only when this part has changed. */
export const usePageState = <Value>(select: (state: AppState) => Value): Value =>
  useStoreValue(usePage().store, select);

/** The files that the user's gallery holds. */
export function useGalleryPaths(): ReadonlySet<string> {
  const items = usePageState((state) => state.galleryItems);
  return new Set(items.map(({ imagePath }) => imagePath));
}
