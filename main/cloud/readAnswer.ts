import type { Reader } from '../../shared/node/recordReaders.ts';
import { UnreadableAnswerError } from './managedRequestErrors.ts';

/** What was no JSON at all reads as an empty record, but as this one. */
export const foreignPage: object = Object.freeze({});

/** Nothing believes an answer that has not passed here. */
export function readAnswer<Value>(answer: unknown, reader: Reader<Value>, message = '操作失败，请稍后重试。'): Value {
  const read = answer === foreignPage ? undefined : reader(answer);
  if (read === undefined) throw new UnreadableAnswerError(message);
  return read;
}
