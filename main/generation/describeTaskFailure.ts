import { getErrorMessage } from '../../shared/node/getErrorMessage.ts';
import { readObstacle } from '../../shared/obstacles.ts';
import { toUserFacingErrorMessage } from '../../shared/toUserFacingErrorMessage.ts';

const maximumLength = 500;

/** What the system says of its files and of the line is technical, and the page shows the message of a task as it is. */
export function describeTaskFailure(failure: unknown, fallback: string): string {
  const isOfSystem = failure instanceof Error && ('errno' in failure || readObstacle(failure) === 'line');
  const message = isOfSystem ? toUserFacingErrorMessage(failure) : getErrorMessage(failure);
  return message.trim().slice(0, maximumLength) || fallback;
}
