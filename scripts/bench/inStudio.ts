/*
 * Lends a task a temporary folder and a backend, and a function that starts apps on both. Started
 * apps are noted in a list, so they are ended even when the task throws. Apps started by one task
 * share the folder, which is how a restart finds the earlier data.
 */
import { type RunningApp, startApp } from '../../tests/doubles/startApp.ts';
import { type StandIn, startStandIn } from '../../tests/doubles/startStandIn.ts';
import { inFolder } from './inFolder.ts';

export interface Studio {
  folder: string;
  backend: StandIn;
  start: () => Promise<RunningApp>;
}

/** Gives the task a folder and a backend for its apps, which all end with it. */
export const inStudio = <Result>(task: (studio: Studio) => Promise<Result>): Promise<Result> =>
  inFolder(async (folder) => {
    const backend = await startStandIn();
    const apps: RunningApp[] = [];
    const start = async (): Promise<RunningApp> => {
      const app = await startApp({ folder, backendUrl: backend.url });
      apps.push(app);
      return app;
    };
    try {
      return await task({ folder, backend, start });
    } finally {
      // The order matters: apps first, then their backend, and the folder last, when inFolder gets
      // control back.
      await Promise.all(apps.map(endApp));
      await backend.stop();
    }
  });

export async function endApp({ process, ended }: RunningApp): Promise<void> {
  process.kill();
  await ended;
}
