/*
 * Creates the server's services once and joins them by passing each what it needs. The order
 * follows these needs: the database and files come first, then assets, credits and sessions, then
 * the jobs that use them. Accounts, jobs, payments and prompts share one Credits object, and all
 * that depends on time gets the same clock. The Services type is derived from the returned object,
 * so a member added there is known to every endpoint.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { Accounts } from './accounts/Accounts.ts';
import { Avatars } from './accounts/Avatars.ts';
import { Sessions } from './accounts/Sessions.ts';
import { Catalogue } from './catalogue/Catalogue.ts';
import type { Clock } from './Clock.ts';
import { Credits } from './credits/Credits.ts';
import { Payments } from './credits/Payments.ts';
import { createJobDrawing } from './jobs/createJobDrawing.ts';
import { JobRunner } from './jobs/JobRunner.ts';
import { Jobs } from './jobs/Jobs.ts';
import { Library } from './library/Library.ts';
import { LibraryAssets } from './library/LibraryAssets.ts';
import { PromptDesk } from './prompts/PromptDesk.ts';
import type { Renderers } from './render/contract.ts';
import { Assets } from './storage/Assets.ts';
import { createSigner } from './storage/createSigner.ts';
import { Database } from './storage/Database.ts';
import { FileStore } from './storage/FileStore.ts';

export interface ServiceOptions {
  dataDir: string;
  secret: string;
  /**
   * Goes to both the payments and the job runner.
   */
  pace: number;
  clock: Clock;
  renderers: Renderers;
  /**
   * A function, so that the address needn't be known yet when the services are created.
   */
  getBaseUrl: () => string;
  report: (error: unknown) => void;
}

/** What the endpoints work with. */
export type Services = Awaited<ReturnType<typeof createServices>>;

export async function createServices(options: ServiceOptions) {
  const { dataDir, secret, pace, clock, renderers, getBaseUrl, report } = options;
  // Must come before the database is opened, since SQLite creates a missing file but not its
  // directory. With "recursive" an existing directory is no error.
  await mkdir(dataDir, { recursive: true });
  const database = await Database.open(join(dataDir, 'standin.sqlite'));
  const files = new FileStore(join(dataDir, 'files'));
  const assets = new Assets(database, files, createSigner(secret, 'files'), clock, getBaseUrl);
  const credits = new Credits(database, clock);
  // The signers share the secret but are created under different names, one for files and one for
  // tokens.
  const sessions = new Sessions(database, createSigner(secret, 'tokens'), clock);
  const jobs = new Jobs(database, credits, clock);
  const draw = createJobDrawing(jobs, assets, files, renderers);
  return {
    clock,
    database,
    files,
    assets,
    sessions,
    accounts: new Accounts(database, sessions, credits, clock),
    avatars: new Avatars(database, assets, files, clock),
    credits,
    payments: new Payments(database, credits, clock, pace),
    catalogue: new Catalogue(),
    jobs,
    runner: new JobRunner({ jobs, files, draw, pace, report }),
    renderers,
    promptDesk: new PromptDesk(database, credits, clock),
    library: new Library(database, files, new LibraryAssets(database, assets), clock),
  };
}
