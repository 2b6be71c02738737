/*
 * Offers the test controls over HTTP. Each handler is wrapped in a guard that throws "not found"
 * unless the request carries the control token, so the routes don't reveal themselves.
 */
import type { Call } from '../http/Call.ts';
import { notFound } from '../http/HttpError.ts';
import { requireRecord } from '../http/jsonRecords.ts';
import type { Routes } from '../http/routes.ts';
import type { Signer } from '../storage/createSigner.ts';
import type { FaultRule } from './Faults.ts';
import type { StandInControl } from './StandInControl.ts';

const commands = ['clock', 'token', 'credits', 'job', 'release', 'order', 'switch', 'item'] as const;

/** The control surface for tests whose server runs in a process of its own. */
export function controlRoutes(control: StandInControl, token: string, signer: Signer): Routes {
  const guard = (handle: (call: Call) => unknown) => (call: Call) => {
    // Signatures are compared in constant time.
    if (!signer.verify(call.header('x-control-token'), signer.sign(token))) throw notFound();
    return handle(call);
  };
  return {
    'POST /control/rules': guard(async (call) => {
      control.rule((await call.readJson()) as unknown as FaultRule);
      return {};
    }),
    'POST /control/do': guard(async (call) => {
      const body = await call.readJson();
      // Commands run in the order of the list above, whatever their order in the body: with
      // "credits" and "clock" together, the clock moves first. Each is awaited before the next,
      // and if one throws, the later ones don't run while the earlier ones stay done.
      for (const command of commands) {
        if (body[command] === undefined) continue;
        await control[command](requireRecord(body[command]) as never);
      }
      return {};
    }),
    'GET /control/log': guard(() => ({ items: control.log() })),
    'POST /control/reset': guard(() => {
      control.reset();
      return {};
    }),
  };
}
