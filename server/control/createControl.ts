/*
 * Carries out the test commands by acting directly on the running server's own parts. Commands
 * that name a user first go through findUser, which turns any accepted name into the user ID. The
 * fault rules, the request log and the clock are handed in from outside, so they must be the same
 * objects that the server works with.
 */
import type { MovableClock } from '../Clock.ts';
import { notFound } from '../http/HttpError.ts';
import type { RequestLogEntry } from '../http/createRequestListener.ts';
import { initialSwitches, type Services } from '../createServices.ts';
import type { Faults } from './Faults.ts';
import type { StandInControl } from './StandInControl.ts';

export interface ControlledParts {
  services: Services;
  faults: Faults;
  requests: RequestLogEntry[];
  clock: MovableClock;
}

export function createControl({ services, faults, requests, clock }: ControlledParts): StandInControl {
  const { accounts, catalogue, database, library, payments, runner, sessions, switches } = services;

  // The user ID is tried first, then whatever accounts.find accepts; an unknown user throws before
  // anything is changed.
  const findUser = (user: string): string => {
    const byId = database.row<{ id: string }>('select id from users where id = ?', [user]);
    const found = byId ?? accounts.find(user);
    if (!found) throw notFound();
    return found.id;
  };

  return {
    // The user is looked up when the rule is added, so a wrong name fails at once. A rule without
    // a user applies to everybody.
    rule: (rule) => faults.add(rule, rule.match?.user === undefined ? undefined : findUser(rule.match.user)),
    clock: ({ addMs }) => clock.move(addMs),
    token: ({ user, end }) => sessions.end(findUser(user), end),
    credits: ({ user, permanent, monthly }) => {
      // An amount left out keeps its old value through coalesce, while 0 empties the purse. This
      // sets the balance itself and writes no ledger entry.
      database.run('update users set permanent = coalesce(?, permanent), monthly = coalesce(?, monthly) where id = ?', [
        permanent,
        monthly,
        findUser(user),
      ]);
    },
    job: ({ next }) => runner.scriptNext(next),
    release: () => runner.release(),
    order: ({ id, status }) => void payments.setStatus(id, status),
    switch: ({ models = {}, prices = catalogue.priceFactor, ...abilities }) => {
      catalogue.priceFactor = prices;
      Object.assign(switches, abilities);
      for (const [modelId, isOpen] of Object.entries(models)) {
        if (isOpen) catalogue.closedModels.delete(modelId);
        else catalogue.closedModels.add(modelId);
      }
    },
    item: async ({ user, id, change, delete: isTrashed }) => {
      const userId = findUser(user);
      if (change) await library.edit(userId, id, change);
      if (isTrashed !== undefined) library.setTrashed(userId, id, isTrashed);
    },
    // A copy, so that later requests or a reset don't alter a log already handed out.
    log: () => [...requests],
    reset: () => {
      faults.clear();
      runner.clearScripts();
      catalogue.closedModels.clear();
      catalogue.priceFactor = 1;
      Object.assign(switches, initialSwitches);
      // Emptied in place, because others hold the same array.
      requests.length = 0;
      clock.reset();
    },
  };
}
