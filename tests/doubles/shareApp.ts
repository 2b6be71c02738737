/*
 * Registers hooks that give a test file one temporary folder and one backend, while the tests
 * start and kill the app themselves. Data in the folder and backend outlives a kill, so a second
 * open meets what the first run left.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { afterAll, beforeAll } from 'vitest';
import type { ServerOptions } from '../../server/startServer.ts';
import { type RunningApp, startApp } from './startApp.ts';
import { type StandIn, startStandIn } from './startStandIn.ts';

export interface SharedApp {
  folder: string;
  backend: StandIn;
  /** Starts the app, also again. */
  open: () => Promise<Page>;
  kill: () => Promise<void>;
}

/** The app and its backend for the tests of one file. */
export function shareApp(options?: Partial<ServerOptions>): SharedApp {
  let app: RunningApp | undefined;
  // The cast covers folder and backend, which stay undefined until beforeAll has run.
  const shared = {
    open: async () => {
      // Only the latest start is remembered, so kill a running app before opening again.
      app = await startApp({ folder: shared.folder, backendUrl: shared.backend.url });
      return app.page;
    },
    kill: async () => app?.kill(),
  } as SharedApp;
  beforeAll(async () => {
    shared.folder = await mkdtemp(join(tmpdir(), 'tovira-app-'));
    shared.backend = await startStandIn(options);
  });
  afterAll(async () => {
    // The app must have exited before its backend stops and its folder goes.
    app?.process.kill('SIGTERM');
    await app?.ended;
    await shared.backend?.stop();
    await rm(shared.folder, { recursive: true, force: true });
  });
  return shared;
}
