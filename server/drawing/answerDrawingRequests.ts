/*
 * Serves drawing requests that come as messages from the parent process and sends back an answer
 * for each. Errors travel as plain text with a flag, from which `DrawingProcess` builds a
 * `Refusal` or an ordinary error again.
 */
import { constants, setPriority } from 'node:os';
import { getErrorMessage } from '../../shared/node/getErrorMessage.ts';
import type { Renderers } from '../render/contract.ts';
import { Refusal } from '../render/Refusal.ts';

export interface DrawingRequest {
  id: number;
  name: keyof Renderers;
  request: object;
}

export type DrawingAnswer = { id: number; result: unknown } | { id: number; error: string; isRefusal: boolean };

/** The drawing process: does what the server's process asks, behind everything else on this computer. */
export function answerDrawingRequests(renderers: Renderers): void {
  setPriority(constants.priority.PRIORITY_BELOW_NORMAL);
  const answer = async ({ id, name, request }: DrawingRequest): Promise<DrawingAnswer> => {
    try {
      return { id, result: await renderers[name](request as never) };
    } catch (error) {
      return { id, error: getErrorMessage(error), isRefusal: error instanceof Refusal };
    }
  };
  const send = (result: DrawingAnswer) => process.send?.(result, undefined, undefined, () => {}); // the asker may be gone
  // Requests aren't queued, so answers can come in another order; the id matches them.
  process.on('message', (message: DrawingRequest) => void answer(message).then(send));
  // `DrawingProcess` closes the channel after a minute without work.
  process.once('disconnect', () => process.exit());
}
