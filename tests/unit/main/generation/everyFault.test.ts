import { existsSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openStudio, type Studio, studioPassword } from '../../../doubles/openStudio.ts';
import { type PaidWish, paidWishes } from '../../../doubles/paidWishes.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';

// Every kind of paid work, with something going wrong at any of its requests, stopped by the user or not. Afterwards all
// is taken up again, now and then with new trouble, and the backend's ledger must show one charge for each wish, and none
// for a stopped one.
// Any number of others: PAID_SEEDS=500-900 npx vitest run --project unit everyFault

let standIn: StandIn;
beforeAll(async () => void (standIn = await startStandIn()));
afterAll(() => standIn.stop());

const ignore = (): void => undefined;
const never = new Promise<never>(() => {});
type Send = () => Promise<Response>;

const refuse = (status: number) => async () => Response.json({ message: '不行' }, { status });
const lose = (_answer?: Response): never => {
  throw new Error('socket hang up');
};
async function spoil(send: Send, change: (bytes: Buffer) => Buffer): Promise<Response> {
  const { headers, status, body } = await send();
  const bytes = Buffer.from(await new Response(body).arrayBuffer());
  return new Response(new Uint8Array(change(bytes)), { headers, status });
}

/** The true answer with other members, where it is a record. */
async function retell(send: Send, change: (answer: Record<string, unknown>) => unknown): Promise<Response> {
  const answer = await send();
  if (!answer.headers.get('content-type')?.includes('json')) return answer;
  return Response.json(change((await answer.json()) as Record<string, unknown>), { status: answer.status });
}
const nullify = (answer: object): object => Object.fromEntries(Object.keys(answer).map((name) => [name, null]));
const hideFiles = (job: Record<string, unknown>): object =>
  job.status === 'completed' ? { ...job, artifacts: [] } : job;

/** What may happen to a request. */
const faults: Record<string, (send: Send) => Promise<Response>> = {
  'empty answer': (send) => retell(send, () => ({})),
  'answer of nothing': (send) => retell(send, () => null),
  'unknown status': (send) => retell(send, (answer) => ({ ...answer, status: 'archived' })),
  'answer of nulls': (send) =>
    retell(send, (answer) => ({ ...nullify(answer), ...(answer.id ? { id: answer.id } : {}) })),
  'completion without files': (send) => retell(send, hideFiles),
  'dead line': async () => lose(),
  'lost answer': async (send) => lose(await send()),
  'cut answer': (send) => spoil(send, (bytes) => bytes.subarray(0, bytes.length / 2)),
  'spoilt answer': (send) => spoil(send, (bytes) => bytes.fill(0, 0, Math.min(16, bytes.length))),
  'page of a hotel': async () => new Response('<html>', { headers: { 'content-type': 'text/html' } }),
  ...Object.fromEntries([302, 401, 403, 404, 409, 500].map((status) => [`answer ${status}`, refuse(status)])),
};
const events = [...Object.keys(faults), 'death', 'sign-out', 'full disk'];

interface Trouble {
  event: string;
  /** The request that it happens to, and how many it hits. */
  at: number;
  length: number;
}

interface Play extends Trouble {
  kind: keyof typeof paidWishes;
  /** What goes wrong while the work is taken up again. */
  next?: Trouble;
  /** The request at which the user stops the work; 0 for one who waits. */
  stopAt: number;
}

/** The same one for the same number. */
function drawPlay(seed: number): Play {
  let state = seed * 2_654_435_761 + 1;
  const choose = <Value>(values: readonly Value[]): Value => {
    state = (Math.imul(state ^ (state >>> 15), 2_246_822_519) + 0x9e3779b9) >>> 0;
    return values[(state >>> 8) % values.length]!;
  };
  const places = [1, 2, 3, 4, 5, 6, 7, 8];
  const kind = choose(Object.keys(paidWishes) as Play['kind'][]);
  const event = choose(events);
  const isStoppable = paidWishes[kind].stop !== undefined && event !== 'full disk'; // which would take no stop either
  return {
    kind,
    event,
    at: choose(places),
    length: choose([1, 1, 3, Infinity]),
    stopAt: isStoppable ? choose([0, 0, ...places]) : 0,
    next: choose([true, false])
      ? { event: choose(Object.keys(faults)), at: choose(places), length: choose([1, 3, Infinity]) }
      : undefined,
  };
}

async function play({ kind, event, at, length, stopAt, next }: Play): Promise<{ outcome: object; wanted: object }> {
  const wish: PaidWish = paidWishes[kind];
  standIn.control.reset();
  for (let job = 0; job < 20; job += 1) standIn.control.job({ next: { hold: true } });
  let studio = await openStudio(standIn, { retryWindowMs: 100, networkRetryDelayMs: 1, maxRetryDelayMs: 5 });
  const order = await wish.prepare(studio);

  let isDead = false;
  let isStopped = false;
  let stopping: Promise<void> | undefined;
  let signOut: Promise<void> | undefined;
  const begun = studio;
  /** The user presses the button until there is something to stop. */
  const requestStop = (pressedIn = begun): void => {
    if (isStopped) return;
    stopping ??= (async () => {
      const isTaken = await wish.stop!(pressedIn).catch(() => false);
      if (isDead && pressedIn === begun) return; // whatever it did, the user pressed in vain
      isStopped = isTaken;
      stopping = undefined;
    })();
  };
  const gone = new Promise<void>((leave) => {
    let count = 0;
    begun.meddle(async (_path, send) => {
      if (isDead) return never;
      count += 1;
      if (count > mostRequests) leave(); // a workflow waits for the cloud as long as it takes
      if (stopAt > 0 && count >= stopAt) requestStop();
      if (stopAt === 0 && count === 6) standIn.control.release();
      const isHit = count >= at && count < at + length;
      begun.fillDisk(isHit && event === 'full disk');
      if (!isHit || event === 'full disk') return send();
      if (event === 'death') {
        isDead = true;
        begun.die();
        leave();
        return never;
      }
      if (event === 'sign-out') {
        signOut ??= begun.cloudWork.suspendUserCloudWork(begun.userId).then(() => begun.client.logout());
        return send();
      }
      return faults[event]!(send);
    });
  });
  const end = new AbortController();
  /** A workflow waits for its user as long as it takes. */
  const whenSignedOut = async (): Promise<void> => {
    while (!end.signal.aborted && begun.client.getSession()) await pause(1);
  };
  await Promise.race([order().catch(ignore), gone, whenSignedOut()]);
  end.abort();
  await Promise.race([stopping, gone]);
  await signOut;

  if (event === 'death') studio = await studio.restart();
  await endTrouble(studio);
  if (stopAt > 0) {
    if (isDead) stopping = undefined;
    requestStop(studio);
    await stopping;
    isStopped ||= (await wish.read(studio)).status === 'stopped'; // the press before the death was in time
  }
  if (next) {
    await recover(studio, next);
    await endTrouble(studio);
  }
  if (!isStopped) standIn.control.release();
  await recover(studio);
  standIn.control.release();
  await recover(studio);
  if (!isStopped && (await wish.read(studio)).status === 'failed') {
    await wish.retry(studio).catch(ignore);
    await recover(studio);
  }
  const { status, files } = await wish.read(studio);
  const outcome = { status, files: files.filter((path) => existsSync(path)).length, charge: await studio.readCharge() };
  await studio.close();
  // One that failed before the stop may stay so.
  const stopped = { status: status === 'failed' ? status : 'stopped', files: 0, charge: 0 };
  const made = { status: 'made', files: wish.fileCount, charge: wish.fileCount * wish.price };
  return { outcome, wanted: isStopped ? stopped : made };
}

async function endTrouble({ meddle, fillDisk, client, username }: Studio): Promise<void> {
  fillDisk(false);
  meddle((_path, send) => send());
  if (!client.getSession()) await client.login({ username, password: studioPassword });
}

/** Nobody asks so often for something that the cloud still makes. */
const mostRequests = 300;

/** Takes everything up again, as each look at the history does, until nothing moves any more. */
async function recover(studio: Studio, trouble?: Trouble): Promise<void> {
  let requestCount = 0;
  let total = 0;
  studio.meddle((_path, send) => {
    requestCount += 1;
    total += 1;
    const isHit = trouble && total >= trouble.at && total < trouble.at + trouble.length;
    return isHit ? faults[trouble.event]!(send) : send();
  });
  const { images, videos, outpaints, canvasEdits, workflows, userId } = studio;
  const isActive = () => [images, videos, outpaints, canvasEdits, workflows].some((engine) => engine.hasActiveWork());
  for (let round = 0; round < 8; round += 1) {
    requestCount = 0;
    studio.pass(61_000);
    const jobs = Promise.all([images.resumePendingJobs(userId, ignore), videos.resumePendingJobs(userId, ignore)]);
    const work = [
      jobs.then(() => workflows.resumeForUser(userId)),
      outpaints.resumeForUser(userId),
      canvasEdits.resumeForUser(userId),
    ];
    const resumption = Promise.all(work).then(() => true);
    while (isActive() || !(await Promise.race([resumption, pause(1, false)]))) {
      if (requestCount > mostRequests || !studio.client.getSession()) return;
      await pause(1);
    }
  }
}

const describeTrouble = ({ event, at, length }: Trouble): string =>
  `${event} at ${at}${length > 1 ? ` for ${length}` : ''}`;
const describePlay = ({ kind, stopAt, next, ...trouble }: Play): string =>
  `${kind}: ${describeTrouble(trouble)}${stopAt ? `, stopped at ${stopAt}` : ''}${next ? `, then ${describeTrouble(next)}` : ''}`;

const [first = 1, last = 40] = (process.env.PAID_SEEDS ?? '1-40').split('-').map(Number);
const seeds = Array.from({ length: last - first + 1 }, (_, index) => first + index);
test.each(seeds.map((seed) => [seed, describePlay(drawPlay(seed))] as const))(
  'one charge for each wish, and none for a stopped one: %d, %s',
  { retry: 0 },
  async (seed) => {
    const { outcome, wanted } = await play(drawPlay(seed));
    expect(outcome).toEqual(wanted);
  },
);
