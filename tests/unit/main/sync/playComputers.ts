import { mkdtemp, readFile, rm, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { CanvasAssetService } from '../../../../main/canvas/assets/CanvasAssetService.ts';
import { stageQueueImage } from '../../../../main/canvas/assets/stageQueueImage.ts';
import { queueImageFolder } from '../../../../main/files/canvasAssetNames.ts';
import { AppDatabase } from '../../../../main/library/AppDatabase.ts';
import { BackendClient } from '../../../../main/cloud/BackendClient.ts';
import { RecycleBin } from '../../../../main/storage/RecycleBin.ts';
import { CloudLibrarySyncService } from '../../../../main/sync/CloudLibrarySyncService.ts';
import { listTickedImages } from '../../../../shared/infiniteCanvas/findProductWorkflow.ts';
import { randomFrom } from '../../../../server/render/randomFrom.ts';
import type { CanvasProject } from '../../../../shared/records/canvas.ts';
import type { ImageGenerationJob, ImageGenerationResult } from '../../../../shared/records/generation.ts';
import type { StandIn } from '../../../doubles/startStandIn.ts';
import { createNode, createQueueItem, createWorkflow } from '../library/canvasRecords.ts';
import { createImageJob } from '../library/testLibrary.ts';
import { Wishes } from './Wishes.ts';

const hour = 3_600_000;
const password = 'long enough';
/**
 * Kept before any clock is changed. Whatever needs the real time has to use this, since the global
 * Date may belong to a computer that is wrong by hours.
 */
const TrueDate = Date;

/**
 * The first and third strike before the backend is asked, so nothing has happened there. The
 * second and fourth strike after it has done the work, which the computer then doesn't learn.
 */
type Fault = 'offline' | 'lost answer' | 'death' | 'late death';

/** A computer of the user, which can die and start again. Its clock is its own. */
class PlayedComputer {
  readonly name: string;
  readonly folder: string;
  readonly client: BackendClient;
  readonly clockError: number;
  userId = '';
  database!: AppDatabase;
  service!: CloudLibrarySyncService;
  bin!: RecycleBin;
  /** Called before every request to the backend. */
  beforeRequest: (method: string) => Promise<Fault | undefined> = async () => undefined;
  /**
   * Goes up with each start and each death. Requests remember the number they began with, and so
   * notice that their computer is no longer the same.
   */
  #life = 0;
  /**
   * Set anew by each attempt, to end that attempt when the computer dies.
   */
  #reportDeath = (): void => undefined;

  constructor(name: string, folder: string, url: string, clockError: number) {
    this.name = name;
    this.folder = folder;
    this.client = new BackendClient(folder, url);
    this.clockError = clockError;
  }

  /**
   * Builds everything anew over the same folder, as after a restart; only the client stays. The
   * old service isn't stopped, but its requests belong to an earlier life and never return.
   */
  async start(): Promise<void> {
    this.#life += 1;
    this.database = new AppDatabase(this.folder);
    // The message about a damaged library asks the user to move it away.
    await this.database.init().catch(async () => {
      await rm(this.database.dbPath);
      await this.database.init();
    });
    // This has to come after the life was raised, because the new line to the backend keeps the
    // number it finds now.
    const backendClient = this.#createCloud();
    const { database, folder } = this;
    this.service = new CloudLibrarySyncService({ userDataPath: folder, database, backendClient });
    this.bin = new RecycleBin(folder, database, backendClient, this.service, new CanvasAssetService(folder));
  }

  /** Answers whether the work was done; false when it failed or the computer died of it. */
  async attempt(work: () => Promise<unknown>): Promise<boolean> {
    // A request at which the computer dies never settles, and neither does the work that waits for
    // it. This promise ends the race instead. It must be in place before the work begins.
    const death = new Promise<'dead'>((resolve) => (this.#reportDeath = () => resolve('dead')));
    const outcome = await this.atItsTime(() =>
      Promise.race([
        death,
        work().then(
          () => 'done' as const,
          (error: unknown) => error,
        ),
      ]),
    );
    // The dead computer starts again at once, so the caller finds a working one. Other errors
    // count as a failed attempt only if they are among the expected ones; the rest end the play.
    if (outcome === 'dead') await this.start();
    else if (outcome !== 'done' && !expectedFailures.test(String(outcome))) throw outcome;
    return outcome === 'done';
  }

  async atItsTime<Result>(work: () => Promise<Result>): Promise<Result> {
    // The clock is global, so work of two computers must not overlap. Afterwards the true time is
    // set, not the one that was there before.
    setClock(this.clockError);
    try {
      return await work();
    } finally {
      setClock(0);
    }
  }

  /** The backend over a line that fails as `beforeRequest` says, for this life only. */
  #createCloud(): BackendClient {
    const life = this.#life;
    // Several requests can be open at once. If two are and one is answered, 1 remains and the
    // clock stays with the backend; only the last answer gives it back to the computer.
    let openRequests = 0;
    const ask = async (method: string, request: () => unknown): Promise<unknown> => {
      const fault = await this.beforeRequest(method);
      if (fault === 'offline') throw new Error('fault: offline');
      if (fault === 'death') return this.#die();
      const answer = await request();
      if (fault === 'late death') return this.#die();
      if (fault === 'lost answer') throw new Error('fault: no answer');
      return answer;
    };
    const send = async (method: string, request: () => unknown): Promise<unknown> => {
      // Code left over from an earlier life must not go on, not even into its error handling, so
      // it gets a promise that never settles.
      if (life !== this.#life) return new Promise(() => {});
      openRequests += 1;
      setClock(0); // it is the backend's, too
      const answer = await ask(method, request).finally(() => (openRequests -= 1));
      // The computer may have died at another request while this one was on its way. Its answer
      // then reaches nobody.
      if (life !== this.#life) return new Promise(() => {});
      if (openRequests === 0) setClock(this.clockError);
      return answer;
    };
    return new Proxy(this.client, {
      get: (client, name: keyof BackendClient) => {
        const member: unknown = Reflect.get(client, name);
        if (typeof member !== 'function') return member;
        // Bound to the real client, so the calls that a method makes on its own object don't come
        // through here again and meet further faults.
        const call = member.bind(client) as (...input: unknown[]) => unknown;
        // Asking for the session passes straight through, with no fault and no change of the
        // clock.
        return name === 'getSession' ? call : (...input: unknown[]) => send(name, () => call(...input));
      },
    });
  }

  /**
   * Leaves the caller waiting for ever, as a process that has stopped would. The running attempt
   * hears of the death and starts the computer again.
   */
  #die(): Promise<never> {
    this.#life += 1;
    this.#reportDeath();
    return new Promise(() => {});
  }
}

const expectedFailures =
  /fault: |changed during the sync|has vanished|ENOENT|尚未全部上传|请求的内容不存在|缺少云端文件校验信息|云端文件下载失败/;

function setClock(error: number): void {
  if (error === 0) {
    globalThis.Date = TrueDate;
    return;
  }
  // Each clock is built on the true one, so errors don't add up: two hours after three hours is
  // two, not five.
  globalThis.Date = class extends TrueDate {
    constructor(...input: []) {
      // Only a date made from nothing is shifted. One made from a given time keeps that time.
      super(...((input.length > 0 ? input : [TrueDate.now() + error]) as []));
    }
    static override now(): number {
      return TrueDate.now() + error;
    }
  } as DateConstructor;
}

/** Something that strikes in the middle, when everything that was made has reached the cloud. */
export interface Disaster {
  /** On the day before. */
  prepare: (folder: string) => Promise<void>;
  strike: (folder: string) => Promise<void>;
}

interface PlayOptions {
  steps?: number;
  count?: number;
  log?: boolean;
  disaster?: Disaster;
}

/**
 * Lets a user work on several computers for a while, with everything that can go wrong, and then brings them together.
 * Answers what is wrong afterwards.
 */
export async function playComputers(
  getStandIn: () => StandIn,
  seed: string,
  { steps = 60, count = 2, log = false, disaster }: PlayOptions = {},
) {
  const random = randomFrom(seed);
  const pick = <Item>(items: readonly Item[]): Item | undefined => items[Math.floor(random() * items.length)];
  const note = (...words: unknown[]): void => {
    if (log) console.log(...words);
  };
  // The time makes the name new, so that a seed can be played again on a backend that already has
  // an account from it.
  const username = `${seed}-${TrueDate.now()}`;
  const wishes = new Wishes();
  const pictures = new Map<string, Buffer>();
  let number = 0;
  const createName = (): string => `${(number += 1)}`;

  const computers = await Promise.all(
    ['studio', 'laptop', 'tablet'].slice(0, count).map(async (name) => {
      const folder = await mkdtemp(join(tmpdir(), `tovira-play-${name}-`));
      // A clock is wrong by whole hours, from six behind to six ahead: a draw of 0.75 gives three
      // hours ahead.
      return new PlayedComputer(name, folder, getStandIn().url, Math.round((random() - 0.5) * 12) * hour);
    }),
  );
  // One after the other, because the first computer creates the account that the others log in to.
  for (const [index, computer] of computers.entries()) {
    const account = { username, password };
    const session = index === 0 ? computer.client.signUp(account) : computer.client.login(account);
    computer.userId = (await session).userId;
    await computer.start();
    await computer.attempt(() => computer.service.syncNow());
  }

  async function createPicture({ folder }: PlayedComputer): Promise<{ name: string; path: string }> {
    const name = createName();
    // The number becomes the colour, so each picture has its own bytes and can be recognised by
    // them: 300 gives r 44 and g 1.
    const background = { r: number % 256, g: (number >> 8) % 256, b: 90 };
    const bytes = await sharp({ create: { width: 8, height: 8, channels: 3, background } })
      .png()
      .toBuffer();
    pictures.set(name, bytes);
    const path = join(folder, `${name}.png`);
    await writeFile(path, bytes);
    return { name, path };
  }

  const listWorks = ({ database, userId }: PlayedComputer): ImageGenerationJob[] =>
    database.listJobs(userId) as ImageGenerationJob[];
  const listBin = ({ database, userId }: PlayedComputer) =>
    database.listTrashedJobs(userId) as (ImageGenerationJob & { wholeJobTrashed: boolean })[];
  const listCanvases = ({ database, userId }: PlayedComputer): CanvasProject[] =>
    database.listCanvasProjects(userId).flatMap(({ id }) => database.getCanvasProject(userId, id) ?? []);
  /** Each state of a canvas has a node of its own. The copy that a conflict leaves has another title. */
  const readText = ({ workflowNodes }: CanvasProject): string => workflowNodes[0]!.id;
  /** Photos have other paths on each computer. */
  const identify = async (path: string): Promise<string | undefined> => {
    // A file that is missing or damaged matches no picture and has no name.
    const bytes = await readFile(path).catch(() => undefined);
    return bytes && [...pictures].find(([, picture]) => picture.equals(bytes))?.[0];
  };
  const namePhoto = (name: string, projectId: string): string => `photo ${name} of ${projectId}`;
  const readPhotos = (project: CanvasProject | null) => {
    const node = project?.workflowNodes.find(({ id }) => id === 'queue');
    return node && { held: node.queueImagePaths ?? [], ticked: listTickedImages(node) };
  };
  const pickPhoto = async (computer: PlayedComputer) => {
    const project = pick(listCanvases(computer));
    const { held = [], ticked = [] } = readPhotos(project ?? null) ?? {};
    const path = pick(held);
    const name = path && (await identify(path));
    if (!project || !name) return undefined;
    return { path, photo: namePhoto(name, project.id), projectId: project.id, isTicked: ticked.includes(path) };
  };
  type Photos = NonNullable<ReturnType<typeof readPhotos>>;
  /** As the canvas saves it: with the project as it is now. False when that has gone. */
  async function fillQueue(
    { database, userId }: PlayedComputer,
    projectId: string,
    change: (photos: Photos) => Photos,
  ): Promise<boolean> {
    // Nothing is awaited between reading the project and handing it over for saving, so a change
    // that came in while the photo was being chosen or staged isn't overwritten.
    const project = database.getCanvasProject(userId, projectId);
    const photos = readPhotos(project);
    if (!project || !photos) return false;
    const { held, ticked } = change(photos);
    const workflowNodes = project.workflowNodes.map((node) =>
      node.id === 'queue' ? { ...node, queueImagePaths: held, selectedQueueImagePaths: ticked, stale: true } : node,
    );
    note('  ', project.title, held.length, 'photos');
    // Should another computer delete this canvas without knowing of the photos, it may come back.
    // This keeps judgeTexts from complaining about that.
    wishes.keepOnly(readText(project));
    await database.saveCanvasProject(userId, { ...project, workflowNodes });
    return true;
  }
  const pickResult = (computer: PlayedComputer) => {
    const job = pick(listWorks(computer).filter(({ results }) => results.length > 0));
    const result = job && pick(job.results);
    return result && { job, result };
  };
  const pickBinned = (computer: PlayedComputer) => {
    const job = pick(listBin(computer).filter(({ trashedResults = [] }) => trashedResults.length > 0));
    const entry = job && pick(job.trashedResults!);
    return entry && { job, entry };
  };
  const wish = ({ name }: PlayedComputer, things: string[], place: string): void => {
    note('  ', place, ...things);
    // A new wish closes only those that this computer knew of. When two computers want different
    // things without knowing of each other, both wishes stay open, and either place is accepted at
    // the end.
    for (const thing of things) wishes.add(name, thing, place);
  };
  const namesOf = (results: readonly Pick<ImageGenerationResult, 'resultId'>[]): string[] =>
    results.map(({ resultId }) => `result ${resultId}`);

  /** Everything that a user can do. */
  const actions: Record<string, (computer: PlayedComputer) => Promise<unknown>> = {
    async makeWork(computer) {
      const { database, userId } = computer;
      const id = `work-${seed}-${createName()}`;
      const made = [await createPicture(computer), await createPicture(computer), await createPicture(computer)];
      for (const { name } of made) wishes.join(`result ${name}`, `work ${id}`);
      const results = made.map(({ name, path }) => ({ resultId: name, imagePath: path }) as ImageGenerationResult);
      // A request that is under way meanwhile has the backend's time.
      const now = new TrueDate(TrueDate.now() + computer.clockError).toISOString();
      await database.upsertJob(createImageJob(id, { userId, results, createdAt: now, updatedAt: now }));
      wish(computer, namesOf(results), 'active');
    },
    async trashResult(computer) {
      const found = pickResult(computer);
      if (!found) return;
      const { job, result } = found;
      wish(computer, namesOf([result]), 'bin');
      const request = { jobId: job.id, resultId: result.resultId, resultPath: result.imagePath };
      await computer.bin.trashResult(computer.userId, request);
    },
    async restoreResult(computer) {
      const found = pickBinned(computer);
      if (!found) return;
      const { job, entry } = found;
      const isBinnedByHand = !job.trashedResults?.some(({ autoTrashedJob }) => autoTrashedJob);
      // A work that was put into the bin as a whole, by hand, and still has other results stays
      // there when one result is restored. That result then shares the place of its work. In the
      // other cases the work comes out along with it.
      const staysInBin = job.wholeJobTrashed && isBinnedByHand && job.results.length > 0;
      const change = await computer.bin.restoreResult(computer.userId, { jobId: job.id, resultId: entry.resultId });
      if (!change.changed) return;
      wish(computer, namesOf([entry]), staysInBin ? 'with its work' : 'active');
      if (!staysInBin) wish(computer, [`work ${job.id}`], 'active');
    },
    async purgeResult(computer) {
      const found = pickBinned(computer);
      if (!found) return;
      const { job, entry } = found;
      // Noted before the deletion, which may fail halfway. From then on, neither the place of the
      // result nor its file is judged.
      wishes.doom(`result ${entry.resultId}`);
      const request = { jobId: job.id, resultId: entry.resultId };
      await computer.bin.deleteResultForever(computer.userId, request);
      wish(computer, namesOf([entry]), 'gone');
      wish(computer, [`pin ${entry.resultId}`], 'unpinned');
    },
    async trashWork(computer) {
      const job = pick(listWorks(computer));
      if (!job) return;
      // The results get no place of their own. At the end, judgePlaces looks up where their work
      // is wanted and expects them there, so restoring the work needs to move only the work.
      wish(computer, namesOf(job.results), 'with its work');
      wish(computer, [`work ${job.id}`], 'bin');
      await computer.database.trashJob(job.id, computer.userId);
    },
    async restoreWork(computer) {
      const job = pick(listBin(computer).filter(({ wholeJobTrashed }) => wholeJobTrashed));
      if (!job) return;
      wish(computer, namesOf(job.results), 'with its work');
      wish(computer, [`work ${job.id}`], 'active');
      await computer.database.restoreJob(job.id, computer.userId);
    },
    async purgeWork(computer) {
      const job = pick(listBin(computer).filter(({ wholeJobTrashed }) => wholeJobTrashed));
      if (!job) return;
      const names = [...namesOf([...job.results, ...(job.trashedResults ?? [])]), `work ${job.id}`];
      // Here too the names are given up first, those of results binned one by one included, since
      // the deletion may stop in the middle.
      for (const name of names) wishes.doom(name);
      await computer.bin.deleteJobForever(computer.userId, job.id);
      wish(computer, names, 'bin');
      wish(
        computer,
        names.map((name) => name.replace('result', 'pin')),
        'unpinned',
      );
    },
    async pin(computer) {
      const { database, userId } = computer;
      const found = pickResult(computer);
      if (!found || found.result.imagePath.startsWith('local-only')) return;
      const { resultId, imagePath } = found.result;
      wish(computer, [`pin ${resultId}`], 'pinned');
      await database.addGalleryItem(userId, { imagePath, title: resultId });
    },
    async unpin(computer) {
      const { database, userId } = computer;
      const item = pick(database.listGalleryItems(userId));
      if (!item) return;
      wish(computer, [`pin ${item.title}`], 'unpinned');
      await database.removeGalleryItem(userId, item.id);
    },
    // No wish is noted for the order. It is judged only by whether all computers show the same one
    // in the end.
    async sortGallery({ database, userId }) {
      const ids = database.listGalleryItems(userId).map(({ id }) => id);
      await database.reorderGalleryItems(userId, ids.toReversed());
    },
    async makeCanvas({ database, userId }) {
      const title = createName();
      note('  ', title);
      wishes.write(title);
      const nodes = [createNode(title), createNode('queue', { kind: 'imageQueue' })];
      const project = await database.saveCanvasProject(userId, { ...createWorkflow(nodes), title });
      if (random() < 0.5) await database.createCanvasProjectVersion(userId, project.id, 'manualSave');
    },
    async editCanvas(computer) {
      const { database, userId } = computer;
      const project = pick(listCanvases(computer));
      if (!project) return;
      const title = createName();
      const { path: sourcePath } = await createPicture(computer);
      // Making the picture took time in which the project may have changed or gone. It is read
      // again, so that the text that is overruled is the one that is really replaced.
      const current = database.getCanvasProject(userId, project.id);
      if (!current) return;
      note('  ', current.title, 'becomes', title);
      wishes.overrule(readText(current));
      wishes.write(title);
      await database.saveCanvasProject(userId, {
        ...current,
        title,
        workflowNodes: [createNode(title, { sourcePath }), ...current.workflowNodes.slice(1)],
      });
      if (random() < 0.3) await database.createCanvasProjectVersion(userId, project.id, 'manualSave');
    },
    // Changes nothing but the viewport and so overrules no text. The text that was there must
    // survive this save.
    async lookAtCanvas(computer) {
      const project = pick(listCanvases(computer));
      const viewport = { panX: random() };
      note('  ', project?.title);
      if (project) await computer.database.saveCanvasProject(computer.userId, { ...project, viewport });
    },
    async addPhoto(computer) {
      const project = pick(listCanvases(computer));
      if (!project) return;
      const { name, path: originalPath } = await createPicture(computer);
      const folder = join(computer.folder, queueImageFolder, project.id);
      const { sourcePath: path } = await stageQueueImage(folder, originalPath, undefined);
      const photo = namePhoto(name, project.id);
      const isSaved = await fillQueue(computer, project.id, ({ held, ticked }) => ({
        held: [...held, path],
        ticked: [...ticked, path],
      }));
      if (!isSaved) return;
      const { database, userId } = computer;
      // The item has the name of the photo as its id, which lets removePhoto find it and judge
      // look for its product.
      await database.upsertCanvasQueueItem(createQueueItem(project.id, photo, { userId, status: 'completed' }));
      wish(computer, [photo], 'ticked');
      wish(computer, [`product of ${photo}`], 'queued');
      // Deleting the canvas overrules its queue items by id, this one too. If the canvas returns
      // because of work done elsewhere, the item may return with it.
      wishes.keepOnly(photo);
    },
    async removePhoto(computer) {
      const found = await pickPhoto(computer);
      if (!found) return;
      const isOther = (path: string): boolean => path !== found.path;
      const isSaved = await fillQueue(computer, found.projectId, ({ held, ticked }) => ({
        held: held.filter(isOther),
        ticked: ticked.filter(isOther),
      }));
      if (!isSaved) return;
      await computer.database.removeCanvasQueueItem(computer.userId, found.projectId, found.photo);
      wish(computer, [found.photo, `product of ${found.photo}`], 'gone');
    },
    async tickPhoto(computer) {
      const found = await pickPhoto(computer);
      if (!found) return;
      const { path, photo, projectId, isTicked } = found;
      const isSaved = await fillQueue(computer, projectId, ({ held, ticked }) => ({
        held,
        ticked: isTicked ? ticked.filter((other) => other !== path) : [...ticked, path],
      }));
      if (isSaved) wish(computer, [photo], isTicked ? 'unticked' : 'ticked');
    },
    async queuePicture(computer) {
      const { database, userId } = computer;
      const project = pick(listCanvases(computer));
      if (!project) return;
      note('  ', project.title);
      const item = createQueueItem(project.id, `${seed}-${createName()}`, { userId, status: 'completed' });
      // The id is judged like the text of a canvas: unless somebody overrules it, it has to be
      // there exactly once at the end.
      wishes.write(item.id);
      wishes.keepOnly(item.id);
      wishes.keepOnly(readText(project));
      await database.upsertCanvasQueueItem(item);
    },
    async deleteCanvas(computer) {
      const project = pick(listCanvases(computer));
      if (!project) return;
      note('  ', project.title);
      wishes.overrule(readText(project));
      for (const item of computer.database.listCanvasQueue(computer.userId, project.id)) wishes.overrule(item.id);
      // What was taken out before goes with the canvas, and comes back with it.
      for (const name of pictures.keys()) {
        // The names are built for every picture ever made, whether or not it was on this canvas.
        // Names that no wish mentions do no harm.
        const photo = namePhoto(name, project.id);
        for (const thing of [photo, `product of ${photo}`]) wishes.doom(thing);
      }
      await computer.database.deleteCanvasProject(computer.userId, project.id);
    },
  };
  /** On some days the user does only one kind of thing, so that the same record meets more. */
  const subject = pick([/./, /./, /Work$|Result$/, /Canvas$/, /Work$|Result$|pin$|Gallery$/, /Photo$|makeCanvas/])!;
  const names = Object.keys(actions).filter((name) => subject.test(name));
  const act = async (computer: PlayedComputer): Promise<void> => {
    const name = pick(names)!;
    note(computer.name, name);
    await actions[name]!(computer);
  };

  /** Only what the cloud or another computer has can come back. */
  async function spoilFile(computer: PlayedComputer): Promise<void> {
    const found = pickResult(computer);
    if (!found || !wishes.isSafe(`result ${found.result.resultId}`, computer.name)) return;
    const { imagePath, resultId } = found.result;
    note(computer.name, 'loses', resultId);
    // Half of the time the file goes; otherwise it is cut to nothing or to 40 bytes.
    if (random() < 0.5) await rm(imagePath, { force: true });
    else await truncate(imagePath, random() < 0.5 ? 0 : 40).catch(() => undefined);
  }

  /** Where no answer gets lost, it is certain how everything has to end. */
  const faults: Fault[] = random() < 0.5 ? ['offline', 'lost answer', 'death', 'late death'] : ['offline'];
  async function sync(computer: PlayedComputer, risk: number): Promise<void> {
    // Taken before the sync begins, because only what was known then can be counted as sent.
    // Wishes that arise during the sync wait for the next one.
    const knowledge = wishes.begin(computer.name);
    let isDisturbed = false;
    computer.beforeRequest = async (method) => {
      // With a risk of 0.1, a request meets an action of the user in one case of twenty and a
      // fault in one of ten. With a risk of 0 neither can happen, which the quiet rounds rely on.
      if (random() < risk / 2) {
        computer.beforeRequest = async () => undefined; // One action at a time.
        const { beforeRequest } = computer;
        isDisturbed = true;
        // This runs inside a sync that may itself be an attempt. A second attempt would take over
        // the report of a death and leave the outer one waiting, so only the clock is set.
        await computer.atItsTime(() => act(computer)).catch(ignoreFault);
        computer.beforeRequest = beforeRequest;
      }
      const fault = random() < risk ? pick(faults) : undefined;
      if (fault) note(computer.name, fault, 'at', method);
      // Whoever dies does nothing more.
      if (fault?.endsWith('death')) computer.beforeRequest = async () => undefined;
      if (fault && fault !== 'offline') wishes.isUncertain = true;
      return fault;
    };
    const isDone = await computer.attempt(() => computer.service.syncNow());
    computer.beforeRequest = async () => undefined;
    note(computer.name, isDone ? 'synchronised' : 'failed');
    // After a failure or an action in the middle, nobody can say what was exchanged. The wishes
    // then stay where they were until a sync runs through undisturbed.
    if (isDone && !isDisturbed) wishes.exchange(computer.name, knowledge);
  }

  async function syncAll(): Promise<void> {
    // What the last computer sends in one round reaches the others in the next, so a single round
    // wouldn't be enough.
    for (let round = 0; round < 3; round += 1) for (const computer of computers) await sync(computer, 0);
    for (const { database } of computers) await database.whenIdle();
  }

  try {
    for (let step = 0; step < steps; step += 1) {
      const [victim, ...others] = computers as [PlayedComputer, ...PlayedComputer[]];
      // Of 60 steps, the copy of the day before is made at step 20 and the disaster strikes at
      // step 40. The first computer is always the victim.
      if (disaster && step === Math.floor(steps / 3)) {
        await syncAll();
        await disaster.prepare(victim.folder);
      }
      if (disaster && step === Math.floor((2 * steps) / 3)) {
        await syncAll();
        note('--- disaster');
        // What went into the bin before its work was sent has its only file here.
        const binned = listBin(victim).flatMap(({ trashedResults = [] }) => namesOf(trashedResults));
        for (const name of binned) if (!wishes.isSafe(name, victim.name)) wishes.doom(name);
        await disaster.strike(victim.folder);
        // The others go on working and synchronise before the victim starts, so it returns to a
        // cloud that has moved on from what its damaged files say.
        for (let turn = 0; turn < 4; turn += 1) {
          for (const other of others) await other.attempt(() => act(other));
        }
        for (const other of others) await sync(other, 0);
        await victim.start();
        await sync(victim, 0);
      }
      const computer = pick(computers)!;
      // Of all steps, 60 percent are actions, 5 spoil a file, 5 restart the computer and 30
      // synchronise. Two in five of those syncs run with a risk, which makes 12 percent of the
      // steps.
      const choice = random();
      if (choice < 0.6) await computer.attempt(() => act(computer));
      else if (choice < 0.65) await spoilFile(computer);
      else if (choice < 0.7) await computer.start();
      else await sync(computer, random() < 0.4 ? 0.1 : 0);
    }
    note('--- the end begins');
    for (const computer of computers) await computer.start();
    for (let round = 0; round < 4; round += 1) {
      for (const computer of computers) {
        note(computer.name);
        await sync(computer, 0);
      }
    }
    // Without the await, the folders would be removed below while judge still reads them.
    return await judge();
  } finally {
    setClock(0);
    for (const { database, folder } of computers) {
      await database.whenIdle();
      await rm(folder, { recursive: true, force: true });
    }
  }

  async function judge(): Promise<string[]> {
    const complaints: string[] = [];
    // Everybody should be at rest by now. The log begins anew, so whatever is still sent or
    // deleted during one more sync shows that something goes back and forth.
    getStandIn().control.reset();
    for (const computer of computers)
      await computer
        .atItsTime(() => computer.service.syncNow())
        .catch((error: unknown) => complaints.push(String(error)));
    const sent = getStandIn()
      .control.log()
      .filter(({ method }) => method === 'PUT' || method === 'DELETE');
    if (sent.length > 0) complaints.push(`still sends: ${sent.map(({ path }) => path).join(' ')}`);

    const describe = (computer: PlayedComputer) => ({
      works: listWorks(computer)
        .map(({ id, results }) => [id, ...results.map(({ resultId }) => resultId)].join(' '))
        .toSorted(),
      // What was in the bin before a computer had it does not come there, and what is deleted for good may stay in others.
      bin: listBin(computer)
        .filter(({ id }) => computers.every((one) => one.database.getJobForUser(id, one.userId)))
        .map(({ id, wholeJobTrashed, trashedResults = [] }) =>
          [id, wholeJobTrashed, ...trashedResults.map(({ resultId }) => resultId).toSorted()].join(' '),
        )
        .toSorted(),
      gallery: computer.database.listGalleryItems(computer.userId).map(({ title }) => title),
      canvases: listCanvases(computer)
        .map((project) => {
          const { id, title, workflowNodes, viewport } = project;
          const nodes = workflowNodes.map((node) => node.id);
          return JSON.stringify([id, title, nodes, viewport, listQueue(computer, id), photos.get(computer)!.get(id)]);
        })
        .toSorted(),
    });
    // Has to be ready before describe runs, which looks photos up here and can't wait for files
    // itself.
    const photos = new Map(await Promise.all(computers.map(async (one) => [one, await describePhotos(one)] as const)));
    const [first, ...others] = computers.map(describe);
    for (const other of others) {
      for (const part of ['works', 'bin', 'gallery', 'canvases'] as const) {
        const [here, there] = [first![part], other[part]];
        if (JSON.stringify(here) === JSON.stringify(there)) continue;
        // When both lists in a complaint are empty, the two sides hold the same things and only
        // their order differs, as can happen with the gallery.
        const different = [here.filter((one) => !there.includes(one)), there.filter((one) => !here.includes(one))];
        complaints.push(`${part} differ: ${JSON.stringify(different[0])} and ${JSON.stringify(different[1])}`);
      }
    }
    const [computer] = computers as [PlayedComputer];
    const texts = listCanvases(computer).flatMap((project) => [
      readText(project),
      ...computer.database.listCanvasQueue(computer.userId, project.id).map((item) => item.id),
    ]);
    complaints.push(...wishes.judgeTexts(texts));
    const places = new Map<string, string>();
    // All computers are gathered into one map, the bins after the works. A result that is active
    // on one and in the bin on another therefore counts as being in the bin.
    for (const { results } of computers.flatMap(listWorks)) {
      for (const name of namesOf(results)) places.set(name, 'active');
    }
    for (const { results, trashedResults = [], wholeJobTrashed } of computers.flatMap(listBin)) {
      if (wholeJobTrashed) for (const name of namesOf(results)) places.set(name, 'bin');
      for (const name of namesOf(trashedResults)) places.set(name, 'bin');
    }
    for (const [id, ofCanvas] of photos.get(computer)!) {
      for (const [name, place] of ofCanvas) places.set(namePhoto(name, id), place);
      for (const item of computer.database.listCanvasQueue(computer.userId, id))
        places.set(`product of ${item.id}`, 'queued');
    }
    const pins = computer.database.listGalleryItems(computer.userId).map(({ title }) => `pin ${title}`);
    for (const pin of pins) places.set(pin, 'pinned');
    // The map can't show that a pin is there twice, so the list is checked for it separately.
    if (new Set(pins).size < pins.length) complaints.push(`pinned twice: ${pins.join(' ')}`);
    // What was found nowhere has no entry in the map; judgePlaces takes it as gone, or as unpinned
    // if it is a pin.
    complaints.push(...wishes.judgePlaces(places));
    for (const one of computers) {
      for (const { resultId, imagePath } of listWorks(one).flatMap(({ results }) => results)) {
        if (wishes.isDoomed(`result ${resultId}`)) continue;
        // Every computer must have the file itself, with exactly the bytes that were made. Files
        // that were spoiled on the way must have been fetched again by now.
        const bytes = await readFile(imagePath).catch(() => undefined);
        if (!bytes?.equals(pictures.get(resultId)!))
          complaints.push(`${one.name} lacks picture ${resultId}: ${imagePath}`);
      }
    }
    return complaints;
  }

  /** By canvas. */
  async function describePhotos(computer: PlayedComputer): Promise<Map<string, [name: string, place: string][]>> {
    const canvases = listCanvases(computer).map(async (project) => {
      const { held = [], ticked = [] } = readPhotos(project) ?? {};
      const photos = held.map(async (path): Promise<[string, string]> => {
        // A photo that can't be recognised goes by its path, which fits no wish, so the missing
        // name turns up among the complaints.
        return [(await identify(path)) ?? path, ticked.includes(path) ? 'ticked' : 'unticked'];
      });
      return [project.id, await Promise.all(photos)] as const;
    });
    return new Map(await Promise.all(canvases));
  }

  function listQueue({ database, userId }: PlayedComputer, id: string): string[] {
    return database
      .listCanvasQueue(userId, id)
      .map((item) => `${item.id} ${item.status}`)
      .toSorted();
  }
}

/**
 * For an action in the middle of a sync: a failure that belongs to the game is dropped, and any
 * other ends the play.
 */
function ignoreFault(error: unknown): void {
  if (!expectedFailures.test(String(error))) throw error;
}
