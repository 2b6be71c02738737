import type { PageContext } from './PageContext.ts';

/** Answers a question to ask after a wait: does the page still belong to the user whose page it is now? */
export function rememberUser({ store }: Pick<PageContext, 'store'>): () => boolean {
  const userId = store.get().session?.userId;
  return () => store.get().session?.userId === userId;
}
