import type { Accounts } from './accounts/Accounts.ts';
import type { Catalogue } from './catalogue/Catalogue.ts';
import type { Clock } from './Clock.ts';
import type { Credits } from './credits/Credits.ts';
import type { JobRunner } from './jobs/JobRunner.ts';
import type { Jobs } from './jobs/Jobs.ts';
import type { Renderers } from './render/contract.ts';
import type { Assets } from './storage/Assets.ts';
import type { Database } from './storage/Database.ts';
import type { FileStore } from './storage/FileStore.ts';

/** What the endpoints work with. */
export interface Services {
  clock: Clock;
  database: Database;
  files: FileStore;
  assets: Assets;
  accounts: Accounts;
  credits: Credits;
  catalogue: Catalogue;
  jobs: Jobs;
  runner: JobRunner;
  renderers: Renderers;
  switches: Switches;
}

/** Abilities of the server that tests turn off. */
export interface Switches {
  cosEnabled: boolean;
  libraryEnabled: boolean;
}
