import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { BackendClient } from '../../../../main/cloud/BackendClient.ts';
import { createLine } from '../../../doubles/createLine.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';

// A proxy or a hotel's network answers in the backend's place, or one of its records is damaged.

let standIn: StandIn;
let client: BackendClient;
const line = createLine();
beforeAll(async () => {
  standIn = await startStandIn();
  // A retry window of 1 ms has failing reads given up almost at once, which matters with so many
  // of them.
  client = new BackendClient(standIn.dataDir, standIn.url, line.fetch, {}, { retryWindowMs: 1 });
  await client.signUp({ username: randomUUID(), password: 'long enough' });
  // The paid order and the library item put real entries into the answers; on empty lists the
  // tests below would prove little.
  const { order } = await client.createPaymentOrder('wechat', 'points-30', randomUUID());
  standIn.control.order({ id: order.id, status: 'paid' });
  await client.putCloudLibraryItem('cup', {
    kind: 'gallery_item',
    title: 'cup',
    mediaType: 'image',
    sourceEntityId: 'cup',
    expectedRevision: 0,
    payload: {},
    assetIds: [],
  });
});
afterAll(() => standIn.stop());

/**
 * These are functions because the table is read while the tests are being collected, when the
 * client does not exist yet.
 */
const readings: Record<string, () => Promise<unknown>> = {
  wallet: () => client.getWallet(),
  ledger: () => client.listWalletTransactions(),
  'page of the ledger': () => client.listWalletTransactionPage(),
  analytics: () => client.getUsageAnalytics(),
  'payment methods': () => client.getPaymentConfig(),
  orders: () => client.listPaymentOrders(),
  'image models': () => client.listManagedImageModels(),
  'server-managed models': () => client.listDomesticImageModels(),
  'video models': () => client.listManagedVideoModels(),
  'prompt service': () => client.getPromptServiceConfig(),
  'changes of the library': () => client.listCloudLibraryChanges(),
};

test.each(Object.entries(readings))(
  '%s: a foreign page is no answer, and a damaged entry is left out',
  async (_name, read) => {
    line.meddle((_path, send) => send());
    const whole = describe(await read());
    // Neither a 200 nor a 404 makes an HTML page the word of the backend: the error has to blame
    // the line in each case.
    for (const status of [200, 403, 404]) {
      line.meddle(async () => new Response('<html>', { status, headers: { 'content-type': 'text/html' } }));
      await expect(read()).rejects.toMatchObject({ obstacle: 'line' });
    }
    // Valid JSON is not enough either, if it holds no object.
    line.meddle(async () => Response.json(null));
    await expect(read()).rejects.toMatchObject({ obstacle: 'line' });
    line.meddle(async (_path, send) => Response.json(damageLists(await (await send()).json())));
    // The damaged entries must vanish without a trace: what is left equals the first reading.
    expect(describe(await read())).toBe(whole);
  },
);

/**
 * Leaves out updatedAt, which may differ between two readings of the same data.
 */
const describe = (answer: unknown): string =>
  JSON.stringify(answer, (name, value: unknown) => (name === 'updatedAt' ? undefined : value), 2);

function damageLists(value: unknown): unknown {
  // Adds a null in front and an empty object behind, at every depth: [1, 2] becomes [null, 1, 2,
  // {}]. The sound entries stay between them, in order.
  if (Array.isArray(value)) return [null, ...value.map(damageLists), {}];
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, damageLists(member)]));
}

/** The page would fail to draw one. */
test.each(Object.entries(readings))('%s: no object stands where a text or a number belongs', async (_name, read) => {
  // add() returns the set, so its negation is false: this first pass replaces nothing and only
  // collects the names that occur.
  const names = new Set<string>();
  line.meddle(async (_path, send) =>
    Response.json(replaceValues(await (await send()).json(), (name) => !names.add(name))),
  );
  const whole = listPlaces(await read());
  const odd: string[] = [];
  for (const name of names) {
    line.meddle(async (_path, send) =>
      Response.json(replaceValues(await (await send()).json(), (other) => other === name)),
    );
    // Refusing the whole answer is allowed too. It counts as null, which has no objects inside.
    const places = listPlaces(await read().catch(() => null));
    // Only a place that held a plain value before and holds an object now is a fault. Places
    // unknown to the first reading are passed over.
    for (const [place, isObject] of places) if (isObject && whole.get(place) === false) odd.push(place);
  }
  expect(odd).toEqual([]);
});

/** Whether there is an object, by the names that lead there. */
function listPlaces(value: unknown, place = ''): Map<string, boolean> {
  if (typeof value !== 'object' || value === null) return new Map([[place, false]]);
  // Entries of a list share one place, as their index is left out: {a: [{b: 1}]} gives "", ".a"
  // and ".a." as objects and ".a..b" as none.
  const inside = Object.entries(value).flatMap(([name, member]) => [
    ...listPlaces(member, `${place}.${Array.isArray(value) ? '' : name}`),
  ]);
  return new Map([[place, true], ...inside]);
}

function replaceValues(value: unknown, isReplaced: (name: string) => boolean, name = ''): unknown {
  // Entries of a list go by the name of the list, so a list of texts can be spoiled as well.
  if (Array.isArray(value)) return value.map((entry) => replaceValues(entry, isReplaced, name));
  // Booleans are left alone, while null is replaced like a text or a number: {price: 5, on: true}
  // becomes {price: {}, on: true} for "price".
  if (typeof value === 'boolean') return value;
  if (typeof value !== 'object' || value === null) return isReplaced(name) ? {} : value;
  const members = Object.entries(value);
  return Object.fromEntries(members.map(([member, content]) => [member, replaceValues(content, isReplaced, member)]));
}

/** What a later or an earlier version of the backend leaves out is for those to judge who need it. */
test.each<[object, () => Promise<unknown>]>([
  [{ id: 'job' }, () => client.getManagedImageJob('job')],
  [{ id: 'cup', revision: 2 }, () => client.restoreCloudLibraryItem('cup')],
  [{ itemRevision: 3 }, () => client.trashCloudLibraryResultAsset('cup', '1', {})],
  [{ timezone: 'Asia/Shanghai', summary: { usedPoints: 8 } }, () => client.getUsageAnalytics()],
  [{ id: 'order' }, () => client.getPaymentOrder('order')],
  [{ plans: [] }, () => client.getPaymentConfig()],
])('%o passes as it was sent', async (answer, read) => {
  line.meddle(async () => Response.json(answer));
  // Missing members may be neither a reason to refuse nor filled in with a value.
  expect(await read()).toEqual(answer);
});
