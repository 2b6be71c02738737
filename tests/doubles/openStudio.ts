import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { cpSync, existsSync } from 'node:fs';
import { mkdir, mkdtemp, rename, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import sharp from 'sharp';
import { AccountService } from '../../main/account/AccountService.ts';
import { AiRatioAdaptationService } from '../../main/ratio-adaptation/AiRatioAdaptationService.ts';
import { createFileCheck } from '../../main/files/ownFiles.ts';
import { AppDatabase } from '../../main/library/AppDatabase.ts';
import { MemoryBackendSessionStore } from '../../main/cloud/session/MemoryBackendSessionStore.ts';
import { BackendClient } from '../../main/cloud/BackendClient.ts';
import type { ImageRetryOptions } from '../../main/cloud/retryOptions.ts';
import { CanvasAiEditService } from '../../main/canvas/ai-edits/CanvasAiEditService.ts';
import { CanvasAssetService } from '../../main/canvas/assets/CanvasAssetService.ts';
import type { CanvasWorkflowRunner } from '../../main/workflow/CanvasWorkflowRunner.ts';
import { createCanvasWorkflowRunner } from '../../main/workflow/createCanvasWorkflowRunner.ts';
import { CloudWork } from '../../main/CloudWork.ts';
import { GenerationGates } from '../../main/generation/GenerationGates.ts';
import { ProductShotService } from '../../main/generation/ProductShotService.ts';
import { VideoGenerationService } from '../../main/generation/VideoGenerationService.ts';
import type { Clock } from '../../shared/node/systemClock.ts';
import type { CanvasRunnerProgress } from '../../shared/records/workflow.ts';
import { createLine, type Meddler } from './createLine.ts';
import type { StandIn } from './startStandIn.ts';

export interface Studio {
  folder: string;
  userId: string;
  username: string;
  photo: string;
  client: BackendClient;
  database: AppDatabase;
  images: ProductShotService;
  videos: VideoGenerationService;
  gates: GenerationGates;
  outpaints: AiRatioAdaptationService;
  canvasAssets: CanvasAssetService;
  canvasEdits: CanvasAiEditService;
  workflows: CanvasWorkflowRunner;
  /** What the workflows tell the page. */
  reports: EventEmitter<{ workflow: [CanvasRunnerProgress] }>;
  cloudWork: CloudWork;
  /** Lets something go wrong with requests. */
  meddle: (meddler: Meddler) => void;
  /** Lets the disk take nothing of the library any more, or again. */
  fillDisk: (isFull: boolean) => void;
  /** The process is killed: nothing after it happens any more. The next start finds the files of this moment. */
  die: () => void;
  /** Keeps the backend's answers of a path back, until the function that it gives is called. */
  hold: (path: string) => () => void;
  /** Moves the services' time on. */
  pass: (milliseconds: number) => void;
  /** The credits spent so far. */
  readCharge: () => Promise<number>;
  /** The services as a new start of the app finds them: same files, same user. */
  restart: () => Promise<Studio>;
  close: () => Promise<void>;
}

export const studioPassword = 'long enough';

/** The generation services with a library and a client of their own, signed in at a stand-in backend. */
export async function openStudio(standIn: StandIn, retries: ImageRetryOptions = {}): Promise<Studio> {
  const folder = await mkdtemp(join(tmpdir(), 'tovira-studio-'));
  const username = `studio-${randomUUID().slice(0, 8)}`;
  const photo = join(folder, 'source-images', 'cup.png');
  await mkdir(join(folder, 'source-images'));
  await sharp({ create: { width: 80, height: 100, channels: 3, background: 'teal' } })
    .png()
    .toFile(photo);
  const store = new MemoryBackendSessionStore();
  const check = createFileCheck(folder);
  const connect = () => {
    const line = createLine();
    return { line, client: new BackendClient(folder, standIn.url, line.fetch, retries, retries, store, check) };
  };
  const connection = connect();
  const { userId } = await connection.client.signUp({ username, password: studioPassword });
  return open({ folder, username, photo, userId, connect }, connection);
}

interface Connection {
  line: ReturnType<typeof createLine>;
  client: BackendClient;
}

interface Base extends Pick<Studio, 'folder' | 'userId' | 'username' | 'photo'> {
  connect: () => Connection;
}

async function open(base: Base, { line, client }: Connection): Promise<Studio> {
  const { folder } = base;
  const remains = `${folder}-remains`;
  const never = new Promise<never>(() => {});
  let passed = 0;
  let hasEnded = false;
  // Polls follow each other at once; everything else of time is the test's.
  const clock: Clock = {
    now: () => Date.now() + passed,
    delay: async (_milliseconds, signal) => {
      await nextTurn();
      if (hasEnded) await never;
      signal?.throwIfAborted();
    },
  };
  const database = new AppDatabase(folder);
  await database.init();
  const writeLibrary = database.persistSnapshot.bind(database);
  const refuse = (): Promise<never> => Promise.reject(Object.assign(new Error('disk full'), { code: 'ENOSPC' }));
  const images = new ProductShotService(folder, database, client, clock);
  const videos = new VideoGenerationService(folder, database, client, clock);
  const outpaints = new AiRatioAdaptationService({ userDataPath: folder, backend: client, ...clock });
  const canvasAssets = new CanvasAssetService(folder, undefined, clock);
  const canvasEdits = new CanvasAiEditService({
    userDataPath: folder,
    backend: client,
    productShotService: images,
    canvasAssetService: canvasAssets,
    now: clock.now,
  });
  const accountService = new AccountService(client);
  const gates = new GenerationGates({
    accountService,
    productShotService: images,
    videoGenerationService: videos,
  });
  const reports = new EventEmitter<{ workflow: [CanvasRunnerProgress] }>();
  const workflows = createCanvasWorkflowRunner({
    userDataPath: folder,
    database,
    backendClient: client,
    canvasAssetService: canvasAssets,
    generationGates: gates,
    productShotService: images,
    videoGenerationService: videos,
    onProgress: (progress) => void reports.emit('workflow', progress),
    clock,
  });
  const cloudWork = new CloudWork({
    accountService,
    backendClient: client,
    cloudLibrarySyncService: { syncNow: () => Promise.resolve() },
    productShotService: images,
    videoGenerationService: videos,
    aiRatioAdaptationService: outpaints,
    canvasWorkflowRunner: workflows,
    canvasAiEditService: canvasEdits,
    sendEvent: () => undefined,
  });
  return {
    ...base,
    client,
    database,
    images,
    videos,
    gates,
    outpaints,
    canvasAssets,
    canvasEdits,
    workflows,
    reports,
    cloudWork,
    fillDisk: (isFull) => void (database.persistSnapshot = isFull ? refuse : writeLibrary),
    hold: line.hold,
    meddle: line.meddle,
    pass: (milliseconds) => void (passed += milliseconds),
    readCharge: async () => (await client.getWallet()).usedCents ?? 0,
    die: () => {
      hasEnded = true;
      line.meddle(() => never);
      // What is being written may get its name at any moment: a copy that meets it half would break off.
      cpSync(folder, remains, { recursive: true, filter: (path) => !path.endsWith('.tmp') });
    },
    restart: async () => {
      hasEnded = true;
      await database.whenIdle();
      if (existsSync(remains)) {
        await rm(folder, { recursive: true, maxRetries: 20 });
        await rename(remains, folder);
      }
      const next = base.connect();
      await next.client.resumeRememberedSession();
      return open(base, next);
    },
    close: async () => {
      hasEnded = true; // what waits for its backend would ask without a pause for as long as tests run
      await database.whenIdle();
      // A restarted studio may still be writing its last change.
      await rm(folder, { recursive: true, force: true, maxRetries: 20 });
    },
  };
}
