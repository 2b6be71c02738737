import { cloudImageModels } from '../../server/catalogue/cloudImageModels.ts';
import { managedImageModels } from '../../server/catalogue/managedImageModels.ts';
import { videoModels } from '../../server/catalogue/videoModels.ts';
import type { Services } from '../../server/createServices.ts';
import type { Faults, FaultRule } from './Faults.ts';
import type { MovableClock } from './MovableClock.ts';
import { type JobScript, scriptJobs } from './scriptJobs.ts';

export interface RequestLogEntry {
  method: string;
  path: string;
  userId: string;
  idempotencyKey: string;
  /** 0 without an answer. */
  status: number;
}

export interface ControlledParts {
  services: Services;
  faults: Faults;
  requests: RequestLogEntry[];
  clock: MovableClock;
}

export type StandInControl = ReturnType<typeof createControl>;

/** What tests may do to the stand-in. Users are named by their user ID, account ID or name. */
export function createControl({ services, faults, requests, clock }: ControlledParts) {
  const { accounts, catalogue, database, payments } = services;
  const scripts = scriptJobs(services);
  const closedModels = new Set<string>();
  let priceFactor = 1;

  const findUser = (user: string): string => {
    const byId = database.row<{ id: string }>('select id from users where id = ?', [user]);
    const found = byId ?? accounts.find(user);
    if (!found) throw new Error(`There is no user ${user}.`);
    return found.id;
  };

  const changeOffer = (): void => {
    const disabled = { enabled: false, disabledReason: '该模型正在维护，暂未开放。' };
    const close = <Model extends object>(id: string, model: Model): Model =>
      closedModels.has(id) ? { ...model, ...disabled } : model;
    const open = cloudImageModels.filter(({ modelId }) => !closedModels.has(modelId));
    catalogue.cloudImageModels = multiplyPrices(open, priceFactor);
    catalogue.managedImageModels = multiplyPrices(managedImageModels, priceFactor).map((one) => close(one.id, one));
    catalogue.videoModels = multiplyPrices(videoModels, priceFactor).map((one) => close(one.modelId, one));
  };

  return {
    /** Lets something go wrong with requests to come. */
    rule: (rule: FaultRule): void =>
      faults.add(rule, rule.match?.user === undefined ? undefined : findUser(rule.match.user)),
    /** Moves the server's time. */
    clock: ({ addMs }: { addMs: number }): void => clock.move(addMs),
    /** Ends a user's access tokens, or the whole sign-in. */
    token: ({ user, end }: { user: string; end: 'access' | 'session' }): void => {
      const kinds = end === 'access' ? "and kind = 'access'" : '';
      database.run(`delete from tokens where user_id = ? ${kinds}`, [findUser(user)]);
    },
    /** Sets a user's credits. */
    credits: ({ user, permanent, monthly }: { user: string; permanent?: number; monthly?: number }): void => {
      database.run('update users set permanent = coalesce(?, permanent), monthly = coalesce(?, monthly) where id = ?', [
        permanent,
        monthly,
        findUser(user),
      ]);
    },
    /** Says how the next job turns out. Several scripts serve several jobs, in their order. */
    job: ({ next }: { next: JobScript }): void => scripts.scriptNext(next),
    /** Lets every held job go on. */
    release: (): void => scripts.release(),
    /** Sets the status of a payment order; "paid" adds its credits. */
    order: ({ id, status }: { id: string; status: string }): void => payments.setStatus(id, status),
    /** Turns models on or off by their IDs; `prices` is a multiple of the usual ones. */
    switch: ({ models = {}, prices = priceFactor }: { models?: Record<string, boolean>; prices?: number }): void => {
      priceFactor = prices;
      for (const [modelId, isOpen] of Object.entries(models)) {
        if (isOpen) closedModels.delete(modelId);
        else closedModels.add(modelId);
      }
      changeOffer();
    },
    /** The requests so far, oldest first. */
    log: (): RequestLogEntry[] => [...requests],
    /** Clears rules, scripts, switches, log and the moved time. */
    reset: (): void => {
      faults.clear();
      scripts.clear();
      closedModels.clear();
      priceFactor = 1;
      changeOffer();
      requests.length = 0;
      clock.reset();
    },
  };
}

const priceTables = ['pointsByQuality', 'pointsBySize', 'pointsPerSecondByResolution', 'reservationPointsByResolution'];

function multiplyPrices<Offer extends object>(offers: readonly Offer[], factor: number): Offer[] {
  const multiply = (points: Record<string, number>): Record<string, number> =>
    Object.fromEntries(Object.entries(points).map(([size, price]) => [size, price * factor]));
  return offers.map((offer) => {
    const tables = Object.entries(offer).filter(([name]) => priceTables.includes(name));
    return { ...offer, ...Object.fromEntries(tables.map(([name, points]) => [name, multiply(points)])) };
  });
}
