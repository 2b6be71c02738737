import type { Reader } from '../../shared/node/recordReaders.ts';
import { UnreadableAnswerError } from './managedRequestErrors.ts';

/**
 * Stands for an answer that is no JSON, such as a hotel's sign-in page. Who only looks for a message finds none in it;
 * `readAnswer` refuses it, while an empty record of the backend may be a good answer.
 */
export const foreignPage: object = Object.freeze({});

/** Nothing believes an answer that has not passed here. */
export function readAnswer<Value>(answer: unknown, reader: Reader<Value>, message = '操作失败，请稍后重试。'): Value {
  const read = answer === foreignPage ? undefined : reader(answer);
  if (read === undefined) throw new UnreadableAnswerError(message);
  return read;
}
