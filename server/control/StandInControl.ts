import type { RequestLogEntry } from '../http/createRequestListener.ts';
import type { JobScript } from '../jobs/JobRunner.ts';
import type { Switches } from '../createServices.ts';
import type { FaultRule } from './Faults.ts';

/**
 * What tests may do to the server. Users are named by their user ID, account ID or name. Over HTTP the same commands
 * are sent as {"command": argument} to "/control/do".
 */
export interface StandInControl {
  /** Lets something go wrong with requests to come. */
  rule(rule: FaultRule): void;
  /** Moves the server's time. */
  clock(change: { addMs: number }): void;
  /** Ends a user's access tokens, or the whole sign-in. */
  token(change: { user: string; end: 'access' | 'session' }): void;
  /** Sets a user's credits. */
  credits(change: { user: string; permanent?: number; monthly?: number }): void;
  /** Says how the next job turns out. Several scripts serve several jobs, in their order. */
  job(script: { next: JobScript }): void;
  /** Lets every held job go on. */
  release(): void;
  /** Sets the status of a payment order; "paid" adds its credits. */
  order(change: { id: string; status: string }): void;
  /** Turns abilities of the server on or off; `models` by their IDs. `prices` is a multiple of the usual ones. */
  switch(change: Partial<Switches> & { models?: Record<string, boolean>; prices?: number }): void;
  /** Changes a user's library item as another device would: other members of its payload, or the recycle bin. */
  item(change: { user: string; id: string; change?: Record<string, unknown>; delete?: boolean }): Promise<void>;
  /** The requests so far, oldest first. */
  log(): RequestLogEntry[];
  /** Clears rules, scripts, switches, log and the moved time. */
  reset(): void;
}
