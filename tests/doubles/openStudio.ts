import { randomUUID } from 'node:crypto';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import sharp from 'sharp';
import { AiRatioAdaptationService } from '../../main/ratio-adaptation/AiRatioAdaptationService.ts';
import { AppDatabase } from '../../main/library/AppDatabase.ts';
import { MemoryBackendSessionStore } from '../../main/cloud/session/MemoryBackendSessionStore.ts';
import { BackendClient } from '../../main/cloud/BackendClient.ts';
import { CanvasAiEditService } from '../../main/canvas/ai-edits/CanvasAiEditService.ts';
import { CanvasAssetService } from '../../main/canvas/assets/CanvasAssetService.ts';
import { GenerationGates } from '../../main/generation/GenerationGates.ts';
import { ProductShotService } from '../../main/generation/ProductShotService.ts';
import { VideoGenerationService } from '../../main/generation/VideoGenerationService.ts';
import type { Clock } from '../../shared/node/systemClock.ts';
import { createLine } from './createLine.ts';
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
export async function openStudio(standIn: StandIn): Promise<Studio> {
  const folder = await mkdtemp(join(tmpdir(), 'tovira-studio-'));
  const username = `studio-${randomUUID().slice(0, 8)}`;
  const photo = join(folder, 'source-images', 'cup.png');
  await mkdir(join(folder, 'source-images'));
  await sharp({ create: { width: 80, height: 100, channels: 3, background: 'teal' } })
    .png()
    .toFile(photo);
  const store = new MemoryBackendSessionStore();
  const line = createLine();
  const client = new BackendClient(folder, standIn.url, line.fetch, {}, {}, store);
  const { userId } = await client.signUp({ username, password: studioPassword });
  return open({ standIn, folder, username, photo, userId, client, hold: line.hold, store });
}

interface Base extends Pick<Studio, 'folder' | 'userId' | 'username' | 'photo' | 'client' | 'hold'> {
  standIn: StandIn;
  store: MemoryBackendSessionStore;
}

async function open(base: Base): Promise<Studio> {
  const { standIn, folder, client, store } = base;
  let passed = 0;
  // Polls follow each other at once; everything else of time is the test's.
  const clock: Clock = {
    now: () => Date.now() + passed,
    delay: async (_milliseconds, signal) => {
      await nextTurn();
      signal?.throwIfAborted();
    },
  };
  const database = new AppDatabase(folder);
  await database.init();
  const images = new ProductShotService(folder, database, client, clock);
  const videos = new VideoGenerationService(folder, database, client, clock);
  const canvasAssets = new CanvasAssetService(folder, undefined, clock);
  return {
    ...base,
    database,
    images,
    canvasAssets,
    canvasEdits: new CanvasAiEditService({
      userDataPath: folder,
      backend: client,
      productShotService: images,
      canvasAssetService: canvasAssets,
      now: clock.now,
    }),
    videos,
    gates: new GenerationGates({ accountService: client, productShotService: images, videoGenerationService: videos }),
    outpaints: new AiRatioAdaptationService({ userDataPath: folder, backend: client, ...clock }),
    pass: (milliseconds) => void (passed += milliseconds),
    readCharge: async () => (await client.getWallet()).usedCents ?? 0,
    restart: async () => {
      await database.whenIdle();
      const line = createLine();
      const next = new BackendClient(folder, standIn.url, line.fetch, {}, {}, store);
      await next.resumeRememberedSession();
      return open({ ...base, client: next, hold: line.hold });
    },
    close: async () => {
      await database.whenIdle();
      // A restarted studio may still be writing its last change.
      await rm(folder, { recursive: true, force: true, maxRetries: 20 });
    },
  };
}
