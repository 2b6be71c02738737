import type { PageContext } from './PageContext.ts';
import { rememberUser } from './rememberUser.ts';

/** Settles only while the page belongs to the user who has asked: what comes later is for nobody. */
export function forSameUser<Answer>(page: Pick<PageContext, 'store'>, asked: Promise<Answer>): Promise<Answer> {
  const isSameUser = rememberUser(page);
  return new Promise((resolve, reject) => {
    asked.then(
      (answer) => isSameUser() && resolve(answer),
      (error: unknown) => isSameUser() && reject(error),
    );
  });
}
