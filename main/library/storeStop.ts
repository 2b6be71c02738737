import { isDiskError } from '../../shared/node/isDiskError.ts';

/**
 * Waits until a stop is stored. One that the disk refuses holds all the same, since it has to reach the cloud: the
 * library knows it, and writes it with its next change.
 */
export async function storeStop<Answer>(storing: Promise<Answer>): Promise<Answer | undefined> {
  try {
    return await storing;
  } catch (error) {
    if (isDiskError(error)) return undefined;
    throw error;
  }
}
