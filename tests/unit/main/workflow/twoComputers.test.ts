import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { randomFrom } from '../../../../server/render/randomFrom.ts';
import type { CanvasQueueItem } from '../../../../shared/records/workflow.ts';
import { connectStudio, openLaptop, type WorkflowComputer } from '../../../doubles/openLaptop.ts';
import { openStudio, type Studio } from '../../../doubles/openStudio.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';
import { createNode, createWorkflow } from '../library/canvasRecords.ts';

let standIn: StandIn;
let opened: Studio;
let computers: [studio: WorkflowComputer, laptop: WorkflowComputer];
let projectId: string;
beforeAll(async () => void (standIn = await startStandIn()));
afterAll(() => standIn.stop());
beforeEach(async () => {
  opened = await openStudio(standIn);
  computers = [connectStudio(opened), await openLaptop(opened)];
  await syncAll(); // what was there before stays on its computer
  const shot = { providerId: 'tovira-cloud', modelId: 'gpt-image-2', prompt: '木桌上' };
  const nodes = [createNode('queue', { kind: 'imageQueue' }), createNode('first', shot), createNode('second', shot)];
  const edge = { fromPort: 'image', toPort: 'sourceImage', dataType: 'image' } as const;
  // The nodes form a chain, so one queued photo takes two products, first and then second, and
  // costs 2 * 8 = 16 points.
  const workflowEdges = [
    { id: '1', fromNodeId: 'queue', toNodeId: 'first', ...edge },
    { id: '2', fromNodeId: 'first', toNodeId: 'second', ...edge },
  ];
  // Saved on the studio alone, so the laptop knows the project only after the sync that follows.
  projectId = (await opened.database.saveCanvasProject(opened.userId, { ...createWorkflow(nodes), workflowEdges })).id;
  await syncAll();
});
afterEach(async () => {
  standIn.control.release();
  standIn.control.reset();
  await computers[1].database.whenIdle();
  await opened.close();
});

const price = 8;
const points = { first: price, second: price };

async function syncAll(): Promise<void> {
  // The studio syncs before the laptop, so a change made on the laptop reaches the studio only in
  // the second round.
  for (let round = 0; round < 2; round += 1) for (const { sync } of computers) await sync.syncNow();
}

const listQueue = ({ database, userId }: WorkflowComputer): CanvasQueueItem[] =>
  database.listCanvasQueue(userId, projectId);
const listStatuses = (computer: WorkflowComputer): string[] => listQueue(computer).map(({ status }) => status);

async function addPhotos({ folder, userId, workflows }: WorkflowComputer, ...colors: string[]): Promise<void> {
  const paths = colors.map(async (background) => {
    // Runs of other characters become one dash, so rgb(3, 1, 90) is stored as rgb-3-1-90-.png.
    const path = join(folder, `${background.replace(/\W+/g, '-')}.png`);
    await sharp({ create: { width: 80, height: 80, channels: 3, background } })
      .png()
      .toFile(path);
    return path;
  });
  await workflows.enqueueFiles(userId, projectId, await Promise.all(paths));
}

/**
 * Resolves while products may still be in the making, so callers follow it with rest before they
 * read charges.
 */
const runAll = ({ userId, workflows }: WorkflowComputer, items: readonly CanvasQueueItem[]) =>
  workflows.start(
    userId,
    projectId,
    items.map(({ id }) => id),
    points,
  );

const rest = (): Promise<unknown> =>
  vi.waitUntil(() => {
    // Repeated at each poll, because a job that is to be held may arrive after an earlier release.
    standIn.control.release();
    return computers.every(({ workflows }) => !workflows.hasActiveWork());
  });

test('a computer makes only what was started on it, and a stop holds everywhere', async () => {
  const [studio, laptop] = computers;
  const { userId } = studio;
  await addPhotos(studio, 'teal');
  await runAll(studio, listQueue(studio));
  await rest();
  expect(await opened.readCharge()).toBe(2 * price);

  // Added there, and not run.
  await syncAll();
  await addPhotos(laptop, 'red', 'gold', 'navy', 'pink', 'gray');
  await syncAll();
  await studio.workflows.resumeForUser(userId);
  await rest();
  expect(listStatuses(studio)).toEqual(['completed', ...Array(5).fill('pending')]);
  expect(await opened.readCharge()).toBe(2 * price);

  // Started here, and stopped there while it waits for the line.
  studio.workflows.suspendUser(userId);
  // The studio is suspended, so this start makes nothing yet. The first sync shows it to the
  // laptop, and the second brings the laptop's pause back before the studio resumes.
  await runAll(studio, listQueue(studio));
  await syncAll();
  await laptop.workflows.pause(userId, projectId);
  await syncAll();
  await studio.workflows.resumeForUser(userId);
  await rest();
  expect(await opened.readCharge()).toBe(2 * price);

  // Both start the same five photos, leaving out the completed one. The total of 12 products is 2
  // from before plus 5 * 2, so the double start must not be charged double.
  await Promise.all(computers.map((computer) => runAll(computer, listQueue(computer).slice(1))));
  await rest();
  await syncAll();
  for (const computer of computers) expect(new Set(listStatuses(computer))).toEqual(new Set(['completed']));
  expect(await opened.readCharge()).toBe(12 * price);
});

test('a stop is heard while products are made', async () => {
  const [studio, laptop] = computers;
  await addPhotos(studio, 'teal', 'red', 'gold', 'navy', 'pink', 'gray');
  await syncAll();
  for (let job = 0; job < 4; job += 1) standIn.control.job({ next: { hold: true } });
  await runAll(studio, listQueue(studio));
  // Four held jobs keep four photos running while two still wait, which is the moment the stop has
  // to meet.
  await vi.waitUntil(() => listStatuses(studio).filter((status) => status === 'running').length === 4);
  await laptop.workflows.pause(studio.userId, projectId);
  // The pause must reach the studio before rest releases the held jobs, or the two waiting photos
  // could start in the freed places.
  await syncAll();
  await rest();
  // Photos already under way still finish both products, which gives 4 * 2 = 8 charged.
  expect(listStatuses(studio)).toEqual([...Array(4).fill('completed'), 'pending', 'pending']);
  expect(await opened.readCharge()).toBe(8 * price);
});

/** Days of somebody with two computers. Answers what no user would accept. */
async function playDays(seed: number, days: number): Promise<string[]> {
  // Clicks, places and prompts all draw from this one sequence, so an extra draw anywhere changes
  // the rest of the play for a given seed.
  const random = randomFrom(String(seed));
  const pick = <Value>(values: readonly Value[]): Value => values[Math.floor(random() * values.length)]!;
  const diary: string[] = [];
  const names = ['studio', 'laptop'];
  /** By product: the most that it may have cost by now. */
  const announced = new Map<string, number>();
  let photoCount = 0;

  // Adds up the points by queue item over both computers. A synced job can be stored on both, so
  // its idempotency key decides whether it was counted.
  function listCharges(): Map<string, number> {
    const charges = new Map<string, number>();
    const orders = new Set<string>();
    for (const { database, userId } of computers) {
      for (const { request, chargedPoints = 0 } of database.listAllStoredJobs(userId)) {
        const key = request.idempotencyKey!;
        // The part of the key before the first colon is the run id, and either computer may be the
        // one that knows the run.
        const run = computers.map((one) => one.database.getCanvasWorkflowRun(userId, key.split(':')[0]!)).find(Boolean);
        // A copy without points is passed over before its key is noted, so it can't hide the
        // charged copy on the other computer.
        if (chargedPoints === 0 || orders.has(key)) continue;
        orders.add(key);
        charges.set(run!.queueItemId, (charges.get(run!.queueItemId) ?? 0) + chargedPoints);
      }
    }
    return charges;
  }
  function announce(items: readonly CanvasQueueItem[]): void {
    const charges = listCharges();
    // Sets the limit to what was already charged plus one full pass. An item that has cost 8 may
    // then reach 24, and announcing it again without new charges leaves it at 24.
    for (const { id } of items) announced.set(id, (charges.get(id) ?? 0) + 2 * price);
  }
  const isOn = ({ database, userId }: WorkflowComputer): boolean =>
    database.getCanvasProject(userId, projectId)?.workflowSettings.runnerIntent === 'running';

  const actions: Record<string, (computer: WorkflowComputer) => Promise<unknown>> = {
    add: async (computer) => {
      const before = new Set(listQueue(computer).map(({ id }) => id));
      photoCount += 1;
      const color = `rgb(${photoCount}, ${seed % 200}, 90)`;
      await addPhotos(computer, color);
      // While the project is running, new photos may be made without another click, so they are
      // announced here. Older items keep their limit.
      if (isOn(computer)) announce(listQueue(computer).filter(({ id }) => !before.has(id)));
    },
    run: async (computer) => {
      // Whoever runs a product on both at once has agreed to both.
      if (isOn(computer) || computers.some(({ workflows }) => workflows.hasActiveWork())) return;
      await syncAll();
      const { workflows, userId } = computer;
      const items = listQueue(computer).filter(({ status }) => status !== 'completed' && status !== 'running');
      // Announced before the retries and the start, so that the limit is reckoned from charges
      // made before this run.
      announce(items);
      // Items that already had a run are retried first; a pending one without a run goes straight
      // to the start.
      const begun = items.filter(({ status, activeRunId }) => status !== 'pending' || activeRunId);
      for (const { id } of begun) await workflows.retryQueueItem(userId, projectId, id).catch(() => undefined);
      await runAll(computer, items);
    },
    stop: ({ workflows, userId }) => workflows.pause(userId, projectId),
    hold: async () => standIn.control.job({ next: { hold: true } }),
    edit: async ({ database, userId }) => {
      const project = database.getCanvasProject(userId, projectId)!;
      const workflowNodes = project.workflowNodes.map((node) =>
        node.id === 'first' ? { ...node, prompt: `第 ${Math.floor(random() * 9)} 版` } : node,
      );
      await database.saveCanvasProject(userId, { ...project, workflowNodes });
    },
    sync: ({ sync }) => sync.syncNow().catch(() => undefined), // what changes meanwhile goes along the next time
    look: ({ workflows, userId }) => workflows.resumeForUser(userId),
    rest,
  };
  // Repeats weight the choice: of 16 entries, four are sync and three are run, while stop, hold
  // and edit have one each.
  const habits = [...Object.keys(actions), 'add', 'run', 'run', 'sync', 'sync', 'sync', 'rest', 'look'];

  const complaints: string[] = [];
  for (let day = 1; day <= days && complaints.length === 0; day += 1) {
    for (let clicks = 0; clicks < 6; clicks += 1) {
      const [name, place] = [pick(habits), Math.floor(random() * 2)];
      // Written before the action, so the statuses show what the click met.
      diary.push([day, names[place], name, ...computers.map((one) => listStatuses(one).join())].join(' '));
      await actions[name]!(computers[place]!);
    }
    await rest();
    const charges = listCharges();
    for (const [id, cost] of charges) {
      // An item that was never announced has a limit of 0, so any charge for it is a complaint.
      const told = announced.get(id) ?? 0;
      if (cost > told) complaints.push(`day ${day}: ${id} has cost ${cost} instead of ${told}`);
    }
    const [known, charge] = [[...charges.values()].reduce((sum, cost) => sum + cost, 0), await opened.readCharge()];
    // Catches charges that the stored jobs don't account for, such as one order charged twice
    // under the same key.
    if (known !== charge) complaints.push(`day ${day}: ${charge} was charged, ${known} is known`);
  }
  return complaints.length > 0 ? [...diary, ...complaints] : [];
}

// Longer, and others: STUDIO_DAYS=40 STUDIO_SEEDS=5-8 npx vitest run --project unit twoComputers
const days = Number(process.env.STUDIO_DAYS ?? 6);
/**
 * A single number such as 3 plays just that seed, while 5-8 plays four.
 */
const [first = 1, last = first] = (process.env.STUDIO_SEEDS ?? '1-2').split('-').map(Number);

test.each(Array.from({ length: last - first + 1 }, (_, index) => first + index))(
  'whatever is clicked on two computers, nothing is charged unannounced or twice: %d',
  async (seed) => {
    // Joined into one text so that a failure prints the diary with its complaints; an empty list
    // gives the empty string.
    expect((await playDays(seed, days)).join('\n')).toBe('');
  },
  days * 10_000,
);
