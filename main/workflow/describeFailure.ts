import { toUserFacingErrorMessage } from '../../shared/toUserFacingErrorMessage.ts';
import { getErrorMessage } from '../../shared/node/getErrorMessage.ts';

/** For the user, who reads it in the queue: reports reach the page without the translation that answers get. */
export function describeFailure(error: unknown): string {
  return toUserFacingErrorMessage(error, getErrorMessage(error));
}
