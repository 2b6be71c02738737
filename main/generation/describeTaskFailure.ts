import { getErrorMessage } from '../../shared/node/getErrorMessage.ts';
import { toUserFacingErrorMessage } from '../../shared/toUserFacingErrorMessage.ts';

const maximumLength = 500;

/** What the system says of its files is technical, and the page shows the message of a task as it is. */
export function describeTaskFailure(failure: unknown, fallback: string): string {
  const isOfSystem = failure instanceof Error && 'errno' in failure;
  const message = isOfSystem ? toUserFacingErrorMessage(failure) : getErrorMessage(failure);
  return message.trim().slice(0, maximumLength) || fallback;
}
